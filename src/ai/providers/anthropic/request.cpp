/*
 * Turns a model, a context and options into the HTTP request for the service. Headers come first,
 * as a request without credentials fails before its body is written. The body is then written in
 * one go from three plans made beforehand: the paired messages, the tools and the room for output.
 * When streaming is disabled, the finished body is parsed again and simplified. Nothing is kept
 * between calls, so a request can be written anew with changed options.
 */
#include "ai/providers/anthropic/request.h"

#include <algorithm>
#include <cstdlib>
#include <ranges>

#include "ai/providers/anthropic/messages.h"
#include "ai/providers/anthropic/tools.h"
#include "ai/providers/endpoint.h"
#include "ai/providers/history.h"
#include "ai/providers/json_writer.h"
#include "ai/providers/output_room.h"
#include "ai/providers/send.h"
#include "ai/providers/thinking.h"
#include "base/text.h"

namespace corvid::anthropic {

using enum Diagnostics::Figure;

namespace {

// Stops at zero where unsigned numbers would wrap around: subtract(1000, 1024) is 0, not a huge
// limit.
uint64_t subtract(uint64_t a, uint64_t b) {
  return a > b ? a - b : 0;
}

// The model's own name for the level wins, but only if it is in the list; another name becomes
// "high". Without a name, levels up to low give "low", medium gives "medium" and those above give
// "high". The views returned point to literals, so they don't depend on the model's lifetime.
std::string_view thinking_effort(const Model& model, ThinkingLevel level) {
  const auto own = model.thinking_level_map.find(level);
  if (own != model.thinking_level_map.end() && own->second) {
    for (const std::string_view known : {"low", "medium", "xhigh", "max"})
      if (*own->second == known) return known;
    return "high";
  }
  return level <= ThinkingLevel::low ? "low" : level == ThinkingLevel::medium ? "medium" : "high";
}

// Whether the model reads results of calls that others have made, or that count as theirs. With a budget for
// thinking the service wants to find thoughts of its own before them.
bool goes_on_from_others(const Model& model, const ProviderContext& context) {
  // Goes backwards and stops at the latest message of the user, so replies from earlier turns
  // don't matter. Failed replies are passed over, as they aren't sent either.
  for (const SharedMessage& message : context.messages | std::views::reverse) {
    if (std::holds_alternative<UserMessage>(*message)) break;
    const auto* reply = std::get_if<AssistantMessage>(&*message);
    if (reply && !reply_failed(*reply) && !is_own_reply(*reply, model)) return true;
  }
  return false;
}

bool thinking_requested(const StreamOptions& options) {
  return requested_level(options) != ThinkingLevel::off;
}

// How much the model may write, and how it thinks. What is null isn't sent.
struct OutputPlan {
  uint64_t max_tokens;
  Json thinking;
  Json output_config;
};

// Settles the limit without thinking first. Each early return below leaves that plan standing, so
// a budget that is given up doesn't raise max_tokens.
OutputPlan plan_output(const Model& model, const ProviderContext& context, const StreamOptions& options) {
  constexpr uint64_t least_answer = 1024;
  constexpr uint64_t least_budget = 1024;  // the service refuses lower ones
  const uint64_t room = fit_output_limit(UINT64_MAX, model, estimate_prompt_tokens(context));
  // Keeps a limit within the room that is left, or half of it after a sign that there is less.
  // With a room of 40000 a limit of 30000 stays, but becomes 20000 under has_less_room. It is at
  // least 1, even when no room is left.
  const auto fit = [&](uint64_t limit) {
    return std::max<uint64_t>(std::min(limit, options.has_less_room ? room / 2 : room), 1);
  };
  OutputPlan plan{.max_tokens = fit(options.max_tokens.value_or(model.max_tokens))};
  // Such models think unless told otherwise.
  const bool adaptive = compat_of<AnthropicMessagesCompat>(model).force_adaptive_thinking.value_or(false);
  // An adaptive model goes on even if no level was given, because silence wouldn't switch its
  // thinking off.
  if (!model.reasoning || (!options.reasoning && !adaptive)) return plan;

  if (!thinking_requested(options)) {
    const auto own = model.thinking_level_map.find(ThinkingLevel::off);
    // An entry for off that is null means that nothing is sent about thinking; a missing entry
    // still leads to "disabled".
    if (own == model.thinking_level_map.end() || own->second) plan.thinking = {{"type", "disabled"}};
  } else if (adaptive) {
    plan.thinking = {{"type", "adaptive"}, {"display", "summarized"}};
    plan.output_config = {{"effort", thinking_effort(model, *options.reasoning)}};
  } else {
    // The service counts thinking as output.
    uint64_t budget = thinking_budget(model, options);
    // A small budget is raised to what the service accepts, but zero stays zero and ends below
    // without thinking.
    if (budget > 0) budget = std::max(budget, least_budget);
    uint64_t limit = model.max_tokens;
    // The budget is added to the answer that was asked for, up to the model's limit. With a model
    // limit of 64000, a budget of 16000 and 8000 asked for, the limit is 24000; with 60000 asked
    // for it stays 64000. The comparison also rules out an overflow of the sum.
    if (options.max_tokens && *options.max_tokens < subtract(limit, budget))
      limit = *options.max_tokens + budget;
    // A budget that would take up the whole limit leaves 1024 tokens for the answer.
    if (limit <= budget) budget = subtract(limit, least_answer);
    const uint64_t shared_limit = fit(limit);
    // The room may have cut the limit, so the budget is cut once more. If 24000 shrinks to 10000,
    // a budget of 16000 becomes 8976; if it shrinks to 1500, only 476 are left and thinking is
    // given up.
    budget = std::min(budget, subtract(shared_limit, least_answer));
    if (budget < least_budget) return plan;  // no room to think
    if (goes_on_from_others(model, context)) return plan;
    plan.max_tokens = shared_limit;
    plan.thinking = {{"type", "enabled"}, {"budget_tokens", budget}, {"display", "summarized"}};
  }
  return plan;
}

// Thinking that is switched off can't carry it.
void leave_out_moved_thoughts(Json& thinking) {
  // A thinking mode with a budget is kept as it is and just gets the new member.
  if (thinking.is_null() || thinking.at("type") == "disabled") thinking = {{"type", "adaptive"}};
  thinking.get_object()["block_binding"] = {{"prefix_mismatch_behavior", "drop_block"}};
}

// What marks the places up to which the service keeps what it has read; null: nowhere.
Json cache_control(const Model& model, const StreamOptions& options) {
  // Null makes the callers write no mark at all: not in messages, nor in the system prompt, nor at
  // the top of the body.
  if (options.cache_retention == CacheRetention::none) return nullptr;
  const bool kept_long =
      compat_of<AnthropicMessagesCompat>(model).supports_long_cache_retention.value_or(true);
  if (options.cache_retention == CacheRetention::long_ && kept_long)
    return {{"type", "ephemeral"}, {"ttl", "1h"}};
  return {{"type", "ephemeral"}};
}

// The timers nest: build_total_ns holds all the others, and preencoded_json_ns holds the times for
// converting messages and tools. Adding the figures up would count time twice.
std::string write_body(const Model& model, const ProviderContext& context, const StreamOptions& options,
                       Diagnostics* diagnostics) {
  const auto timed = [&](Diagnostics::Figure figure, const auto& step) {
    const FigureTimer timer(diagnostics, figure);
    return step();
  };
  const FigureTimer total(diagnostics, build_total_ns);
  const auto& compat = compat_of<AnthropicMessagesCompat>(model);
  // Has to come first: the plan for the tools and the writing of the messages both work on the
  // paired list, not on the one in the context.
  const auto messages = timed(normalize_ns, [&] { return pair_tool_results(context.messages); });
  const auto tools = timed(deferred_tools_ns, [&] { return plan_tools(model, messages, context.tools); });
  auto output = timed(context_tokens_ns, [&] { return plan_output(model, context, options); });
  // Must follow plan_output, whose choice it changes, and precede the writing.
  if (options.leave_out_moved_thoughts) leave_out_moved_thoughts(output.thinking);
  const Json cache_point = cache_control(model, options);

  const FigureTimer writing(diagnostics, preencoded_json_ns);
  JsonWriter json;
  // Measures what it writes. What is left out counts as "null".
  const auto section = [&](Diagnostics::Figure size, bool present, const auto& write) {
    // Taken before the key, so a size includes the key as well as the value.
    const size_t begin = json.text().size();
    if (present) write();
    if (diagnostics) (*diagnostics)[size] = present ? json.text().size() - begin : 4;
  };
  bool ends_with_results = false;
  json.object([&] {
    json.member("model", model.id);
    section(messages_bytes, true, [&] {
      const FigureTimer timer(diagnostics, convert_messages_ns);
      json.key("messages");
      // The same plan gives the deferred names here and the list of tools below, so that both
      // parts of the body agree on which tools are loaded later.
      const auto written = write_messages(json, model, messages, cache_point, tools.deferred_names());
      ends_with_results = written.end_with_results;
      if (diagnostics) (*diagnostics)[message_count] = written.count;
    });
    // The service then marks the last block by itself. Others don't know this.
    if (ends_with_results && !cache_point.is_null() && maker_at(model.base_url) == Maker::anthropic)
      json.member("cache_control", cache_point);
    json.member("max_tokens", output.max_tokens);
    json.member("stream", true);
    // The service refuses blank texts.
    section(system_bytes, context.system_prompt && !is_blank(*context.system_prompt), [&] {
      json.array("system", [&] {
        json.object([&] {
          json.member("type", "text");
          json.member("text", *context.system_prompt);
          if (!cache_point.is_null()) json.member("cache_control", cache_point);
        });
      });
    });
    // Left out when thinking is requested, or when the model is known not to take it.
    if (options.temperature && !thinking_requested(options) && compat.supports_temperature.value_or(true))
      json.member("temperature", *options.temperature);
    section(tools_bytes, !context.tools.empty(), [&] {
      const FigureTimer timer(diagnostics, convert_tools_ns);
      json.key("tools");
      write_tools(json, model, tools, cache_point);
    });
    if (!output.thinking.is_null()) json.member("thinking", output.thinking);
    if (!output.output_config.is_null()) json.member("output_config", output.output_config);
    if (const auto user = options.metadata.find("user_id"); user != options.metadata.end())
      json.object("metadata", [&] { json.member("user_id", user->second); });
  });
  return std::move(json.text());
}

void remove_cache_control(Json& value) {
  if (value.is_array())
    for (Json& item : value.get_array()) remove_cache_control(item);
  if (!value.is_object()) return;
  // Erased before the walk through the members, as erasing during it would disturb the iteration.
  value.get_object().erase("cache_control");
  for (auto& member : value.get_object()) remove_cache_control(member.value());
}

void join_texts(JsonObject& parent, std::string_view key) {
  Json* content = parent.if_contains(key);
  // A content that is already a string stays as it is, and a body without a system prompt has
  // nothing to join.
  if (!content || !content->is_array()) return;
  std::string joined;
  for (const Json& part : content->get_array()) joined += string_member(part, "text").value_or("");
  *content = joined;
}

// Works on the finished text from write_body, and counts on its shape: an object whose "messages"
// is a list of objects. Text that can't be parsed ends as an error instead of being sent.
Result<std::string> make_plain(std::string_view body) {
  auto parsed = parse_json(body);
  if (!parsed) return fail("failed to serialize request body: {}", parsed.error().message);
  Json& json = *parsed;
  json.get_object()["stream"] = false;
  remove_cache_control(json);
  for (Json& message : json.get_object()["messages"].get_array()) join_texts(message.get_object(), "content");
  join_texts(json.get_object(), "system");
  return write_json(json);
}

// Both flags follow the options and what is known of the model, not the plan that plan_output
// makes. Several are joined by commas into one header.
std::string beta_flags(const Model& model, const ProviderContext& context, const StreamOptions& options) {
  const auto& compat = compat_of<AnthropicMessagesCompat>(model);
  std::vector<std::string> flags;
  if (!context.tools.empty() && !compat.supports_eager_tool_input_streaming.value_or(true))
    flags.push_back("fine-grained-tool-streaming-2025-05-14");
  if (thinking_requested(options) && !compat.force_adaptive_thinking.value_or(false))
    flags.push_back("interleaved-thinking-2025-05-14");
  return join(flags, ",");
}

// One of the three is enough, so a configured header can take the place of a key.
bool has_credentials(const http::Headers& headers) {
  return headers.has("x-api-key") || headers.has("authorization") || headers.has("cf-aig-authorization");
}

// Beside those that a person has configured.
void add_beta_flag(http::Headers& headers, std::string_view flag) {
  // Copied into a string because set changes the header that the view would point to. A flag
  // already there isn't repeated; otherwise "a" and "b" become "a,b".
  if (const std::string flags(headers.get("anthropic-beta")); !flags.contains(flag))
    headers.set("anthropic-beta", fmt::format("{}{}{}", flags, flags.empty() ? "" : ",", flag));
}

http::Headers make_headers(const Model& model, const ProviderContext& context, const StreamOptions& options) {
  http::Headers headers{{"accept", "application/json"}, {"user-agent", "curl/8.0"}};
  if (!streaming_disabled()) headers.add("anthropic-dangerous-direct-browser-access", "true");
  headers.add("anthropic-version", "2023-06-01");
  if (std::string flags = beta_flags(model, context, options); !flags.empty())
    headers.add("anthropic-beta", std::move(flags));
  // Needs a key, a wish to cache and a model that is marked for it; by default the header isn't
  // sent.
  if (options.cache_key && options.cache_retention != CacheRetention::none &&
      compat_of<AnthropicMessagesCompat>(model).send_session_affinity_headers.value_or(false))
    headers.add("x-session-affinity", *options.cache_key);
  add_configured_headers(headers, model, options);
  // These two come after the configured headers, so that add_beta_flag finds a configured list and
  // extends it.
  if (options.api_key_is_token) add_beta_flag(headers, token_flag(model.base_url));
  if (options.leave_out_moved_thoughts) add_beta_flag(headers, "thinking-binding-controls-2026-08-01");
  return headers;
}

}  // namespace

std::string_view token_flag(std::string_view base_url) {
  return maker_at(base_url) == Maker::anthropic ? "oauth-2025-04-20" : "";
}

// Only "1" counts. The variable is read at each call, and the headers, the body and the reading of
// the reply each ask anew, so it shouldn't change while a request is under way.
bool streaming_disabled() {
  const char* value = std::getenv("RNIMBO_ANTHROPIC_NON_STREAM");
  return value && std::string_view(value) == "1";
}

Result<http::ClientRequest> make_request(const Model& model, const ProviderContext& context,
                                         const StreamOptions& options,
                                         const std::optional<std::string>& api_key,
                                         Diagnostics* diagnostics) {
  http::Headers headers = make_headers(model, context, options);
  // Set after the configured headers have been added. Which header carries the key depends on its
  // kind: a token goes as a bearer, another key as x-api-key.
  if (api_key && options.api_key_is_token)
    headers.set("authorization", "Bearer " + *api_key);
  else if (api_key)
    headers.set("x-api-key", *api_key);
  if (!has_credentials(headers)) return fail("No API key for provider: {}", model.provider);

  std::string body = write_body(model, context, options, diagnostics);
  if (streaming_disabled()) body = TRY(make_plain(body));
  // Measured after make_plain, so this is the size that goes out, while the sizes of the sections
  // are from before it.
  if (diagnostics) (*diagnostics)[request_body_bytes] = body.size();
  const std::string_view base = model.base_url;
  // Cuts slashes off the end, so that "base//" gives "base/v1/messages". If nothing but slashes is
  // there, npos + 1 is 0 and the base becomes empty.
  const std::string url = std::string(base.substr(0, base.find_last_not_of('/') + 1)) + "/v1/messages";
  return json_request(url, std::move(headers), std::move(body), options);
}

}  // namespace corvid::anthropic
