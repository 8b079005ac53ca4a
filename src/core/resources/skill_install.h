// Installs a skill out of a git repository. An update is the same: what is there now takes the place of what
// was installed.
#pragma once

#include <optional>

#include "base/cancel.h"
#include "core/resources/skill_list.h"
#include "os/staging_folder.h"

namespace corvid {

/// "owner/repository", or an address, with "@name" behind it when one skill of several is meant.
struct SkillPackage {
  std::string source;
  std::string name;  // may be empty
};
SkillPackage parse_skill_package(std::string_view text);

/// The skills of a repository, fetched once to look at them or to install one.
class SkillRepository {
 public:
  /// The copy lies in `parent` until this object dies.
  static Result<SkillRepository> fetch(const std::string& source, const std::string& parent,
                                       const CancelToken& cancel);

  struct Found {
    std::string name;
    std::string folder;  // in the repository; "" is the top one
  };
  /// The first by path that is called so, or lies in that folder; simply the first without a name.
  Result<Found> find(std::string_view name, const std::optional<std::string>& known_folder) const;

  /// What a lock file notes down of a skill's folder, with which it is told from a later one.
  struct Version {
    std::string folder_hash, computed_hash;
  };
  Result<Version> version(const std::string& folder, const CancelToken& cancel) const;

  /// Where a folder of the repository lies on this machine.
  std::string path_of(const std::string& folder) const;

 private:
  SkillRepository(StagingFolder staging, std::string path)
      : staging_(std::move(staging)), path_(std::move(path)) {}
  StagingFolder staging_;
  std::string path_;
};

/// The old skill works until the new one has taken its place, and stays when something fails. A folder that
/// the lock file doesn't know is never replaced. Whether the model may choose the skill stays as it was. An
/// old folder in which somebody has changed more than that is kept beside the new one. One that its author
/// has renamed goes on under its new name.
Result<SkillRecord> install_skill(std::string_view package, const SkillPlace& place,
                                  const CancelToken& cancel);

}  // namespace corvid
