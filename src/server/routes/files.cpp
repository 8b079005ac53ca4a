// The project's files: shown, searched, edited and arranged.
#include "server/routes/files.h"

#include <algorithm>

#include "base/text.h"
#include "base/time.h"
#include "core/agent/live_sessions.h"
#include "core/files/document.h"
#include "core/files/entries.h"
#include "core/files/index.h"
#include "core/files/kinds.h"
#include "core/files/listing.h"
#include "core/files/preview.h"
#include "core/files/text_file.h"
#include "http/query.h"
#include "http/range.h"
#include "os/file.h"
#include "os/path.h"
#include "server/stream/event_stream.h"

namespace corvid::server {

constexpr Field file_request_query_fields[]{
    field<&FileRequestQuery::type>("type"),     field<&FileRequestQuery::hidden>("hidden"),
    field<&FileRequestQuery::offset>("offset"), field<&FileRequestQuery::conflict>("conflict"),
    field<&FileRequestQuery::holder>("holder"), field<&FileRequestQuery::confirm_external>("confirmExternal"),
};
constexpr FieldList FileRequestQuery::fields = file_request_query_fields;

namespace {

// The router has taken the first slash off.
std::string file_path_from_route(const http::Request& request) {
  const std::string& rest = request.parameters[0];
  return path_meant_by('/' + rest.substr(std::min(rest.find_first_not_of('/'), rest.size())));
}

template <Record T>
http::Response answer_result(const Result<T>& result) {
  return result ? json_response(*result) : internal_error_response(result.error());
}

const FileOperation* find_operation(std::span<const FileOperation> rows, std::string_view type) {
  const auto row = std::ranges::find(rows, type, &FileOperation::type);
  return row == rows.end() ? nullptr : &*row;
}

// Reading

http::Response list_files(AppState&, http::Request&, const std::string& path, const FileRequestQuery& query) {
  return answer_result(list_directory(path, query.hidden == "1"));
}

http::Response send_file(const http::Request& request, const std::string& path, std::string_view type,
                         std::string disposition) {
  const auto info = file_info(path);
  if (!info) return json_error_response(404, "Not found");
  if (info->kind != FileKind::file) return json_error_response(400, "Not a file");
  auto file = open_file(path);
  if (!file) return internal_error_response(file.error());
  http::Response whole = project_bytes_response(
      std::string(type),
      http::FileBody{.descriptor = std::make_shared<Descriptor>(std::move(file->descriptor)),
                     .length = file->size});
  if (!disposition.empty()) whole.headers.set("Content-Disposition", std::move(disposition));
  return http::answer_range(request, std::move(whole));
}

http::Response read_page(AppState&, http::Request& request, const std::string& path,
                         const FileRequestQuery& query) {
  if (const auto type = mime_type_for_path(path)) return send_file(request, path, *type, "");
  return answer_result(read_text_preview(path, query.offset.value_or(0)));
}

http::Response download_file(AppState&, http::Request& request, const std::string& path,
                             const FileRequestQuery&) {
  const std::string own_name = file_name(path);
  std::string name;
  for (const char c : is_utf8(own_name) ? own_name : "file") {
    if (c == '"' || c == '\\') name += '\\';
    name += static_cast<unsigned char>(c) < ' ' || c == '\x7F' ? '_' : c;
  }
  return send_file(request, path, content_type_for_path(path),
                   fmt::format("attachment; filename=\"{}\"", name));
}

http::Response describe_file(AppState&, http::Request&, const std::string& path, const FileRequestQuery&) {
  return answer_result(read_file_meta(path));
}

http::Response open_text(AppState& state, http::Request&, const std::string& path, const FileRequestQuery&) {
  Json answer = to_json(read_text_for_edit(path));
  answer.get_object()["external"] = !path_within_allowed_roots(state.workspace_roots, path);
  return json_response(answer);
}

http::Response preview_document(AppState&, http::Request&, const std::string& path, const FileRequestQuery&) {
  const std::string name = file_name(path);
  if (!name.ends_with(".docx") || name == ".docx")
    return json_error_response(400, "Preview not available for this file type");
  auto page = render_docx_preview(path);
  if (!page) return internal_error_response(page.error());
  return {.headers = {{"Content-Type", "text/html; charset=utf-8"},
                      {"Cache-Control", "no-cache"},
                      {"Content-Security-Policy",
                       "default-src 'none'; style-src 'unsafe-inline'; base-uri 'none'; form-action 'none'; "
                       "frame-ancestors 'self'"},
                      {"X-Content-Type-Options", "nosniff"}},
          .body = *std::move(page)};
}

// What the channel tells, with its type as the event's name. A file that is gone has changed just now.
std::string watch_fields(std::string_view payload) {
  const Json event = parse_json(payload).value();
  JsonObject data;
  for (const auto& [key, value] : event.get_object())
    if (key != "type") data[key] = value;
  if (const Json* time = data.if_contains("mtime"); time && time->is_null()) {
    std::string now = format_iso_time(now_ms());
    now.replace(now.size() - 1, 1, "+00:00");
    data["mtime"] = now;
  }
  return fmt::format("event: {}\ndata: {}\n", event.at("type").as_string().c_str(), write_json(data));
}

http::Response watch_file(AppState& state, http::Request& request, const std::string& path,
                          const FileRequestQuery& query) {
  auto stream = stream_channel(state, request, "file:" + path,
                               {.kind = EventStreamKind::file_watch,
                                .target = to_utf8(path),
                                .holder = query.holder,
                                .fields = watch_fields});
  return stream ? *std::move(stream) : json_error_response(403, stream.error().message);
}

constexpr FileOperation read_operations[] = {
    {"list", list_files},          {"read", read_page},         {"meta", describe_file}, {"edit", open_text},
    {"preview", preview_document}, {"download", download_file}, {"watch", watch_file},
};

http::Response get_file(AppState& state, http::Request& request) {
  const auto query = TRY_OR_ANSWER(http::read_query<FileRequestQuery>(request));
  const std::string path = file_path_from_route(request);
  const std::string type = query.type.value_or("list");
  const FileOperation* operation = find_operation(read_operations, type);
  // Any text may be opened: the page says when it belongs to no project.
  if (type != "edit") {
    if (!path_within_allowed_roots(state.workspace_roots, path)) return access_denied();
    if (type != "watch" && !exists(path)) return json_error_response(404, "Not found");
  }
  if (!operation) return json_error_response(400, "Invalid file request type");
  return operation->answer(state, request, path, query);
}

// Writing

struct WriteEditBody {
  std::string text;
  std::string base;
  static const FieldList fields;
};
constexpr Field write_edit_body_fields[]{field<&WriteEditBody::text>("text"),
                                         field<&WriteEditBody::base>("base")};
constexpr FieldList WriteEditBody::fields = write_edit_body_fields;

struct MoveBody {
  std::string destination;
  static const FieldList fields;
};
constexpr Field move_body_fields[]{field<&MoveBody::destination>("destination")};
constexpr FieldList MoveBody::fields = move_body_fields;

struct AllowLinkBody {
  std::string target;
  static const FieldList fields;
};
constexpr Field allow_link_body_fields[]{field<&AllowLinkBody::target>("target")};
constexpr FieldList AllowLinkBody::fields = allow_link_body_fields;

bool holder_allowed(const AppState& state, const std::string& entry) {
  return place_within_allowed_roots(state.workspace_roots, parent_path(entry));
}

// A link inside a project is an entry like others, wherever it leads.
bool is_project_root(const AppState& state, const std::string& entry) {
  const auto roots = allowed_roots_snapshot(state.workspace_roots);
  return std::ranges::count(roots, entry) > 0 ||
         (!holder_allowed(state, entry) && std::ranges::count(roots, absolute_normalized_path(entry)) > 0);
}

bool entry_and_target_allowed(const AppState& state, const std::string& entry) {
  return holder_allowed(state, entry) && path_within_allowed_roots(state.workspace_roots, entry);
}

http::Response answer_path(const Result<std::string>& path) {
  if (!path) return json_error_response(400, path.error().message);
  return json_response({{"path", to_utf8(*path)}});
}

/// What had one name has another now: instructions and skills may have come or gone.
http::Response answer_move(AppState& state, const Result<std::string>& path) {
  if (path) state.sessions->equipment_news().look();
  return answer_path(path);
}

http::Response save_text(AppState& state, http::Request& request, const std::string& path,
                         const FileRequestQuery& query) {
  const std::string confirmed = to_lower_ascii(query.confirm_external.value_or(""));
  if (!path_within_allowed_roots(state.workspace_roots, path) && confirmed != "true" && confirmed != "1")
    return json_error_response(403, "Editing outside the project needs confirmation");
  const auto body = TRY_OR_ANSWER(read_file_body<WriteEditBody>(request));
  const auto saved = save_text_file(path, body.text, body.base, request.gone);
  if (saved) {
    state.sessions->equipment_news().look_at(path);
    return json_response(*saved);
  }
  const EditWriteError& error = saved.error();
  if (error.reason.empty()) return json_error_response(error.status, error.message);
  JsonObject answer{{"reason", error.reason}, {"error", error.message}};
  if (error.sha256) answer["sha256"] = *error.sha256;
  return detailed_error_response(error.status, answer);
}

http::Response move_file(AppState& state, http::Request& request, const std::string& path,
                         const FileRequestQuery&) {
  const std::string entry = absolute_path_of_name(path);
  if (is_project_root(state, entry)) return json_error_response(400, "Refusing to move a project root");
  if (!entry_and_target_allowed(state, entry)) return access_denied();
  const auto body = TRY_OR_ANSWER(read_file_body<MoveBody>(request));
  if (!body.destination.starts_with('/'))
    return json_error_response(400, "destination must be an absolute path");
  const std::string destination = path_meant_by(body.destination);
  if (!path_within_allowed_roots(state.workspace_roots, destination)) return access_denied();
  return answer_move(state, move_entry(entry, destination));
}

http::Response rename_file_or_folder(AppState& state, http::Request& request, const std::string& path,
                                     const FileRequestQuery&) {
  const std::string entry = absolute_path_of_name(path);
  if (is_project_root(state, entry)) return json_error_response(400, "Refusing to rename a project root");
  if (!entry_and_target_allowed(state, entry)) return access_denied();
  const auto body = TRY_OR_ANSWER(read_file_body<NameBody>(request));
  return answer_move(state, rename_entry(entry, body.name));
}

http::Response make_subfolder(AppState& state, http::Request& request, const std::string& path,
                              const FileRequestQuery&) {
  if (!path_within_allowed_roots(state.workspace_roots, path)) return access_denied();
  const auto body = TRY_OR_ANSWER(read_file_body<NameBody>(request));
  return answer_path(create_folder(path, body.name));
}

// The folder that a link leads to becomes one of the project's.
http::Response allow_link(AppState& state, http::Request& request, const std::string& path,
                          const FileRequestQuery&) {
  const std::string entry = absolute_path_of_name(path);
  if (!holder_allowed(state, entry)) return access_denied();
  const auto body = TRY_OR_ANSWER(read_file_body<AllowLinkBody>(request));
  if (!exists(entry)) return json_error_response(404, "Link not found");
  if (!body.target.starts_with('/') || !is_folder(body.target))
    return json_error_response(400, "target must be an existing directory");
  add_allowed_root(state.workspace_roots, body.target);
  return answer_path(body.target);
}

constexpr FileOperation write_operations[] = {
    {"write", save_text},      {"move", move_file},        {"rename", rename_file_or_folder},
    {"mkdir", make_subfolder}, {"allow-link", allow_link}, {"upload-check", check_upload},
};

// Whatever isn't in the table is an upload.
http::Response post_file(AppState& state, http::Request& request) {
  const auto query = TRY_OR_ANSWER(http::read_query<FileRequestQuery>(request));
  const FileOperation* operation = find_operation(write_operations, query.type.value_or(""));
  return (operation ? operation->answer : upload_files)(state, request, file_path_from_route(request), query);
}

http::Response delete_file(AppState& state, http::Request& request) {
  const std::string entry = absolute_path_of_name(file_path_from_route(request));
  if (is_project_root(state, entry)) return json_error_response(400, "Refusing to delete a project root");
  if (!holder_allowed(state, entry)) return access_denied();
  const auto deleted = delete_entry(entry);
  if (!deleted) return internal_error_response(deleted.error());
  state.sessions->equipment_news().look();
  return json_response({{"deleted", true}});
}

// Searching

struct FileIndexQuery {
  std::optional<std::string> cwd;
  std::optional<std::string> q;
  static const FieldList fields;
};
constexpr Field file_index_query_fields[]{field<&FileIndexQuery::cwd>("cwd"), field<&FileIndexQuery::q>("q")};
constexpr FieldList FileIndexQuery::fields = file_index_query_fields;

http::Response get_file_index(AppState& state, http::Request& request) {
  const auto query = TRY_OR_ANSWER(http::read_query<FileIndexQuery>(request));
  const std::string folder = query.cwd.value_or("");
  if (!folder.starts_with('/')) return json_error_response(400, "cwd must be an absolute path");
  if (!path_within_allowed_roots(state.workspace_roots, folder)) return access_denied();
  if (!is_folder(folder)) return json_error_response(404, "Directory not found");
  const FileIndex index = build_file_index(folder, query.q.value_or(""), request.gone);
  JsonArray files;
  files.reserve(index.files.size());
  if (query.q.value_or("").empty()) {
    for (const std::string& file : index.files) files.push_back(Json(file));
    return json_response({{"files", std::move(files)}, {"truncated", index.truncated}});
  }
  for (const std::string& file : index.files) files.push_back({{"path", file}, {"isDir", false}});
  return json_response(JsonObject{{"matches", std::move(files)}});
}

constexpr Route rows[] = {
    {"GET", "/api/files/{*path}", get_file},
    {"POST", "/api/files/{*path}", post_file},
    {"DELETE", "/api/files/{*path}", delete_file},
    {"GET", "/api/file-index", get_file_index},
};

}  // namespace

const std::span<const Route> files_routes = rows;

}  // namespace corvid::server
