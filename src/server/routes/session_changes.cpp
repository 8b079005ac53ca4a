// Changing stored sessions: names, forks and deletion.
#include <unordered_set>

#include "base/task.h"
#include "base/text.h"
#include "core/agent/fork.h"
#include "core/agent/live_sessions.h"
#include "core/models/definition.h"
#include "core/models/registry.h"
#include "core/sessions/title.h"
#include "core/sessions/view.h"
#include "http/body.h"
#include "os/path.h"
#include "server/engine/worker.h"
#include "server/routes/sessions.h"
#include "server/session_list.h"

namespace corvid::server {
namespace {

struct DeleteManyBody {
  std::vector<std::string> ids;
  static const FieldList fields;
};
constexpr Field delete_many_body_fields[]{field<&DeleteManyBody::ids>("ids")};
constexpr FieldList DeleteManyBody::fields = delete_many_body_fields;

struct ForkBody {
  std::optional<std::string> entry_id;
  std::optional<std::string> session_id;
  std::optional<std::string> id;
  std::optional<std::string> cwd;
  static const FieldList fields;
};
constexpr Field fork_body_fields[]{
    field<&ForkBody::entry_id>("entryId"),
    field<&ForkBody::session_id>("sessionId"),
    field<&ForkBody::id>("id"),
    field<&ForkBody::cwd>("cwd"),
};
constexpr FieldList ForkBody::fields = fork_body_fields;

// Names.

/// Whoever works on the session. Null when nobody does, or can: then its file tells all.
LiveSessions::Worker working_on(const AppState& state, const std::string& session) {
  auto worker = state.sessions->use(session);
  return worker && worker->wake({}) ? worker : nullptr;
}

Result<> store_name(const AppState& state, const std::string& session, const std::string& name) {
  if (const auto worker = working_on(state, session)) {
    TRY(worker->run_command({{"type", "set_session_name"}, {"name", name}}));
    return {};
  }
  const auto path = find_session_path(state.paths.sessions_dir, session);
  if (!path) return fail(ErrorKind::not_found, "Session not found");
  return append_session_entry(*path, "session_info", {{"name", name}});
}

http::Response answer_naming(const Result<>& named, const Json& answer) {
  if (named) return json_response(answer);
  return named.error().kind == ErrorKind::not_found ? answer_for(NoSession())
                                                    : internal_error_response(named.error());
}

/// A title for whom no model can find a better one.
std::string first_words(std::string_view text) {
  std::string title;
  for (int count = 0; count < 12 && !(text = trim(text)).empty(); count++) {
    if (count > 0) title += ' ';
    for (std::string_view character; !text.empty(); text.remove_prefix(character.size())) {
      character = first_chars(text, 1);
      if (trim(character).empty()) break;
      title += character;
    }
  }
  return title.empty() ? "New session" : title;
}

/// The session's own model, else the default one. Null when there is no key for it.
std::shared_ptr<const ModelDef> find_title_model(const AgentPaths& paths,
                                                 const std::optional<ShownModel>& own,
                                                 const CancelToken& cancel) {
  const auto wanted = own ? std::optional(ModelChoice{own->provider, own->model_id}) : default_model(paths);
  auto model = wanted ? resolve_model_reference(paths, wanted->provider, wanted->id) : nullptr;
  return model && model_api_key(paths, to_provider_model(*model), cancel) ? model : nullptr;
}

Result<SessionTitle> ask_for_title(const AgentPaths& paths, const ModelDef& model,
                                   const std::vector<Json>& entries, const CancelToken& cancel) {
  const CancelToken question = cancel.child();
  std::atomic<bool> late = false;
  TaskGroup timer;
  TRY(timer.start("title time limit", [&] {
    if (!timer.token().sleep_for(std::chrono::seconds(90))) return;
    late = true;
    question.cancel();
  }));
  auto title = generate_session_title(paths, to_provider_model(model), entries, question);
  if (!title && late) return fail(ErrorKind::timed_out, "Session title generation timed out");
  return title;
}

/// Null when nobody counted.
Json usage_json(const Usage& usage) {
  if (usage == Usage()) return nullptr;
  return {{"input", usage.input},
          {"output", usage.output},
          {"cacheRead", usage.cache_read},
          {"cacheWrite", usage.cache_write},
          {"total", usage.input + usage.output}};
}

// Deletion.

/// A session was made for or from the one of that id.
bool is_child(const SessionInfo& session, const std::string& id) {
  const auto* subagent = session.relation ? std::get_if<SubagentRelation>(&*session.relation) : nullptr;
  return session.parent_session_id == id || (subagent && subagent->parent_session_id == id);
}

/// Deletes sessions with their children. The list of all sessions is made once, for all that go.
class Deletion {
 public:
  static Result<Deletion> start(AppState& state) {
    auto sessions = TRY(state.session_index.refresh(Detail::full));
    return Deletion(state, std::move(sessions));
  }

