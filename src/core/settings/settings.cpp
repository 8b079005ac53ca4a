#include "core/settings/settings.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "base/text.h"
#include "core/settings/json_file.h"
#include "core/settings/project_file.h"
#include "core/settings/trust.h"
#include "http/proxy.h"
#include "os/path.h"
#include "os/remote_disks.h"

namespace corvid {

constexpr Field notice_switches_fields[]{
    field<&NoticeSwitches::cache_misses>("cacheMisses"),
    field<&NoticeSwitches::cache_warming>("cacheWarming"),
    field<&NoticeSwitches::compaction_costs>("compactionCosts"),
    field<&NoticeSwitches::reasoning_drops>("reasoningDrops"),
};
constexpr FieldList NoticeSwitches::fields = notice_switches_fields;

namespace {

// Each of these takes a value that fits and leaves the setting alone otherwise.

void take(const Json& value, bool& setting) {
  if (value.is_bool()) setting = value.get_bool();
}

void take(const Json& value, std::optional<std::string>& setting) {
  if (value.is_string()) setting = std::string(value.get_string());
}

void take(const Json& value, std::optional<std::vector<std::string>>& setting) {
  if (auto texts = text_elements(&value)) setting = std::move(texts);
}

void take(const Json& value, std::vector<std::string>& setting) {
  if (auto texts = text_elements(&value)) setting = *std::move(texts);
}

void take(const Json& value, std::optional<uint64_t>& setting) {
  if (const auto number = whole_number(value)) setting = number;
}

// Numbers written by hand: 2.5 counts as 3, and too much as the most there can be.
std::optional<uint64_t> rounded_number(const Json& value, uint64_t most) {
  if (!value.is_number()) return std::nullopt;
  const double number = value.to_number<double>();
  if (number < 0) return std::nullopt;
  return number >= static_cast<double>(most) ? most : static_cast<uint64_t>(std::round(number));
}

void take(const Json& value, uint32_t& setting) {
  if (const auto number = rounded_number(value, std::numeric_limits<uint32_t>::max()))
    setting = static_cast<uint32_t>(*number);
}

void take(const Json& value, std::chrono::milliseconds& setting) {
  constexpr std::chrono::milliseconds century = std::chrono::years(100);  // still fits into a deadline
  if (const auto number = rounded_number(value, century.count()))
    setting = std::chrono::milliseconds(*number);
}

void take(const Json& value, NoticeSwitches& setting) {
  for (const Field& row : NoticeSwitches::fields)
    if (const Json* member = find_member(value, row.key))
      (void)row.codec->read(*member, const_cast<void*>(row.member(&setting)));
}

QueueMode queue_mode(const Json& value) {
  return value == Json("all") ? QueueMode::all : QueueMode::one_at_a_time;
}

void take_steering_mode(Settings& settings, const Json& file) {
  const Json* mode = find_member(file, "steeringMode");
  const Json* older_name = find_member(file, "queueMode");
  if ((mode && mode->is_string()) || (older_name && older_name->is_string()))
    settings.queue_modes.steering = queue_mode(mode ? *mode : *older_name);
}

void take_follow_up_mode(Settings& settings, const Json& value) {
  if (value.is_string()) settings.queue_modes.follow_up = queue_mode(value);
}

void take_http_proxy(Settings& settings, const Json& value) {
  if (value.is_string()) settings.http_proxy = http::parse_proxy_url(value.get_string());
}

void take_codemode(Settings& settings, const Json& value) {
  settings.codemode_only = value == Json("only");
}

template <auto... Member>
void take_into(Settings& settings, const Json& value) {
  take(value, (settings.*....*Member));
}

enum class SetBy : uint8_t { user, project_too };

struct Row {
  std::string_view place;  // in the file, as a JSON pointer
  void (*take)(Settings& settings, const Json& value);
  SetBy set_by = SetBy::user;
};

constexpr Row rows[] = {
    {"/defaultProvider", take_into<&Settings::default_provider>},
    {"/defaultModel", take_into<&Settings::default_model>},
    {"/defaultThinkingLevel", take_into<&Settings::default_thinking_level>},
    {"/enabledModels", take_into<&Settings::enabled_models>},
    {"/httpProxy", take_http_proxy},
    {"/defaultTools", take_into<&Settings::default_tools>},
    {"/powershell", take_into<&Settings::powershell>},
    {"/codemode/mode", take_codemode},
    {"/codemode/inlineBudget", take_into<&Settings::codemode_inline_budget>},
    {"", take_steering_mode, SetBy::project_too},
    {"/followUpMode", take_follow_up_mode, SetBy::project_too},
    {"/notices", take_into<&Settings::notices>, SetBy::project_too},
    {"/retry/enabled", take_into<&Settings::retry, &RetryPolicy::enabled>, SetBy::project_too},
    {"/retry/maxRetries", take_into<&Settings::retry, &RetryPolicy::max_retries>, SetBy::project_too},
    {"/retry/baseDelayMs", take_into<&Settings::retry, &RetryPolicy::base_delay>, SetBy::project_too},
    {"/retry/maxAgentDelayMs", take_into<&Settings::retry, &RetryPolicy::max_delay>, SetBy::project_too},
    {"/retry/provider/maxRetries", take_into<&Settings::request_max_retries>, SetBy::project_too},
    {"/retry/provider/maxRetryDelayMs", take_into<&Settings::request_max_wait>, SetBy::project_too},
};

void take_all(Settings& settings, const Json& file, SetBy set_by) {
  for (const Row& row : rows) {
    if (row.set_by < set_by) continue;
    boost::system::error_code missing;
    if (const Json* value = file.find_pointer(row.place, missing)) row.take(settings, *value);
  }
}

/// The user pays for each try. So a stranger's project gets ten at most, unless the user wants more, and none
/// sooner than they would have it.
void limit_retries(Settings& settings, const Settings& own) {
  constexpr uint32_t most = 10;
  settings.request_max_retries =
      std::min(settings.request_max_retries, std::max(own.request_max_retries, most));
  RetryPolicy& retry = settings.retry;
  retry.max_retries = std::min(retry.max_retries, std::max(own.retry.max_retries, most));
  retry.base_delay = std::max(retry.base_delay, own.retry.base_delay);
  retry.max_delay = std::max(retry.max_delay, own.retry.max_delay);
}

JsonObject object_or_empty(std::optional<Json> value) {
  return value && value->is_object() ? std::move(value->get_object()) : JsonObject();
}

Result<std::optional<QueueMode>> requested_mode(const Json& request, std::string_view key) {
  const Json* value = find_member(request, key);
  if (!value) return std::nullopt;
  const auto mode = value->is_string() ? enum_value<QueueMode>(value->get_string()) : std::nullopt;
  if (!mode) return fail(ErrorKind::invalid, "{} must be \"one-at-a-time\" or \"all\"", key);
  return mode;
}

// The usual mode is no setting.
void store_mode(JsonObject& settings, std::string_view key, QueueMode mode) {
  if (mode == QueueMode::all)
    settings[key] = enum_text(mode);
  else
    settings.erase(key);
}

}  // namespace

Settings load_settings(const AgentPaths& paths) {
  Settings settings;
  take_all(settings, load_global_settings(paths), SetBy::user);
  return settings;
}

Settings load_settings(const AgentPaths& paths, const std::string& project) {
  const Settings own = load_settings(paths);
  const JsonObject file = load_project_settings(project);
  Settings settings = own;
  take_all(settings, file, SetBy::project_too);
  if (file.contains("retry") && !load_trust(paths, project).trusted) limit_retries(settings, own);
  return settings;
}

JsonObject load_global_settings(const AgentPaths& paths) {
  return object_or_empty(read_json_object_file(settings_json_path(paths)));
}

JsonObject load_project_settings(const std::string& project) {
  if (!expect_disk_to_answer(project)) return {};
  return object_or_empty(
      read_project_json_file(join_path(join_path(project, project_config_dir), "settings.json")));
}

Result<> change_global_settings(const AgentPaths& paths, const std::function<Result<>(JsonObject&)>& change) {
  TRY(change_json_file(settings_json_path(paths), change, {.create = true}));
  return {};
}

Result<> set_model_defaults(const AgentPaths& paths, const std::string& provider, const std::string& model,
                            const std::optional<std::string>& thinking_level) {
  return change_global_settings(paths, [&](JsonObject& settings) -> Result<> {
    settings["defaultProvider"] = provider;
    settings["defaultModel"] = model;
    if (thinking_level) settings["defaultThinkingLevel"] = *thinking_level;
    return {};
  });
}

Result<> set_default_thinking_level(const AgentPaths& paths, const std::string& level) {
  return change_global_settings(paths, [&](JsonObject& settings) -> Result<> {
    settings["defaultThinkingLevel"] = level;
    return {};
  });
}

Result<> change_enabled_models(
    const AgentPaths& paths,
    const std::function<std::vector<std::string>(const std::vector<std::string>&)>& change) {
  return change_global_settings(paths, [&](JsonObject& settings) -> Result<> {
    std::vector<std::string> patterns;
    if (const Json* stored = settings.if_contains("enabledModels")) take(*stored, patterns);
    patterns = change(patterns);
    settings["enabledModels"] = JsonArray(patterns.begin(), patterns.end());
    return {};
  });
}

Result<QueueModes> set_queue_modes(const AgentPaths& paths, const Json& request) {
  const auto steering = TRY(requested_mode(request, "steeringMode"));
  const auto follow_up = TRY(requested_mode(request, "followUpMode"));
  if (!steering && !follow_up)
    return fail(ErrorKind::invalid, "Nothing to change: give steeringMode or followUpMode");
  TRY(change_global_settings(paths, [&](JsonObject& settings) -> Result<> {
    if (steering) {
      settings.erase("queueMode");
      store_mode(settings, "steeringMode", *steering);
    }
    if (follow_up) store_mode(settings, "followUpMode", *follow_up);
    return {};
  }));
  return load_settings(paths).queue_modes;
}

Result<NoticeSwitches> set_notices(const AgentPaths& paths, const Json& request) {
  std::vector<std::pair<std::string_view, bool>> given;
  for (const Field& row : NoticeSwitches::fields)
    if (const Json* value = find_member(request, row.key); value && value->is_bool())
      given.emplace_back(row.key, value->get_bool());
  if (given.empty())
    return fail(ErrorKind::invalid,
                "Nothing to change: give cacheMisses, cacheWarming, compactionCosts or reasoningDrops");
  TRY(change_global_settings(paths, [&](JsonObject& settings) -> Result<> {
    Json& notices = settings.emplace("notices", JsonObject()).first->value();
    if (!notices.is_object()) return fail(ErrorKind::invalid, "settings.json's notices is not an object");
    for (const auto& [key, value] : given) notices.get_object()[key] = value;
    return {};
  }));
  return load_settings(paths).notices;
}

std::string agents_settings_json_path(const AgentPaths& paths) {
  return join_path(paths.agent_dir, "agents/settings.json");
}

AgentsSettings load_agents_settings(const AgentPaths& paths) {
  const JsonObject file = object_or_empty(read_json_object_file(agents_settings_json_path(paths)));
  AgentsSettings settings;
  std::optional<uint64_t> max_concurrent;
  if (const Json* value = file.if_contains("builtInEnabled")) take(*value, settings.built_in_enabled);
  if (const Json* value = file.if_contains("disabledBuiltIns")) take(*value, settings.disabled_built_ins);
  if (const Json* value = file.if_contains("maxConcurrent")) take(*value, max_concurrent);
  if (max_concurrent) settings.max_concurrent = std::clamp<uint64_t>(*max_concurrent, 1, 32);
  return settings;
}

static Result<> change_agents_settings(const AgentPaths& paths, std::string_view key, Json value) {
  const auto changed =
      change_json_file(agents_settings_json_path(paths), [&](JsonObject& settings) -> Result<> {
        settings["version"] = 1;
        settings[key] = std::move(value);
        return {};
      });
  // A damaged file makes no request invalid.
  return changed ? Result<>() : fail("{}", changed.error().message);
}

Result<> set_subagents_enabled(const AgentPaths& paths, bool enabled) {
  return change_agents_settings(paths, "builtInEnabled", enabled);
}

Result<> set_subagent_max_concurrent(const AgentPaths& paths, uint64_t count) {
  if (count < 1 || count > 32)
    return fail(ErrorKind::invalid, "maxConcurrent must be an integer between 1 and 32");
  return change_agents_settings(paths, "maxConcurrent", count);
}

Result<> set_builtin_profile_disabled(const AgentPaths& paths, std::string_view name, bool disabled) {
  const std::string wanted(trim(name));
  if (wanted.empty()) return fail(ErrorKind::invalid, "Sub-agent name is required");
  TRY(change_json_file(agents_settings_json_path(paths), [&](JsonObject& settings) -> Result<> {
    std::vector<std::string> names;
    if (const Json* stored = settings.if_contains("disabledBuiltIns")) take(*stored, names);
    for (std::string& held : names) held = std::string(trim(held));
    std::erase(names, "");
    const auto is_wanted = [&](std::string_view held) { return equals_ignoring_ascii_case(held, wanted); };
    if (std::ranges::any_of(names, is_wanted) == disabled) return {};
    std::erase_if(names, is_wanted);
    if (disabled) names.push_back(wanted);
    settings["version"] = 1;
    settings["disabledBuiltIns"] = JsonArray(names.begin(), names.end());
    return {};
  }));
  return {};
}

}  // namespace corvid
