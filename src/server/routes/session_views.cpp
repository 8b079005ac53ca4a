// Looking at a stored session: as a whole, page by page, and entry by entry.
#include "base/text.h"
#include "core/sessions/reference.h"
#include "core/sessions/view.h"
#include "core/settings/settings.h"
#include "harness/session/entry_json.h"
#include "http/body.h"
#include "http/query.h"
#include "server/agent_commands.h"
#include "server/routes/sessions.h"
#include "server/session_list.h"

namespace corvid::server {
namespace {

/// Everything but "0" says yes.
bool is_on(const std::optional<std::string>& value) {
  return value && *value != "0";
}

struct PageQuery {
  std::optional<std::string> leaf_id;
  std::optional<uint64_t> tail;
  std::optional<std::string> before;
  std::optional<std::string> defer_thinking;
  std::optional<std::string> defer_media;
  static const FieldList fields;
};
constexpr Field page_query_fields[]{
    field<&PageQuery::leaf_id>("leafId"),         field<&PageQuery::tail>("tail"),
    field<&PageQuery::before>("before"),          field<&PageQuery::defer_thinking>("deferThinking"),
    field<&PageQuery::defer_media>("deferMedia"),
};
constexpr FieldList PageQuery::fields = page_query_fields;

struct DetailQuery {
  std::optional<uint64_t> tail;
  std::optional<std::string> before;
  std::optional<std::string> tree;
  std::optional<std::string> defer_thinking;
  std::optional<std::string> defer_media;
  static const FieldList fields;
};
constexpr Field detail_query_fields[]{
    field<&DetailQuery::tail>("tail"),
    field<&DetailQuery::before>("before"),
    field<&DetailQuery::tree>("tree"),
    field<&DetailQuery::defer_thinking>("deferThinking"),
    field<&DetailQuery::defer_media>("deferMedia"),
};
constexpr FieldList DetailQuery::fields = detail_query_fields;

template <class Query>
ContextPageOptions page_options(const Query& query, const http::Request& request) {
  return {.before = query.before,
          .turns = std::clamp<uint64_t>(query.tail.value_or(50), 1, 1000),
          .messages = {.session_id = request.parameters[0],
                       .defer_thinking = is_on(query.defer_thinking),
                       .defer_media = is_on(query.defer_media)}};
}

struct EntriesQuery {
  std::optional<std::string> after;
  std::optional<uint64_t> limit;
  std::optional<uint64_t> preview_chars;
  static const FieldList fields;
};
constexpr Field entries_query_fields[]{
    field<&EntriesQuery::after>("after"),
    field<&EntriesQuery::limit>("limit"),
    field<&EntriesQuery::preview_chars>("previewChars"),
};
constexpr FieldList EntriesQuery::fields = entries_query_fields;

/// Entries in the order of the file, whatever branch they belong to.
struct EntriesPage {
  JsonArray entries;
  uint64_t total = 0;
  bool found_start = false;
  uint64_t end = 0;
  Json last_id;  // of the page
  Json leaf_id;  // of the file
};
Result<EntriesPage> read_entries_page(const std::string& path, const EntriesQuery& query) {
  const uint64_t limit = std::min<uint64_t>(query.limit.value_or(0) == 0 ? 400 : *query.limit, 2000);
  const uint64_t preview = std::min<uint64_t>(query.preview_chars.value_or(160), 4000);
  EntriesPage page{.found_start = !query.after};
  auto reader = TRY(SessionReader::open(path));
  while (const Json* entry = TRY(reader.next())) {
    page.total++;
    const auto id = string_member(*entry, "id");
    page.leaf_id = id ? Json(*id) : Json();
    if (!page.found_start) {
      page.found_start = id == query.after;
      page.end = page.total;
    } else if (page.entries.size() < limit) {
      Json copy(*entry, boost::json::storage_ptr());
      page.entries.push_back(preview > 0 ? entry_preview(std::move(copy), preview) : std::move(copy));
      page.last_id = page.leaf_id;
      page.end = page.total;
    }
  }
  return page;
}

/// Puts beside the page's messages what the user wants to be told of.
void add_notices(const AppState& state, const SessionView& view, const std::optional<std::string>& leaf_id,
                 ContextPage& page) {
  const NoticeSwitches wanted = load_settings(state.paths, view.summary().header.cwd).notices;
  add_transcript_notices_json(page.messages, page.entry_ids, view.notices(leaf_id, wanted));
}

/// What an answer about a whole session takes from its entries.
struct SessionDetail {
  SessionSummary summary;
  ContextPage context;
  std::string tree;
  size_t entry_count;
  std::optional<std::string> leaf_id;
  SessionStats stats;
  int64_t active_ms;
  std::optional<Json> tool_selection;
};
Result<SessionDetail> read_detail(AppState& state, const std::string& path, const ContextPageOptions& page) {
  const auto view = TRY(state.recent_views.look_at(path));
  ContextPage context = TRY(view->context_page(page));
  add_notices(state, *view, view->leaf_id(), context);
  std::string tree = TRY(view->tree_json());
  return SessionDetail{view->summary(), std::move(context), std::move(tree),   view->entry_count(),
                       view->leaf_id(), view->stats(),      view->active_ms(), view->tool_selection()};
}

/// One entry, as it stands in the file.
Result<std::optional<Json>> read_entry(AppState& state, const std::string& path, const std::string& id) {
  const auto view = TRY(state.recent_views.look_at(path));
  return view->entry(id);
}

struct BlockQuery {
  std::optional<uint64_t> block_index;
  static const FieldList fields;
};
constexpr Field block_query_fields[]{field<&BlockQuery::block_index>("blockIndex")};
constexpr FieldList BlockQuery::fields = block_query_fields;

const Json* block_of(const Json& message, uint64_t index) {
  const Json* content = find_member(message, "content");
  return content && content->is_array() ? content->get_array().if_contains(index) : nullptr;
}

/// What a browser shows as a picture and never runs.
std::string safe_image_type(std::string_view type) {
  const std::string plain = to_lower_ascii(type);
  const bool is_plain = std::ranges::all_of(plain, [](char c) {
    return std::isalnum(static_cast<unsigned char>(c)) || c == '/' || c == '-' || c == '+' || c == '.';
  });
  return is_plain && plain.starts_with("image/") && !plain.starts_with("image/svg")
             ? plain
             : "application/octet-stream";
}

struct IdsBody {
  std::vector<std::string> ids;
  static const FieldList fields;
};
constexpr Field ids_body_fields[]{field<&IdsBody::ids>("ids")};
constexpr FieldList IdsBody::fields = ids_body_fields;

}  // namespace

http::Response get_session_detail(AppState& state, http::Request& request) {
  const auto query = TRY_OR_ANSWER(http::read_query<DetailQuery>(request));
  const std::string path = TRY_OR_ANSWER(requested_session(state, request));
  auto answer = [&]() -> Result<std::string> {
    const FileInfo file = TRY(file_info(path));
    const SessionDetail detail = TRY(read_detail(state, path, page_options(query, request)));
    std::vector<SessionInfo> sessions{make_session_info(path, file.modified_ms, detail.summary)};
    finish_sessions(state, sessions, request.gone);
    std::string text = write_json({{"sessionId", request.parameters[0]},
                                   {"filePath", to_utf8(path)},
                                   {"info", to_json(sessions[0])},
                                   {"leafId", to_json(detail.leaf_id)}});
    text.back() = ',';
    text.append(R"("tree":)").append(detail.tree).append(",");
    JsonObject rest{
        {"snapshotRevision",
         fmt::format("{}:{}:{}", sessions[0].modified, detail.entry_count, detail.leaf_id.value_or(""))},
        {"context", to_json(detail.context)},
        {"stats", to_json(detail.stats)},
        {"totalActiveMs", detail.active_ms},
    };
    if (query.tree == "summary") rest["treeFormat"] = "summary";
    if (detail.tool_selection) rest["toolNames"] = *detail.tool_selection;
    text.append(write_json(rest), 1);
    return text;
  }();
  return answer ? json_text_response(*std::move(answer)) : internal_error_response(answer.error());
}

http::Response get_stored_session_state(AppState& state, http::Request& request) {
  const std::string& id = request.parameters[0];
  const AgentBackendKind kind = state.sessions->backend_kind(id);
  if (const auto worker = state.sessions->find(id))
    return json_response({{"running", true},
                          {"backend", enum_text(kind)},
                          {"state", worker_state(state, *worker, SystemPrompt::shown)}});
  TRY_OR_ANSWER(requested_session(state, request));
  return json_response({{"running", false}, {"backend", enum_text(kind)}});
}

http::Response get_session_context(AppState& state, http::Request& request) {
  const auto query = TRY_OR_ANSWER(http::read_query<PageQuery>(request));
  const std::string path = TRY_OR_ANSWER(requested_session(state, request));
  ContextPageOptions options = page_options(query, request);
  options.leaf_id = query.leaf_id;
  const auto page = [&]() -> Result<ContextPage> {
    const auto view = TRY(state.recent_views.look_at(path));
    ContextPage context = TRY(view->context_page(options));
    add_notices(state, *view, query.leaf_id ? query.leaf_id : view->leaf_id(), context);
    return context;
  }();
  if (!page) return internal_error_response(page.error());
  return json_response(
      {{"context", to_json(*page)}, {"tail", options.turns}, {"before", to_json(query.before)}});
}

http::Response get_session_entries(AppState& state, http::Request& request) {
  const auto query = TRY_OR_ANSWER(http::read_query<EntriesQuery>(request));
  const std::string path = TRY_OR_ANSWER(requested_session(state, request));
  auto page = read_entries_page(path, query);
  if (!page) return answer_for(NoSession());
  if (!page->found_start) return json_error_response(400, "Unknown entry cursor");
  return json_response({{"sessionId", request.parameters[0]},
                        {"leafId", page->leaf_id},
                        {"entries", std::move(page->entries)},
                        {"total", page->total},
                        {"hasMore", page->end < page->total},
                        {"nextAfter", page->last_id}});
}

http::Response get_session_entry(AppState& state, http::Request& request) {
  const std::string path = TRY_OR_ANSWER(requested_session(state, request));
  const auto entry = read_entry(state, path, request.parameters[1]);
  if (!entry) return answer_for(NoSession());
  return *entry ? json_response({{"entry", **entry}}) : json_error_response(404, "Entry not found");
}

http::Response get_entry_thinking(AppState& state, http::Request& request) {
  const auto query = TRY_OR_ANSWER(http::read_query<BlockQuery>(request));
  const std::string path = TRY_OR_ANSWER(requested_session(state, request));
  const auto entry = read_entry(state, path, request.parameters[1]);
  if (!entry) return answer_for(NoSession());
  const Json* message = *entry ? entry_message(**entry, "assistant") : nullptr;
  if (!message) return json_error_response(404, "Assistant message not found");
  const Json* block = block_of(*message, query.block_index.value_or(0));
  if (!block || string_member(*block, "type") != "thinking")
    return json_error_response(404, "Thinking block not found");
  const Json* thinking = find_member(*block, "thinking");
  return json_response({{"thinking", thinking ? *thinking : Json()}});
}

http::Response get_tool_result_image(AppState& state, http::Request& request) {
  const auto query = TRY_OR_ANSWER(http::read_query<BlockQuery>(request));
  const std::string path = TRY_OR_ANSWER(requested_session(state, request));
  const auto entry = read_entry(state, path, request.parameters[1]);
  if (!entry) return answer_for(NoSession());
  const Json* message = *entry ? entry_message(**entry, "toolResult") : nullptr;
  if (!message) return json_error_response(404, "Tool result not found");
  const Json* block = block_of(*message, query.block_index.value_or(0));
  const Json* source = block ? find_member(*block, "source") : nullptr;
  const bool has_source = source && string_member(*source, "type") == "base64";
  const auto data = block ? string_member(has_source ? *source : *block, "data") : std::nullopt;
  if (!data) return json_error_response(404, "Tool result image not found");
  const auto bytes = base64_decode(*data);
  if (!bytes) return json_error_response(400, "Invalid image data");
  const bool source_has_type = source && find_member(*source, "media_type");
  const auto type =
      source_has_type ? string_member(*source, "media_type") : string_member(*block, "mimeType");
  return {.headers = {{"Content-Type", safe_image_type(type.value_or("image/png"))},
                      {"Cache-Control", "private, max-age=31536000, immutable"},
                      {"X-Content-Type-Options", "nosniff"}},
          .body = *bytes};
}

http::Response get_session_reference(AppState& state, http::Request& request) {
  const std::string path = TRY_OR_ANSWER(requested_session(state, request));
  const auto header = read_session_header(path);
  const auto reference = header ? build_session_reference(path) : std::unexpected(header.error());
  if (!reference) return internal_error_response(reference.error());
  const auto file = file_info(path);
  // Whole seconds.
  const auto modified = file ? Json(format_iso_time(file->modified_ms).substr(0, 19) + "Z") : Json();
  return json_response({{"id", request.parameters[0]},
                        {"path", to_utf8(path)},
                        {"title", to_json(reference->title)},
                        {"cwd", header->cwd},
                        {"modified", modified},
                        {"markdown", reference->text},
                        {"messageCount", reference->message_count},
                        {"omittedMessages", reference->omitted_count}});
}

http::Response get_session_stats(AppState& state, http::Request& request) {
  const auto body = TRY_OR_ANSWER(http::read_body<IdsBody>(request));
  JsonObject stats;
  const auto paths = find_session_paths(state.paths.sessions_dir, body.ids);
  for (size_t i = 0; i < paths.size(); i++) {
    const auto look = paths[i] ? state.recent_views.look_at(*paths[i]) : fail("");
    if (!look) continue;
    const SessionView& view = **look;
    const auto model = view.branch_model({});
    if (!model) continue;
    stats[body.ids[i]] = {{"tokens", to_json(view.stats().tokens)}, {"cost", view.stats().cost},
                          {"toolCalls", view.stats().tool_calls},   {"totalActiveMs", view.active_ms()},
                          {"model", to_json(model->model)},         {"thinkingLevel", model->thinking_level}};
  }
  return json_response({{"stats", std::move(stats)}});
}

}  // namespace corvid::server
