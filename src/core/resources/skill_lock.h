// The lock files of skills. They tell where each installed skill came from and what it was then. Other
// programs read and write them too: `skills-lock.json` in a project, `.skill-lock.json` for all projects.
#pragma once

#include <map>
#include <optional>
#include <string>

#include "base/record.h"

namespace corvid {

/// Where a skill is installed.
struct SkillPlace {
  std::string scope;  // "project"; all else means everywhere
  std::string project;

  bool in_project() const { return scope == "project"; }
  std::string lock_file() const;
  /// The folder that the skills lie in, one folder each.
  std::string skills_folder() const;
};

/// What people get to see of an entry.
struct SkillOrigin {
  std::string package;  // "owner/repository@name": installs it again
  std::string scope;
  std::string source;
  std::string source_type;
  std::string page;
  std::optional<std::string> skill_path;  // its folder in the repository; "" is the top one
  std::optional<std::string> revision;
  /// Of a project's skill the SHA-256 of its files, else git's id of its folder.
  std::optional<std::string> version_hash;
  bool can_check = false;
  std::string address;  // the source as it was given, which some servers insist on; not in its JSON
  /// Where it lies in the repository: other programs note down the skill's file in place of its folder.
  std::string folder() const;
  static const FieldList fields;
};

/// A lock file as it was when it was read. Nothing is in one that is missing or damaged.
class SkillLock {
 public:
  explicit SkillLock(SkillPlace place);
  SkillLock(const SkillLock&) = delete;
  SkillLock& operator=(const SkillLock&) = delete;

  /// Upper and lower case of ASCII letters are the same.
  std::optional<SkillOrigin> find(std::string_view name) const;

 private:
  SkillPlace place_;
  Json document_;
  std::map<std::string, const Json*> entries_;  // by names in lower case
};

/// An entry as it is written.
struct SkillLockEntry {
  std::string source;
  std::string skill_path;
  std::string folder_hash;  // git's id
  std::string computed_hash;
  static const FieldList fields;
};

/// "owner/repository" for all addresses of the usual host, others without ".git".
std::string short_skill_source(std::string_view source);

/// Whether a source is an address, and not "owner/repository" at the usual host.
bool is_address(std::string_view source);

/// Of all files below a folder with their names. Links and `.git` don't count. `skill_text` takes the place
/// of what its SKILL.md says.
Result<std::string> hash_skill_folder(const std::string& folder,
                                      const std::optional<std::string>& skill_text = std::nullopt);

}  // namespace corvid
