// The public catalogue of models that others keep: to refresh our lists from, and to look things up in
// while a person describes a model of their own.
#pragma once

#include <chrono>
#include <memory>

#include "base/cancel.h"
#include "base/guarded.h"
#include "core/models/model_map.h"

namespace corvid {

/// Of a million tokens; absent where the catalogue has no sound price.
struct CatalogPrices {
  std::optional<double> input, output, cache_read, cache_write;
  static const FieldList fields;
};

struct CatalogModel {
  std::string key;  // "provider/id"
  std::string provider;
  std::string provider_name;
  std::string id;
  std::string name;
  CatalogPrices cost;
  std::optional<std::string> provider_base_url;
  std::optional<bool> reasoning;
  std::vector<std::string> input;  // empty when unknown
  std::optional<uint64_t> context_window;
  std::optional<uint64_t> max_tokens;
  static const FieldList fields;
};
using CatalogModels = std::vector<CatalogModel>;

/// What can be understood of the catalogue's document, in its order.
CatalogModels import_catalog_models(const Json& document);

/// Where the catalogue is: NIMBO_MODELS_DEV_URL, else NIMBO_TALLOW_URL, else its public address.
std::string external_catalog_url();

/// Keeps the catalogue for an hour. A failed download leaves what is there.
class ExternalCatalog {
 public:
  Result<std::shared_ptr<const CatalogModels>> fetch(const CancelToken& cancel);

 private:
  struct State {
    std::shared_ptr<const CatalogModels> models;
    std::chrono::steady_clock::time_point fetched_at;
  };
  Guarded<State> state_;
};

}  // namespace corvid
