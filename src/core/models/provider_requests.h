// Asks a provider which models it has, and whether one of them answers.
//
// No redirect is followed, since it could carry the key to another host, and no answer repeats the key.
#pragma once

#include "base/cancel.h"
#include "core/models/stored_lists.h"

namespace corvid {

struct ModelListing {
  Json answer;  // as it came
  std::string endpoint;
};
/// Fails in a sentence when there is no list of models at the address. Takes a minute at most.
Result<ModelListing> fetch_model_listing(const ProviderConnection& connection, const CancelToken& cancel);
/// All models that a provider lists, on however many pages.
Result<std::vector<DiscoveredModel>> fetch_provider_models(const ProviderConnection& connection,
                                                           const CancelToken& cancel);

struct ConnectionTest {
  bool ok = false;
  int64_t latency_ms = 0;
  int64_t status = 0;
  std::string response_text;  // its beginning
  bool refuses_tools = false;
  static const FieldList fields;
};
struct ModelTrial {
  std::string_view model;
  bool with_tool = false;  // asks once more, and offers a tool
};
/// Has the model answer a short question. Takes 20 seconds at most for each.
Result<ConnectionTest> test_model(const ProviderConnection& connection, const ModelTrial& trial,
                                  const CancelToken& cancel);

}  // namespace corvid
