/*
 * Keeps the rows of a script in memory and hands out the steps of a row once, to the first command
 * that matches it. What the engine tells of itself, and what it waits for, goes through files in
 * the script's folder. Without a path there are no rows and nothing is recorded.
 */
#include "support/engine/script.h"

#include <sys/inotify.h>
#include <unistd.h>

#include <algorithm>

#include "os/file.h"
#include "os/path.h"
#include "os/poller.h"

namespace corvid::test {

EngineScript::EngineScript(std::optional<std::string> path) : path_(std::move(path)) {
  if (!path_) return;
  const Json script = parse_json(read_file(*path_).value()).value();
  rows_.with([&](auto& rows) { rows.assign(script.as_array().begin(), script.as_array().end()); });
}

std::optional<JsonArray> EngineScript::take(std::string_view command) {
  return rows_.with([&](std::vector<Json>& rows) -> std::optional<JsonArray> {
    const auto row =
        std::ranges::find_if(rows, [&](const Json& row) { return string_member(row, "at") == command; });
    if (row == rows.end()) return std::nullopt;
    JsonArray steps = row->at("do").as_array();
    // The row goes away once taken, so two rows for "prompt" serve two prompts, in the script's
    // order.
    rows.erase(row);
    return steps;
  });
}

void EngineScript::record(JsonObject about) const {
  if (!path_) return;
  about["engine"] = getpid();
  append_file(*path_ + ".log", write_json(about) + "\n").value();
}

bool EngineScript::wait_for(const std::string& name, const CancelToken& cancel) const {
  const std::string folder = parent_path(path_.value());
  const Descriptor changes(inotify_init1(IN_CLOEXEC | IN_NONBLOCK));
  // The watch stands before the first look, so a file made between look and wait is still noticed.
  inotify_add_watch(changes.get(), folder.c_str(), IN_CREATE | IN_MOVED_TO);
  Poller poller;
  poller.watch(changes.get(), true, false);
  const OnCancel wake(cancel, [&] { poller.wake(); });
  while (!exists(join_path(folder, name))) {
    if (cancel.cancelled()) return false;
    poller.wait({});
    char seen[4096];
    while (read(changes.get(), seen, sizeof seen) > 0) {
    }
  }
  return true;
}

}  // namespace corvid::test
