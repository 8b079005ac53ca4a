/*
 * Reads session files into the descriptions that lists show. Entries are gathered into a summary,
 * which ends with a bookmark so that a later call can go on from there; make_session_info turns it
 * into a SessionInfo. A quick variant uses the header alone and marks its details as pending. The
 * git project of each session's folder is filled in separately by add_projects, for many sessions
 * at once.
 */
#include "core/sessions/info.h"

#include <unordered_map>

#include "base/guarded.h"
#include "base/text.h"
#include "core/git/repository.h"
#include "harness/session/entry_json.h"
#include "os/path.h"
#include "os/remote_disks.h"

namespace corvid {

constexpr Field fork_relation_fields[]{
    field<&ForkRelation::origin_session_id>("origin_session_id"),
};
constexpr FieldList ForkRelation::fields = fork_relation_fields;
constexpr Field subagent_relation_fields[]{
    field<&SubagentRelation::parent_session_id>("parent_session_id"),
    field<&SubagentRelation::profile>("profile"),
    field<&SubagentRelation::description>("description"),
    field<&SubagentRelation::status>("status"),
};
constexpr FieldList SubagentRelation::fields = subagent_relation_fields;
constexpr Field session_info_fields[]{
    field<&SessionInfo::path>("path"),
    field<&SessionInfo::id>("id"),
    field<&SessionInfo::cwd>("cwd"),
    field<&SessionInfo::name>("name"),
    field<&SessionInfo::created>("created"),
    field<&SessionInfo::modified>("modified"),
    field<&SessionInfo::message_count>("messageCount"),
    field<&SessionInfo::first_message>("firstMessage"),
    field<&SessionInfo::details_pending>("detailsPending"),
    field<&SessionInfo::parent_session_id>("parentSessionId"),
    field<&SessionInfo::relation>("relation"),
    field<&SessionInfo::project_root>("projectRoot"),
    field<&SessionInfo::project_key>("projectKey"),
    field<&SessionInfo::branch>("branch"),
    field<&SessionInfo::is_worktree>("isWorktree"),
    field<&SessionInfo::transient>("transient"),
    field<&SessionInfo::root_is_git_folder>("rootIsGitFolder"),
};
constexpr FieldList SessionInfo::fields = session_info_fields;

namespace {

void read_custom_entry(const Json& entry, SessionSummary& summary) {
  const auto kind = string_member(entry, "customType");
  const Json* data = find_member(entry, "data");
  if (kind == "corvid:subagent-status") {
    // The latest status entry decides. One without a status clears the earlier one, and
    // make_session_info then uses the status from the subagent entry.
    summary.subagent_status = data ? text_member(*data, "status") : std::nullopt;
  } else if (kind == "corvid:subagent" && !summary.had_subagent) {
    // Set before the data is checked: the first such entry decides, even if it is empty, and later
    // ones are ignored.
    summary.had_subagent = true;
    if (!data) return;
    summary.subagent =
        SubagentRelation{.parent_session_id = text_member(*data, "parentSessionId").value_or(""),
                         .profile = text_member(*data, "profile").value_or(""),
                         .description = text_member(*data, "description").value_or(""),
                         .status = text_member(*data, "status").value_or("completed")};
  }
}

/// The id of the session that a header names by its file, which may be gone.
std::string parent_session_id(const std::string& path) {
  if (auto header = read_session_header(path)) return std::move(header->id);
  // Without a readable header the id is taken from the file's name: "10_abc.jsonl" has the stem
  // "10_abc" and gives "abc". Without an underscore, rfind gives npos, adding 1 makes 0, and the
  // whole stem is the id.
  const std::string name = file_name(path);
  const std::string stem = name.substr(0, name.rfind('.'));
  return stem.substr(stem.rfind('_') + 1);
}

SessionInfo make_header_info(const std::string& path, int64_t modified_ms, const SessionHeader& header) {
  return {.path = to_utf8(path),
          .id = header.id,
          .cwd = header.cwd,
          .created = header.timestamp,
          .modified = format_iso_time(modified_ms),
          .transient = false};
}

/// Some begin with a whole log, and every list would carry it.
constexpr size_t longest_first_message = 4000;

/// All that a summary is made of.
constexpr std::string_view summary_keys[] = {
    "type", "message",    "role",   "content",         "text",    "name",
    "data", "customType", "status", "parentSessionId", "profile", "description",
};

}  // namespace

// Entries must come in the file's order, since the first user message and the latest name count. A
// key that is read here or in read_custom_entry must also stand in summary_keys, which is what the
// reader is given.
void add_to_summary(const Json& entry, SessionSummary& summary) {
  const auto type = string_member(entry, "type");
  if (type == "message") {
    summary.message_count++;
    // Messages of all roles are counted, but only a user's is looked at for its text, and none
    // once one was found, even if that text was empty.
    const Json* message = summary.first_message ? nullptr : entry_message(entry, "user");
    if (message) summary.first_message = first_chars(content_text(*message, " "), longest_first_message);
  } else if (type == "session_info") {
    // A later entry without a name clears the earlier name.
    summary.name = text_member(entry, "name");
  } else if (type == "custom") {
    read_custom_entry(entry, summary);
  }
}

// An error in the middle fails the whole call, unlike in summarize_session. Each entry is copied
// into default storage, so the result doesn't depend on the reader.
Result<std::vector<Json>> read_session_entries(const std::string& path) {
  std::vector<Json> entries;
  auto reader = TRY(SessionReader::open(path));
  while (const Json* entry = TRY(reader.next())) entries.emplace_back(*entry, boost::json::storage_ptr());
  return entries;
}

Result<SessionSummary> summarize_session(const std::string& path, const SessionSummary* before) {
  SessionSummary summary;
  // Gives no reader without an earlier summary or when the reading can't be resumed; the file is
  // then read from its beginning.
  auto reader = before ? SessionReader::resume(path, before->read_to, summary_keys) : std::nullopt;
  if (reader) {
    // The counts go on from the old ones: with 1 message before and 1 appended, only the new line
    // is read and the count is 2. The header comes along with the copy.
    summary = *before;
  } else {
    auto opened = TRY(SessionReader::open(path, 0, summary_keys));
    reader.emplace(std::move(opened));
    summary.header = reader->header();
  }
  // What could be read counts: a session with a damaged end is still there.
  while (const Json* entry = reader->next().value_or(nullptr)) add_to_summary(*entry, summary);
  // Taken after the last entry, so the next call starts behind what is already counted.
  summary.read_to = reader->bookmark();
  return summary;
}

SessionInfo make_session_info(const std::string& path, int64_t modified_ms, const SessionSummary& summary) {
  SessionInfo info = make_header_info(path, modified_ms, summary.header);
  info.name = summary.name;
  info.message_count = summary.message_count;
  info.first_message = summary.first_message.value_or("");
  // Also stands in when the first user message held no text.
  if (info.first_message.empty()) info.first_message = "(no messages)";
  // Runs only if the header names a parent, and may read that parent's file.
  info.parent_session_id = summary.header.parent_session.transform(parent_session_id);
  // A subagent entry outranks the parent in the header: such a session is no fork, though its
  // parent_session_id is still set.
  if (summary.subagent) {
    SubagentRelation relation = *summary.subagent;
    if (summary.subagent_status) relation.status = *summary.subagent_status;
    info.relation = std::move(relation);
  } else if (info.parent_session_id) {
    info.relation = ForkRelation{info.parent_session_id};
  }
  return info;
}

Result<SessionInfo> read_quick_session_info(const std::string& path, int64_t modified_ms) {
  const SessionHeader header = TRY(read_session_header(path));
  SessionInfo info = make_header_info(path, modified_ms, header);
  info.details_pending = true;
  // The origin's id stays empty, as finding it could mean reading a second file. Subagent entries
  // aren't read either, so a subagent's session with a parent in its header shows as a fork until
  // its details are read.
  if (header.parent_session) info.relation = ForkRelation{};
  return info;
}

Result<SessionInfo> read_session_info(const std::string& path, const CancelToken& cancel) {
  // Taken before the content, so the time shown is never later than what was read.
  const FileInfo file = TRY(file_info(path));
  const SessionSummary summary = TRY(summarize_session(path));
  std::vector<SessionInfo> one{make_session_info(path, file.modified_ms, summary)};
  add_projects(one, cancel);
  return std::move(one[0]);
}

void add_projects(std::vector<SessionInfo>& sessions, const CancelToken& cancel) {
  struct Project {
    RepositoryLocation location;
    std::string key;
  };
  using Projects = std::unordered_map<std::string, Project>;  // by the sessions' folders
  // Shared with `look`, which captures nothing else from here, so a look that is still running
  // when this call ends has its own hold on the map.
  const auto projects = std::make_shared<Guarded<Projects>>();
  const auto look = [projects](const std::string& folder, const CancelToken& token) {
    // The folder is its own root unless it exists and a repository is looked up for it.
    Project project{.location = {.root = folder}};
    if (is_folder(folder)) project.location = cached_repository_location(folder, token);
    project.key = project_key_for_root(project.location.root);
    // Only the insertion is locked; the slow lookups before it can overlap.
    projects->with([&](Projects& known) { known.emplace(folder, std::move(project)); });
  };
  // A set, so that a folder shared by many sessions is looked at once.
  std::set<std::string> folders;
  for (const SessionInfo& session : sessions) folders.insert(session.cwd);
  RemoteDisks().look_at(folders, look, cancel);

  projects->with([&](const Projects& known) {
    for (SessionInfo& session : sessions) {
      const auto found = known.find(session.cwd);
      // No look has delivered this folder by now, for instance after a cancellation. The branch is
      // left as it was.
      if (found == known.end()) {  // it stands for itself
        session.project_root = session.project_key = session.cwd;
        session.is_worktree = false;
        continue;
      }
      const Project& project = found->second;
      session.project_root = project.location.root;
      session.project_key = project.key;
      session.branch = project.location.branch;
      session.is_worktree = project.location.linked_worktree;
      // Written only when true; otherwise the field keeps its value.
      if (project.location.root_is_git_folder) session.root_is_git_folder = true;
    }
  });
}

}  // namespace corvid
