// What the list of sessions shows of each, read from its file.
#pragma once

#include "base/cancel.h"
#include "harness/session/reader.h"
#include "os/file.h"

namespace corvid {

struct ForkRelation {
  std::optional<std::string> origin_session_id;
  static const FieldList fields;
};
struct SubagentRelation {
  std::string parent_session_id;
  std::string profile;
  std::string description;
  std::string status;
  static const FieldList fields;
};
/// How a session came from another one.
struct SessionRelation : std::variant<ForkRelation, SubagentRelation> {
  using variant::variant;
  static constexpr UnionTags<2> tags{"SessionRelation", "kind", {"fork", "subagent"}};
};

struct SessionInfo {
  std::string path;
  std::string id;
  std::string cwd;
  std::optional<std::string> name;
  std::string created;
  std::string modified;  // sessions are listed by it, as text
  uint64_t message_count = 0;
  std::string first_message;            // its beginning
  std::optional<bool> details_pending;  // only the header was read
  std::optional<std::string> parent_session_id;
  std::optional<SessionRelation> relation;
  // See add_projects.
  std::optional<std::string> project_root;
  std::optional<std::string> project_key;
  std::optional<std::string> branch;
  std::optional<bool> is_worktree;
  std::optional<bool> transient;           // there is no file yet
  std::optional<bool> root_is_git_folder;  // only told where it is so

  static const FieldList fields;
};

/// What was read of a session's file, to go on from there when the file has grown.
struct SessionSummary {
  SessionHeader header;
  uint64_t message_count = 0;
  std::optional<std::string> first_message;
  std::optional<std::string> name;
  bool had_subagent = false;  // only the first record of one counts
  std::optional<SubagentRelation> subagent;
  std::optional<std::string> subagent_status;  // reported since
  SessionBookmark read_to;
};

/// Takes in the next entry.
void add_to_summary(const Json& entry, SessionSummary& summary);

/// Reads what stands behind `before`, or the whole file when it isn't that file any more.
Result<SessionSummary> summarize_session(const std::string& path, const SessionSummary* before = nullptr);

/// Without the project's fields.
SessionInfo make_session_info(const std::string& path, int64_t modified_ms, const SessionSummary& summary);
/// From the header alone.
Result<SessionInfo> read_quick_session_info(const std::string& path, int64_t modified_ms);
/// All of it, for one session.
Result<SessionInfo> read_session_info(const std::string& path, const CancelToken& cancel);

/// Fills in to which project each session belongs. Asks git about each folder once a minute at most, and goes
/// on without those on a disk that doesn't answer.
void add_projects(std::vector<SessionInfo>& sessions, const CancelToken& cancel);

/// Every entry of a session, for what can't do with less.
Result<std::vector<Json>> read_session_entries(const std::string& path);

}  // namespace corvid