  /// How many files are gone; an error when the session's own isn't.
  Result<uint64_t> remove(const std::string& path) {
    const auto own = std::ranges::find(sessions_, to_utf8(path), &SessionInfo::path);
    if (own == sessions_.end()) {
      TRY(remove_one(path));
      return 1;
    }
    const std::string id = own->id;
    const bool was_at_work = state_.sessions->find(id) != nullptr;
    Result<> gone;
    state_.sessions->remove(id, [&] { gone = remove_one(path); });
    TRY(gone);
    // Until then it may have handed on more work.
    if (was_at_work) sessions_ = TRY(state_.session_index.refresh(Detail::full));
    uint64_t removed = 1;
    for (const SessionInfo& session : sessions_)
      if (is_child(session, id))
        state_.sessions->remove(session.id, [&] { removed += remove_one(session.path).has_value(); });
    return removed;
  }

 private:
  Deletion(AppState& state, std::vector<SessionInfo> sessions)
      : state_(state), sessions_(std::move(sessions)) {}

  Result<> remove_one(const std::string& path) {
    const auto removed = remove_file(path);
    if (!removed && removed.error().kind != ErrorKind::not_found)
      return fail(removed.error().kind, "delete {}: {}", to_utf8(path), removed.error().message);
    state_.session_index.remove(path);
    state_.recent_views.forget(path);
    return {};
  }

