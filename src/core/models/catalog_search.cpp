#include "core/models/catalog_search.h"

#include <algorithm>
#include <functional>

#include "base/text.h"

namespace corvid {
namespace {

using Matches = std::vector<const CatalogModel*>;

constexpr double no_match = 20;

// Lower is better.
double match_score(const CatalogModel& model, std::string_view text, std::string_view wanted_provider) {
  const std::string id = to_lower_ascii(model.id), name = to_lower_ascii(model.name),
                    provider = to_lower_ascii(model.provider),
                    provider_name = to_lower_ascii(model.provider_name), key = provider + "/" + id;
  const auto score = [&]() -> double {
    if (text.empty()) return 10;
    if (text == id || text == key) return 0;
    if (text == name) return 1;
    if (id.starts_with(text) || name.starts_with(text)) return 2;
    if (key.starts_with(text) || text == provider || text == provider_name) return 3;
    if (id.contains(text) || name.contains(text)) return 4;
    return key.contains(text) || provider_name.contains(text) ? 5 : no_match;
  }();
  const bool preferred =
      !wanted_provider.empty() && (wanted_provider == provider || wanted_provider == provider_name);
  return score < no_match && preferred ? score - 0.5 : score;
}

std::string normalize_model_id(std::string_view id) {
  std::string normal = to_lower_ascii(trim(id));
  return normal.starts_with("models/") ? normal.substr(7) : normal;
}

Matches exact_matches(const CatalogModels& models, std::string_view id) {
  const std::string wanted = normalize_model_id(id);
  Matches matches;
  if (wanted.empty()) return matches;
  for (const CatalogModel& model : models) {
    const std::string own = normalize_model_id(model.id);
    if (wanted == own || wanted == to_lower_ascii(model.provider) + "/" + own) matches.push_back(&model);
  }
  return matches;
}

// "Open-AI " and "openai" are the same.
std::string provider_key(std::string_view provider) {
  std::string key = to_lower_ascii(provider);
  std::erase_if(key, [](char c) { return !(c >= 'a' && c <= 'z') && !(c >= '0' && c <= '9'); });
  return key;
}

bool is_provider(const CatalogModel& model, std::string_view wanted) {
  const std::string key = provider_key(wanted);
  return !key.empty() && (key == provider_key(model.provider) || key == provider_key(model.provider_name));
}

// Leniently, since people are still typing it.
std::string host_of(std::string_view url) {
  if (const size_t scheme = url.find("://"); scheme != std::string_view::npos) url.remove_prefix(scheme + 3);
  url = url.substr(0, url.find('/'));
  url = url.substr(0, url.find(':'));
  return to_lower_ascii(url.substr(0, url.find_last_not_of('.') + 1));
}

bool is_reached_at(const CatalogModel& model, std::string_view base_url) {
  constexpr std::pair<std::string_view, std::string_view> known_hosts[] = {
      {"anthropic", "api.anthropic.com"},
      {"google", "generativelanguage.googleapis.com"},
      {"openai", "api.openai.com"},
      {"openrouter", "openrouter.ai"},
  };
  const std::string host = host_of(base_url);
  const auto lies_in = [&](std::string_view domain) {
    return !domain.empty() && (host == domain || host.ends_with(fmt::format(".{}", domain)));
  };
  const std::string key = provider_key(model.provider);
  const auto known =
      std::ranges::find(known_hosts, std::string_view(key), [](auto& row) { return row.first; });
  return !host.empty() && ((known != std::end(known_hosts) && lies_in(known->second)) ||
                           lies_in(host_of(model.provider_base_url.value_or(""))));
}

Matches filter(const Matches& models, const std::function<bool(const CatalogModel&)>& keep) {
  Matches kept;
  std::ranges::copy_if(models, std::back_inserter(kept), [&](const auto* model) { return keep(*model); });
  return kept;
}

/// The first model that says what at least 60 % of all say, and more than say anything else.
const CatalogModel* find_consensus(const Matches& models,
                                   const std::function<std::string(const CatalogModel&)>& says) {
  std::map<std::string, Matches> votes;
  for (const CatalogModel* model : models)
    if (std::string text = says(*model); !text.empty()) votes[std::move(text)].push_back(model);
  for (const auto& [text, voters] : votes)
    if (voters.size() * 10 >= models.size() * 6) return voters.front();
  return nullptr;
}

void copy_member(JsonObject& preset, const Json& model, std::string_view key) {
  if (const Json* value = find_member(model, key)) preset[key] = *value;
}

constexpr std::array preset_keys{"name", "reasoning", "input", "contextWindow", "maxTokens"};

std::vector<std::string> sorted(std::vector<std::string> texts) {
  std::ranges::sort(texts);
  return texts;
}

JsonObject agreed_preset(const Matches& models) {
  JsonObject preset;
  for (const char* key : preset_keys) {
    const CatalogModel* agreed = find_consensus(models, [&](const CatalogModel& model) -> std::string {
      if (key == std::string_view("name")) return to_lower_ascii(model.name);
      if (key == std::string_view("input")) return join(sorted(model.input), ",");
      const Json json = to_json(model);
      const Json* value = find_member(json, key);
      return value ? write_json(*value) : "";
    });
    if (agreed) copy_member(preset, to_json(*agreed), key);
    if (agreed && key == std::string_view("input")) preset[key] = to_json(sorted(agreed->input));
  }
  return preset;
}

bool has_price(const CatalogModel& model) {
  return model.cost.input && model.cost.output;
}

JsonObject reliable_price(const CatalogModel& model, std::string_view method) {
  return {{"status", "reliable"},
          {"method", method},
          {"cost",
           {{"input", *model.cost.input},
            {"output", *model.cost.output},
            {"cacheRead", model.cost.cache_read.value_or(0)},
            {"cacheWrite", model.cost.cache_write.value_or(0)}}},
          {"providerId", model.provider},
          {"providerName", model.provider_name},
          {"support", 1},
          {"total", 1}};
}

JsonObject unreliable_price(std::string_view reason, size_t support) {
  return {{"status", "unreliable"}, {"reason", reason}, {"support", support}, {"total", support}};
}

JsonObject recommend_price(const Matches& models, const Matches& of_provider, const Matches& at_address) {
  if (const Matches priced = filter(of_provider, has_price); !priced.empty())
    return reliable_price(*priced.front(), "provider");
  if (const Matches priced = filter(at_address, has_price); !priced.empty())
    return reliable_price(*priced.front(), "base-url");
  const Matches priced = filter(models, has_price);
  if (priced.size() >= 2) return reliable_price(*priced.front(), "consensus");
  return unreliable_price(priced.empty() ? "no-valid-price" : "insufficient-support", priced.size());
}

}  // namespace

std::vector<CatalogModel> search_catalog_models(const CatalogModels& models, std::string_view text,
                                                std::string_view provider, uint64_t limit) {
  const std::string wanted = to_lower_ascii(trim(text)), wanted_provider = to_lower_ascii(trim(provider));
  using Hit = std::tuple<double, std::string, std::string, std::string, size_t>;
  std::vector<Hit> hits;
  for (size_t i = 0; i < models.size(); ++i)
    if (const double score = match_score(models[i], wanted, wanted_provider); score < no_match)
      hits.emplace_back(score, to_lower_ascii(models[i].provider), to_lower_ascii(models[i].name),
                        to_lower_ascii(models[i].id), i);
  std::ranges::sort(hits);
  hits.resize(std::min<size_t>(hits.size(), std::clamp<uint64_t>(limit, 1, 100)));
  std::vector<CatalogModel> found;
  for (const Hit& hit : hits) found.push_back(models[std::get<size_t>(hit)]);
  return found;
}

Json recommend_catalog_preset(const CatalogModels& models, std::string_view id, std::string_view provider,
                              std::string_view base_url) {
  const Matches matches = exact_matches(models, id);
  if (matches.empty())
    return {{"exactMatches", 0},
            {"metadataMethod", "none"},
            {"preset", JsonObject()},
            {"price", unreliable_price("no-exact-match", 0)}};

  const Matches of_provider =
      filter(matches, [&](const auto& model) { return is_provider(model, provider); });
  const Matches at_address =
      filter(matches, [&](const auto& model) { return is_reached_at(model, base_url); });
  const CatalogModel* source = !of_provider.empty()  ? of_provider.front()
                               : !at_address.empty() ? at_address.front()
                                                     : nullptr;
  JsonObject preset;
  if (source)
    for (const char* key : preset_keys) copy_member(preset, to_json(*source), key);
  else
    preset = agreed_preset(matches);
  JsonObject price = recommend_price(matches, of_provider, at_address);
  if (const Json* cost = price.if_contains("cost")) preset["cost"] = *cost;
  return {{"exactMatches", matches.size()},
          {"metadataMethod", !of_provider.empty() ? "provider"
                             : source             ? "base-url"
                                                  : "consensus"},
          {"matchedProviderId", source ? Json(source->provider) : Json()},
          {"matchedProviderName", source ? Json(source->provider_name) : Json()},
          {"preset", std::move(preset)},
          {"price", std::move(price)}};
}

}  // namespace corvid
