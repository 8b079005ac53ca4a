// The files that extend the agent, as they lie in folders: which of them are of what kind.
#pragma once

#include <array>
#include <optional>
#include <string>
#include <vector>

#include "base/cancel.h"
#include "base/record.h"

namespace corvid {

enum class ResourceKind : uint8_t { extensions, skills, prompts, themes };
/// The names also stand in settings files and manifests, and on the folders themselves.
template <>
inline constexpr std::array EnumNames<ResourceKind>{
    EnumName{ResourceKind::extensions, "extensions"}, EnumName{ResourceKind::skills, "skills"},
    EnumName{ResourceKind::prompts, "prompts"}, EnumName{ResourceKind::themes, "themes"}};

/// A skill is a folder with a SKILL.md. Other Markdown files count as skills too, at one height.
enum class PlainSkills : uint8_t { at_top, below_top };

struct ResourceFile {
  std::string path;   // by which it was found
  std::string place;  // the same without links, by which it is known again
};

// These give files in an order that depends on names alone. No folder is entered twice, wherever
// links lead; what can't be read is left out, and so are disks that don't answer. A search that is cancelled,
// or has entered thousands of folders, gives what it has found.

/// The skills in a folder, without those that its ignore files name.
std::vector<ResourceFile> find_skill_files(const std::string& folder, PlainSkills plain = PlainSkills::at_top,
                                           const CancelToken& cancel = CancelToken::none());

/// The files among `locations`, and those in the folders among them.
std::vector<ResourceFile> find_resource_files(ResourceKind kind, const std::vector<std::string>& locations,
                                              const CancelToken& cancel = CancelToken::none());

/// What a folder's package.json lists for a kind; nothing when it has no such list.
std::optional<std::vector<std::string>> manifest_files(const std::string& folder, ResourceKind kind);

}  // namespace corvid
