// How the user has arranged the list of sessions: what is pinned or archived, the order of the projects
// and their names. One document in the agent directory serves all windows.
#pragma once

#include <map>
#include <mutex>

#include "base/record.h"
#include "core/settings/paths.h"

namespace corvid {

struct SessionUiState {
  struct Family {  // a session with all that came from it
    std::optional<double> pinned_at;
    std::optional<double> archived_at;
    static const FieldList fields;
  };
  struct Project {
    double pinned_at = 0;
    std::string root;
    static const FieldList fields;
  };

  uint32_t version = 1;
  uint64_t revision = 0;  // rises with every change
  std::map<std::string, Family> sessions;
  std::map<std::string, Project> projects;
  std::vector<std::string> project_order;
  std::map<std::string, std::string> project_names;
  JsonObject others;  // what a newer program keeps here

  static const FieldList fields;
};

/// Any thread may call.
class SessionUiStore {
 public:
  explicit SessionUiStore(const AgentPaths& paths) : paths_(paths) {}

  /// The default when there is nothing, or nothing that can be read.
  SessionUiState load() const;

  /// Does what the action's `action` says, and returns what was saved. A document that is
  /// damaged or of another version is set aside first; one that merely can't be read now is left alone, and
  /// the action fails.
  Result<SessionUiState> apply(const Json& action);

 private:
  Result<SessionUiState> read() const;
  Result<> set_damaged_aside(const Error& fault) const;

  const AgentPaths& paths_;
  std::mutex changing_;  // held from reading to writing, so that no change is lost
};

}  // namespace corvid
