// Whether installed skills are still what their sources offer. Nothing is changed.
#pragma once

#include <vector>

#include "base/cancel.h"
#include "core/resources/skill_lock.h"

namespace corvid {

struct SkillUpdate {
  std::string package;
  std::string scope;
  std::string state;  // "up-to-date", "update-available", "unsupported" or "error"
  std::optional<std::string> current_version;
  std::optional<std::string> latest_version;
  std::optional<std::string> message;  // why it couldn't be found out
  static const FieldList fields;
};

/// In the order given. Each repository is asked about once; what fails costs only its own skills.
std::vector<SkillUpdate> check_skill_updates(const std::vector<SkillOrigin>& skills,
                                             const CancelToken& cancel);

}  // namespace corvid
