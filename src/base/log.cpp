/*
 * Filters records by target and level, formats those that pass as one line and hands it to the
 * current output. The rules are shared by all threads under a mutex, with their lowest level kept
 * beside them as an atomic for a quick refusal. set_log_filter() replaces both; log() asks
 * log_enabled() before it formats.
 */
#include "base/log.h"

#include <cstdio>
#include <mutex>
#include <set>
#include <vector>

#include "base/guarded.h"
#include "base/json.h"
#include "base/text.h"
#include "base/time.h"

namespace corvid {
namespace {

// In the order of LogLevel, since positions are cast to levels and back. "off" ranks above
// "error", so a rule with it stops errors too.
constexpr std::array<std::string_view, 6> level_names{"trace", "debug", "info", "warn", "error", "off"};

struct Rule {
  std::string prefix;  // empty: the default
  LogLevel level;
};

struct Filter {
  std::mutex mutex;
  std::vector<Rule> rules{{"corvid", LogLevel::info}, {"http", LogLevel::warn}};
  // Lets records that no rule could pass go without the lock.
  std::atomic<LogLevel> lowest = LogLevel::info;
};

Filter& filter() {
  static Filter* filter = new Filter;  // threads may log until the very end
  return *filter;
}

// "corvid" covers "corvid::app" and "corvid_core::agent".
bool covers(std::string_view prefix, std::string_view target) {
  if (!target.starts_with(prefix)) return false;
  // The prefix must end where a part of the name does: "corvid" doesn't cover "corvidae".
  return prefix.empty() || target.size() == prefix.size() || target[prefix.size()] == ':' ||
         target[prefix.size()] == '_';
}

void write_to_standard_error(std::string_view lines) {
  std::fwrite(lines.data(), 1, lines.size(), stderr);
}

std::atomic<LogOutput> log_output = write_to_standard_error;

}  // namespace

bool set_log_filter(std::string_view text) {
  std::vector<Rule> rules;
  for (std::string_view part : split(text, ',')) {
    part = trim(part);
    if (part.empty()) continue;
    const size_t equals = part.find('=');
    // Without a "=" the whole part is the level and the prefix stays empty, which makes it the
    // default: "warn,http=error".
    const std::string level =
        to_lower_ascii(trim(part.substr(equals == std::string_view::npos ? 0 : equals + 1)));
    const auto name = std::ranges::find(level_names, level);
    if (name == level_names.end()) return false;
    const auto prefix = equals == std::string_view::npos ? "" : trim(part.substr(0, equals));
    rules.push_back({std::string(prefix), static_cast<LogLevel>(name - level_names.begin())});
  }
  if (rules.empty()) return false;
  LogLevel lowest = LogLevel::off;
  for (const Rule& rule : rules) lowest = std::min(lowest, rule.level);
  // Only now, with the whole text read, does anything shared change; the returns above leave the
  // old rules in force.
  std::lock_guard lock(filter().mutex);
  filter().rules = std::move(rules);
  filter().lowest = lowest;
  return true;
}

bool log_enabled(LogLevel level, std::string_view target) {
  if (level < filter().lowest) return false;
  std::lock_guard lock(filter().mutex);
  const Rule* best = nullptr;
  for (const Rule& rule : filter().rules)
    if (covers(rule.prefix, target) && (!best || rule.prefix.size() >= best->prefix.size())) best = &rule;
  return best && level >= best->level;
}

void log(LogLevel level, std::string_view target, std::string_view message, LogFields fields) {
  if (!log_enabled(level, target)) return;
  std::string line = fmt::format("{} {:>5} {}: {}", format_iso_time(now_ms()),
                                 level_names[static_cast<size_t>(level)], target, message);
  for (const LogField& field : fields) {
    line += fmt::format(" {}=", field.key);
    // An empty value, or one with a space, control character or quote, is written as a JSON
    // string, so that fields can be told apart.
    const bool plain = !field.value.empty() && std::ranges::none_of(field.value, [](unsigned char c) {
      return c <= ' ' || c == '"';
    });
    if (plain)
      line += field.value;
    else
      append_json_string(line, field.value);
  }
  line += '\n';
  log_output.load()(line);
}

void log_warn_once(std::string_view target, std::string_view message, LogFields fields) {
  constexpr size_t most_told = 1000;
  static Guarded<std::set<std::string>> told;
  std::string record(message);
  // The values count but not the keys or the target. A record is noted even if the filter then
  // holds it back.
  for (const LogField& field : fields) record += '\n' + field.value;
  const bool is_new = told.with([&](std::set<std::string>& records) {
    return records.size() < most_told && records.insert(std::move(record)).second;
  });
  if (is_new) log_warn(target, message, fields);
}

void set_log_output(LogOutput output) {
  log_output = output;
}

}  // namespace corvid
