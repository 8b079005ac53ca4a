// What it costs to work with an MCP server, beside the client library for Node that the protocol's makers
// publish.
#include "bench/measurement.h"
#include "bench/scripted_model.h"
#include "core/mcp/client.h"
#include "core/mcp/runtime.h"
#include "os/file.h"
#include "os/path.h"
#include "os/temporary_folder.h"

namespace corvid::bench {
namespace {

// Connects and makes one call before it reads the CPU time, so starting up isn't counted.
// cpuUsage() gives microseconds, and the only line printed is their sum in milliseconds.
constexpr const char* peer_program = R"js(
import { Client } from "@modelcontextprotocol/sdk/client/index.js";
import { StdioClientTransport } from "@modelcontextprotocol/sdk/client/stdio.js";
const [command, name, count] = process.argv.slice(2);
const client = new Client({ name: "bench", version: "1" });
await client.connect(new StdioClientTransport({ command }));
await client.callTool({ name, arguments: {} });
const before = process.cpuUsage();
for (let i = 0; i < count; ++i) await client.callTool({ name, arguments: {} });
const { user, system } = process.cpuUsage(before);
console.log((user + system) / 1000);
await client.close();
)js";

/// The peer, which npm installs beside the build.
std::string peer_script() {
  const std::string folder = built_program("mcp-client-peer"), script = join_path(folder, "peer.mjs");
  // Installs only once: later runs find node_modules. The script has to lie in this folder,
  // because Node looks for imported packages from the script's own place upwards.
  if (!exists(join_path(folder, "node_modules")))
    output_of("npm", {"install", "--silent", "--prefix", folder, "@modelcontextprotocol/sdk@1"});
  // Written on every run, so that a change to the text above takes effect without a new
  // installation.
  write_file(script, peer_program).value();
  return script;
}

// Mirrors the peer's script step by step: connect, one call that isn't counted, then `count` calls
// between two readings of the CPU time. Whoever changes one side must change the other, or the
// figures no longer compare.
double call_ours(const std::string& tool, int count) {
  const McpEndpoint server{.name = "s", .command = ProcessCommand{.program = built_program("mcp-server")}};
  const auto client = McpClient::open(server, {}).value();
  client->initialize(CancelToken::none()).value();
  client->call_tool(tool, JsonObject(), CancelToken::none()).value();
  const double before = own_cpu_milliseconds();
  for (int i = 0; i < count; ++i) client->call_tool(tool, JsonObject(), CancelToken::none()).value();
  return own_cpu_milliseconds() - before;
}

Figures measure_calls(const std::string& tool, int count) {
  // Made before either side is measured, so a first installation doesn't fall between the runs.
  const std::string script = peer_script();
  return {.ours = median(3, [&] { return call_ours(tool, count); }),
          .peer = median(3, [&] {
            // The script reports its own CPU time, so starting Node doesn't count, just as our
            // side leaves out its setup.
            return std::stod(
                output_of("node", {script, built_program("mcp-server"), tool, std::to_string(count)}));
          })};
}

const Registration small_calls({
    .name = "mcp-calls",
    .work = "2,000 small calls of an MCP server's tool",
    .unit = "ms of CPU",
    .peer = "its makers' client",
    .aim = {Aim::Kind::at_most_times_peer, 0.33},
    .measure = [] { return measure_calls("small", 2'000); },
});

// The call that comes first isn't counted, so each run transfers the 8 MiB twice and measures the
// second time.
const Registration large_answer({
    .name = "mcp-answer",
    .work = "an answer of 8 MiB from an MCP server",
    .unit = "ms of CPU",
    .peer = "its makers' client",
    .aim = {Aim::Kind::at_most_times_peer, 0.5},
    .measure = [] { return measure_calls("large", 1); },
});

double connect(int servers) {
  const TemporaryFolder folder;
  const AgentPaths paths = resolve_agent_paths(folder.path(), {}).value();
  JsonObject entries;
  // The argument is the server's delay at its start, in milliseconds. The keys "0", "1" and so on
  // keep the servers apart.
  for (int i = 0; i < servers; ++i)
    entries[std::to_string(i)] = {{"command", built_program("mcp-server")}, {"args", {"300"}}};
  write_file(mcp_json_path(paths), write_json(JsonObject{{"mcpServers", entries}})).value();
  AllowedRoots roots;
  const auto tools = new_mcp_tool_source()->late_tools(
      {.paths = paths, .workspace_roots = roots, .place = {.cwd = folder.path()}, .options = {}});
  // The configuration is written and the source of tools is set up by now, so the watch covers
  // only the wait in fetch().
  const Stopwatch watch;
  // The server lists a single tool, "small", so the number of tools is the number of servers that
  // connected. Without this check, a server that failed would make the figure look better.
  if (tools->fetch(CancelToken::none()).value().size() != static_cast<size_t>(servers))
    throw std::runtime_error("a server didn't connect");
  return watch.milliseconds();
}

// One after the other, five servers would take at least 1,500 ms, against a little over 300 for
// one. The factor of 1.3 can thus only be reached by connecting to them at the same time.
const Registration connecting({
    .name = "mcp-connect",
    .work = "connecting to five MCP servers that take 300 ms each to start",
    .unit = "ms",
    .peer = "one of them",
    .aim = {Aim::Kind::at_most_times_peer, 1.3},
    .measure =
        [] {
          return Figures{.ours = median(3, [] { return connect(5); }),
                         .peer = median(3, [] { return connect(1); })};
        },
});

}  // namespace
}  // namespace corvid::bench
