#include "ai/providers/openai/responses_request.h"

#include <algorithm>

#include "ai/providers/endpoint.h"
#include "ai/providers/history.h"
#include "ai/providers/openai/call.h"
#include "ai/providers/output_room.h"
#include "ai/providers/send.h"
#include "ai/providers/thinking.h"
#include "ai/strict_schema.h"

namespace corvid::openai {
namespace {

// The grammar that a tool's text must follow.
Json grammar_format(const GrammarSampling& sampling) {
  for (const auto& [variant, syntax] :
       {std::pair{GrammarSyntax::openai_lark, "lark"}, std::pair{GrammarSyntax::openai_regex, "regex"}})
    if (const auto definition = sampling.variants.find(variant);
        definition != sampling.variants.end() && !is_blank(definition->second))
      return {{"type", "grammar"}, {"syntax", syntax}, {"definition", definition->second}};
  return nullptr;
}

void write_tool(JsonWriter& json, const Model& model, const Tool& tool, bool takes_text) {
  const bool strict = compat_of<OpenaiResponsesCompat>(model).supports_strict_mode.value_or(false);
  const auto strict_schema = strict ? strict_parameters(tool) : std::nullopt;
  json.object([&] {
    json.member("type", takes_text ? "custom" : "function");
    json.member("name", tool.name);
    json.member("description", tool.description);
    if (takes_text)
      json.member("format", grammar_format(std::get<GrammarSampling>(*tool.constrained_sampling)));
    else
      write_parameters(json, strict_schema ? *strict_schema : *tool.parameters);
    if (strict_schema)
      json.member("strict", true);
    else if (!takes_text && maker_at(model.base_url) == Maker::openai)
      json.member("strict", false);  // OpenAI's own service takes silence for a yes
  });
}

std::string write_body(const Model& model, const ProviderContext& context, const StreamOptions& options) {
  const TextTools text_tools = find_text_tools(model, context.tools);
  JsonWriter json;
  BodyWriter body(json, model.sampling_params);
  json.object([&] {
    body.add("model", model.id);
    if (body.begin("input")) write_responses_input(json, model, context.messages, text_tools);
    body.add("stream", true);
    body.add("store", false);
    // What isn't stored can go on only if we bring its reasoning again.
    if (model.reasoning) body.add("include", JsonArray{"reasoning.encrypted_content"});
    if (context.system_prompt) body.add("instructions", *context.system_prompt);
    if (options.cache_key && options.cache_retention != CacheRetention::none)
      body.add("prompt_cache_key", *options.cache_key);
    constexpr uint64_t least_limit = 16;  // the service refuses lower ones
    if (const uint64_t limit = options.max_tokens.value_or(model.max_tokens); limit > 0)
      body.add("max_output_tokens",
               std::max(fit_output_limit(limit, model, estimate_prompt_tokens(context)), least_limit));
    if (const auto effort = reasoning_effort(model, requested_level(options)); effort && model.reasoning)
      body.add("reasoning", Json{{"effort", *effort}});
    if (!context.tools.empty() && body.begin("tools"))
      json.array([&] {
        for (const Tool& tool : context.tools) write_tool(json, model, tool, text_tools.contains(tool.name));
      });
    body.finish();
  });
  return std::move(json.text());
}

}  // namespace

std::string responses_url(std::string_view base) {
  base = base.substr(0, base.find_last_not_of('/') + 1);
  return fmt::format("{}{}/responses", base, base.ends_with("/v1") ? "" : "/v1");
}

TextTools find_text_tools(const Model& model, const std::vector<Tool>& tools) {
  const bool supported =
      compat_of<OpenaiResponsesCompat>(model).supports_openai_grammar_tools.value_or(false);
  return supported ? map_grammar_tool_inputs(tools) : TextTools();
}

Result<http::ClientRequest> make_responses_request(const HttpProviderSettings& settings, const Model& model,
                                                   const ProviderContext& context,
                                                   const StreamOptions& options) {
  auto headers = make_headers(settings, model, options);
  if (!headers) return fail("No API key");
  auto request = json_request(responses_url(model.base_url), *std::move(headers),
                              write_body(model, context, options), options);
  add_copilot_headers(request, model, context, options);
  return request;
}

}  // namespace corvid::openai
