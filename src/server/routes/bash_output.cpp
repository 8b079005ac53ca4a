// The whole output of a shell command whose message keeps only a part of it.
#include <algorithm>

#include "base/text.h"
#include "harness/session/entry_json.h"
#include "harness/session/reader.h"
#include "http/query.h"
#include "os/file.h"
#include "os/path.h"
#include "server/routes/agent.h"
#include "server/routes/sessions.h"

namespace corvid::server {
namespace {

constexpr uint64_t display_limit = 5 << 20;

struct OutputQuery {
  std::optional<std::string> path;
  std::optional<std::string> download;  // "1": as a file
  static const FieldList fields;
};
constexpr Field output_query_fields[]{
    field<&OutputQuery::path>("path"),
    field<&OutputQuery::download>("download"),
};
constexpr FieldList OutputQuery::fields = output_query_fields;

constexpr std::string_view person_start = "nimbo-bash-", agent_start = "bash-";

bool is_output_name(std::string_view name) {
  const std::string_view start = name.starts_with(person_start) ? person_start : agent_start;
  constexpr std::string_view end = ".log";
  if (!name.starts_with(start) || !name.ends_with(end) || name.size() <= start.size() + end.size())
    return false;
  name.remove_prefix(start.size());
  name.remove_suffix(end.size());
  return std::ranges::all_of(
      name, [](char c) { return std::isalnum(static_cast<unsigned char>(c)) || c == '-' || c == '_'; });
}

/// Outputs lie in the temporary directory; those of the agent's commands each in a directory of their own
/// there.
bool lies_with_outputs(const std::string& path) {
  const std::string folder = parent_path(path);
  const std::string temporary = absolute_normalized_path(temporary_directory());
  if (file_name(path).starts_with(person_start)) return folder == temporary;
  return file_name(folder).starts_with("tmp-") && parent_path(folder) == temporary;
}

/// Where a message says that a shell command has left its output: the person's own, or one of the agent.
std::optional<std::string_view> output_named_by(const Json& message) {
  const auto role = string_member(message, "role");
  if (role == "bashExecution") return string_member(message, "fullOutputPath");
  const Json* details = role == "toolResult" ? find_member(message, "details") : nullptr;
  return details ? string_member(*details, "full_output_path") : std::nullopt;
}

/// Whether a shell command of the session has left its output there.
Result<bool> names_output(const std::string& session_file, const std::string& output) {
  auto reader = TRY(SessionReader::open(session_file));
  while (const Json* entry = TRY(reader.next(file_name(output)))) {
    const Json* message = entry_message(*entry);
    const auto path = message ? output_named_by(*message) : std::nullopt;
    if (path && same_path(std::string(*path), output)) return true;
  }
  return false;
}

http::Response refuse_large(uint64_t size) {
  return detailed_error_response(
      413, {{"error", fmt::format("Full output is too large to display (limit {} bytes)", display_limit)},
            {"data", {{"size", size}, {"maxBytes", display_limit}}}});
}

http::Response send_output(OpenFile file, bool download) {
  if (!download && file.size > display_limit) return refuse_large(file.size);
  if (!download) {
    const auto text = read_file(file, display_limit);
    if (!text) return json_error_response(404, "full output unavailable");
    return json_response({{"success", true}, {"data", JsonObject{{"output", to_utf8(*text)}}}});
  }
  http::Response response = no_store_response(
      "text/plain; charset=utf-8",
      http::FileBody{.descriptor = std::make_shared<const Descriptor>(std::move(file.descriptor)),
                     .length = file.size});
  response.headers.add("Content-Disposition", R"(attachment; filename="bash-output.log")");
  return response;
}

}  // namespace

// A client names the file, so it must look like such an output, lie where those lie, and belong to the
// session.
http::Response get_bash_output(AppState& state, http::Request& request) {
  const auto query = TRY_OR_ANSWER(http::read_query<OutputQuery>(request));
  if (query.path.value_or("").empty()) return json_error_response(400, "path required");
  if (!is_output_name(file_name(*query.path))) return json_error_response(400, "invalid path");
  const auto path = canonical_path(*query.path);
  if (!path) return json_error_response(404, "full output unavailable");
  if (!lies_with_outputs(*path)) return json_error_response(400, "invalid path");
  auto file = is_file(*path) ? open_file(*path) : fail("");
  if (!file) return json_error_response(404, "full output unavailable");
  const std::string session = TRY_OR_ANSWER(requested_session(state, request));
  const auto named = names_output(session, *path);
  if (!named) return answer_for(NoSession());
  if (!*named) return json_error_response(403, "forbidden");
  return send_output(*std::move(file), query.download == "1");
}

}  // namespace corvid::server
