/*
 * Connects to one server, asks for its greeting and its tools, and turns the outcome into a JSON
 * object for display. The inner probe returns early with an error at the first step that fails;
 * probe_mcp_server around it turns that into the state "failed" and adds the times in both cases.
 * The client lives only as long as probe does, so a program that was started ends with the test.
 */
#include "core/mcp/probe.h"

#include "base/text.h"
#include "base/time.h"
#include "core/mcp/client.h"

namespace corvid {
namespace {

constexpr size_t longest_description = 160;
// `timed_out` names the seconds of `limit` in words, so the two have to change together.
constexpr McpManners manners{.protocol_version = "2025-06-18",
                             .limit = std::chrono::seconds(15),
                             .timed_out = "MCP server did not answer within 15 seconds",
                             .ended = "MCP server exited before answering",
                             .status = "HTTP"};

Json first_line(std::string_view text) {
  std::string_view line = text.substr(0, text.find('\n'));
  // A "\r" goes only when a line break followed it: "Reads\r\nmore" gives "Reads", but a lone "\r"
  // at the end of the whole text stays.
  if (line.size() < text.size() && line.ends_with('\r')) line.remove_suffix(1);
  return Json(first_chars(line, longest_description));
}

JsonArray mcp_tool_records(const JsonArray& tools, const Json& entry) {
  JsonArray records;
  for (const Json& tool : tools) {
    // A tool without a name is still listed and counted here, with an empty one, whereas
    // McpRuntime::connect leaves it out. A missing description becomes null, not an empty text.
    const std::string name = text_member(tool, "name").value_or("");
    const auto description = string_member(tool, "description");
    records.push_back({{"name", name},
                       {"description", description ? first_line(*description) : Json()},
                       {"readOnly", flag_member(member_or_null(tool, "annotations"), "readOnlyHint") == true},
                       {"exposure", resolve_tool_exposure(entry, name)}});
  }
  return records;
}

// An address tells its name and version in two texts, a program whatever it likes.
Json server_info(const Json& greeting, bool is_program) {
  const Json& info = member_or_null(member_or_null(greeting, "result"), "serverInfo");
  if (is_program || info.is_null()) return info;
  return {{"name", text_member(info, "name").value_or("")},
          {"version", text_member(info, "version").value_or("")}};
}

Result<JsonObject> probe(const McpEndpoint& server, const Json& entry, const CancelToken& cancel) {
  const bool is_program = server.command.has_value();
  // Both are checked because mcp_endpoint fills in an empty program when the entry has none. An
  // entry whose command is an empty text goes on to McpClient::open.
  if (is_program && server.command->program.empty() && !text_member(entry, "command"))
    return fail("MCP server has no command");
  McpManners own = manners;
  // A program has the limit for the whole test, an address for each request.
  own.limit_is_total = is_program;
  auto client = McpClient::open(server, own);
  if (!client) return fail("could not start the server: {}", client.error().message);
  const auto greeting = TRY((*client)->initialize(cancel));
  if (!greeting) return fail("MCP server returned an invalid response");
  auto tools = (*client)->list_tools(cancel);
  // A server that has no tools to list is connected all the same, with an empty list.
  if (!tools && tools.error().kind != ErrorKind::not_supported) return std::unexpected(tools.error());
  JsonArray records = mcp_tool_records(tools.value_or(JsonArray()), entry);
  // Counted before the records are moved into the answer below.
  const size_t count = records.size();
  return JsonObject{{"state", "connected"},
                    {"tools", std::move(records)},
                    {"toolCount", count},
                    {"serverInfo", server_info(*greeting, is_program)}};
}

}  // namespace

JsonObject probe_mcp_server(const AgentPaths& paths, const std::string& name, const Json& entry,
                            const std::optional<std::string>& cwd, const CancelToken& cancel) {
  // Taken before the endpoint is built, so `durationMs` includes that too. It needs a clock that
  // isn't set back, while `testedAt` is the time of day.
  const auto start = std::chrono::steady_clock::now();
  const McpEndpoint server = mcp_endpoint(paths, name, parse_mcp_server_entry(entry), cwd.value_or(""));
  auto outcome = probe(server, entry, cancel);
  JsonObject result = outcome ? *std::move(outcome)
                              : JsonObject{{"state", "failed"},
                                           {"error", outcome.error().message},
                                           {"tools", JsonArray()},
                                           {"toolCount", 0}};
  if (outcome && cwd && server.command) result["cwd"] = *cwd;
  result["durationMs"] =
      std::chrono::duration_cast<std::chrono::milliseconds>(std::chrono::steady_clock::now() - start).count();
  result["testedAt"] = now_ms();
  return result;
}

}  // namespace corvid