  AppState& state_;
  std::vector<SessionInfo> sessions_;
};

// Forks.

http::Response refuse_fork(int status, std::string_view code, const std::string& message) {
  return detailed_error_response(status, {{"error", message}, {"code", code}});
}

http::Response answer_fork(AppState& state, const SessionPlace& fork, const std::string& origin,
                           const CancelToken& cancel) {
  const auto info = read_session_info(fork.file, cancel);
  const auto header = read_session_header(fork.file);
  Json session = info ? to_json(*info) : Json();
  if (info) {
    session.get_object()["parentSessionId"] = origin;
    session.get_object()["relation"] = {{"kind", "fork"}, {"originSessionId", origin}};
    allow_session_folders(state, {*info});
  }
  return json_response({{"sessionId", header ? header->id : fork.id}, {"session", std::move(session)}});
}

http::Response fork_into_folder(AppState& state, const std::string& id, const std::string& cwd,
                                const CancelToken& cancel) {
  if (!cwd.starts_with('/'))
    return refuse_fork(400, "cwd-invalid", "The selected folder must be an absolute path");
  if (!exists(cwd)) return refuse_fork(400, "cwd-invalid", "Directory does not exist: " + cwd);
  if (!is_folder(cwd)) return refuse_fork(400, "cwd-invalid", "The selected folder is not a directory");
  const auto source = find_session_path(state.paths.sessions_dir, id);
  if (!source) return refuse_fork(404, "not_found", "Session not found");
  const auto summary = summarize_session(*source);
  if (!summary) return refuse_fork(404, "not_found", summary.error().message);
  const std::string& old_folder = summary->header.cwd;
  TRY_OR_ANSWER(expect_disk(old_folder, cancel));
  if (!old_folder.empty() && exists(old_folder))
    return refuse_fork(409, "cwd-exists", "The session's folder still exists: " + old_folder);
  if (summary->subagent) return refuse_fork(409, "subagent", "A subagent session cannot be forked");
  if (summary->message_count == 0)
    return refuse_fork(409, "empty", "Nothing to fork: the session has no messages");
  const auto copy = copy_session_to_folder(state.paths.sessions_dir, *source, cwd);
  if (!copy) return refuse_fork(500, "failed", copy.error().message);
  return answer_fork(state, {.file = *copy}, id, cancel);
}

http::Response fork_session(AppState& state, const std::string& id, const ForkBody& body,
                            const CancelToken& cancel) {
  if (!trim(body.cwd.value_or("")).empty()) return fork_into_folder(state, id, *body.cwd, cancel);
  const auto worker = working_on(state, id);
  if (const auto engine = std::dynamic_pointer_cast<EngineWorker>(worker)) {
    const auto forked = engine->fork(body.entry_id.value_or(""));
    if (forked) return answer_fork(state, *forked, id, cancel);
    // An engine at work stays with those who watch it.
    if (forked.error().kind != ErrorKind::busy) return internal_error_response(forked.error());
  }
  const auto source = find_session_path(state.paths.sessions_dir, id);
  if (!source) return answer_for(NoSession());
  const auto fork = fork_session_at_entry(state.paths.sessions_dir, *source, body.entry_id);
  if (!fork) return internal_error_response(fork.error());
  return answer_fork(state, {.file = *fork}, id, cancel);
}

}  // namespace

http::Response rename_session(AppState& state, http::Request& request) {
  const auto body = TRY_OR_ANSWER(http::read_body<NameBody>(request));
  const auto named = store_name(state, request.parameters[0], std::string(trim(body.name)));
  return answer_naming(named, {{"ok", true}});
}

http::Response name_session(AppState& state, http::Request& request) {
  const std::string& id = request.parameters[0];
  const auto path = find_session_path(state.paths.sessions_dir, id);
  if (!path) {
    // Perhaps its engine hasn't written it yet: then nothing was said in it.
    const std::string title = first_words("");
    return answer_naming(store_name(state, id, title), {{"title", title}, {"usage", nullptr}});
  }
  std::string first_message;
  std::optional<ShownModel> own_model;
  if (const auto view = state.recent_views.look_at(*path)) {
    first_message = (*view)->summary().first_message.value_or("");
    if (auto branch = (*view)->branch_model({})) own_model = std::move(branch->model);
  }
  const auto entries = read_session_entries(*path);
  if (!entries) return json_error_response(500, "could not read session");

  SessionTitle title{.title = first_words(first_message), .usage = {}};
  const auto model = find_title_model(state.paths, own_model, request.gone);
  if (model) {
    auto found = ask_for_title(state.paths, *model, *entries, request.gone);
    if (!found && found.error().kind == ErrorKind::timed_out)
      return json_error_response(504, found.error().message);
    if (!found) return internal_error_response(found.error());
    title = *std::move(found);
  }
  const auto named = store_name(state, id, title.title);
  return answer_naming(named, {{"title", title.title}, {"usage", usage_json(title.usage)}});
}

http::Response delete_session(AppState& state, http::Request& request) {
  const std::string path = TRY_OR_ANSWER(requested_session(state, request));
  auto deletion = Deletion::start(state);
  const auto removed = deletion ? deletion->remove(path) : std::unexpected(deletion.error());
  if (!removed) return internal_error_response(removed.error());
  return json_response({{"ok", true}, {"deleted", *removed}});
}

http::Response delete_sessions(AppState& state, http::Request& request) {
  const auto body = TRY_OR_ANSWER(http::read_body<DeleteManyBody>(request));
  auto deletion = Deletion::start(state);
  if (!deletion) return internal_error_response(deletion.error());
  JsonArray deleted, missing, errors;
  const auto paths = find_session_paths(state.paths.sessions_dir, body.ids);
  for (size_t i = 0; i < body.ids.size(); i++) {
    const std::string& id = body.ids[i];
    // One that is named twice, or was made from another, may have gone by now.
    const bool is_there = paths[i] && is_file(*paths[i]);
    const auto removed = is_there ? deletion->remove(*paths[i]) : Result<uint64_t>(0);
    if (!is_there)
      missing.emplace_back(id);
    else if (removed)
      deleted.emplace_back(id);
    else
      errors.push_back({{"id", id}, {"error", removed.error().message}});
  }
  JsonObject answer{{"deleted", std::move(deleted)}, {"missing", std::move(missing)}};
  if (!errors.empty()) answer["errors"] = std::move(errors);
  return json_response(answer);
}

http::Response fork_session_of_body(AppState& state, http::Request& request) {
  const auto body = TRY_OR_ANSWER(http::read_body<ForkBody>(request));
  return fork_session(state, body.session_id.value_or(body.id.value_or("")), body, request.gone);
}

http::Response fork_session_of_path(AppState& state, http::Request& request) {
  const auto body = TRY_OR_ANSWER(http::read_body<ForkBody>(request));
  return fork_session(state, request.parameters[0], body, request.gone);
}

}  // namespace corvid::server
