/*
 * Sends a model whose listed protocol is its service's own to the chat completions address on the
 * same host. `as_asked` first swaps protocol and address through `find_endpoint`, then looks up
 * the maker of the resulting address and fills in the switches that Google or Mistral need. Both
 * lookups read one constant table, and a model on a host outside it passes unchanged.
 */
#include "ai/providers/endpoint.h"

#include <algorithm>

#include "http/url.h"

namespace corvid {
namespace {

struct Row {
  Maker maker;
  std::string_view host;
  std::string_view own_api;  // what lists name, where we don't speak it
  std::string_view path;     // below which the service speaks chat completions
};
constexpr Row rows[] = {
    {Maker::anthropic, "api.anthropic.com", "", ""},
    {Maker::google, "generativelanguage.googleapis.com", "google-generative-ai", "/v1beta/openai"},
    {Maker::mistral, "api.mistral.ai", "mistral-conversations", "/v1"},
    {Maker::openai, "api.openai.com", "", ""},
};

// What a person has set stays.
void set_missing(auto& option, auto value) {
  if (!option) option = value;
}

// Google gets only the name of the token limit field, Mistral the rest as well. Reasoning effort
// is on only for a model that maps thinking levels.
OpenaiCompletionsCompat own_switches(Maker maker, const Model& model) {
  OpenaiCompletionsCompat switches = compat_of<OpenaiCompletionsCompat>(model);
  set_missing(switches.max_tokens_field, MaxTokensField::max_tokens);
  if (maker == Maker::google) return switches;
  set_missing(switches.supports_usage_in_streaming, false);  // it tells the usage unasked
  set_missing(switches.requires_assistant_after_tool_result, true);
  set_missing(switches.supports_reasoning_effort, !model.thinking_level_map.empty());
  return switches;
}

}  // namespace

Maker maker_at(std::string_view base_url) {
  const auto url = http::parse_url(base_url);
  const auto row = url ? std::ranges::find(rows, std::string_view(url->host), &Row::host) : std::end(rows);
  return row == std::end(rows) ? Maker::other : row->maker;
}

Endpoint find_endpoint(std::string_view api, std::string_view base_url) {
  const auto row = std::ranges::find(rows, api, &Row::own_api);
  const auto url = row == std::end(rows) ? std::nullopt : http::parse_url(base_url);
  // Protocol and host must both match, so a gateway keeps its address. The listed path is dropped:
  // for Google, `/v1beta/openai` replaces `/v1beta` and isn't appended to it.
  if (url && url->host == row->host)
    return {std::string(model_api::openai_completions), url->origin().append(row->path)};
  return {std::string(api), std::string(base_url)};
}

Model as_asked(Model model) {
  Endpoint endpoint = find_endpoint(model.api, model.base_url);
  model.api = std::move(endpoint.api);
  model.base_url = std::move(endpoint.base_url);
  // A model listed with chat completions from the start gets the switches too.
  const Maker maker = maker_at(model.base_url);
  if (model.api == model_api::openai_completions && (maker == Maker::google || maker == Maker::mistral))
    model.compat = own_switches(maker, model);
  return model;
}

}  // namespace corvid
