// Asks a provider which models it has, and whether one of them answers.
//
// No redirect is followed, since it could carry the key to another host, and no answer repeats the key.
#pragma once

#include "base/cancel.h"
#include "core/models/registry.h"

namespace corvid {

struct ModelListing {
  Json answer;  // as it came
  std::string endpoint;
};
/// Where a provider's list is looked for first: where the usual protocol has it, or right below the
/// address. When nothing is there, the other place follows.
enum class ListingPlace { below_v1, below_address };
/// Takes a minute at most. Fails in a sentence when there is no list of models.
Result<ModelListing> fetch_model_listing(const ProviderConnection& connection, ListingPlace place,
                                         const CancelToken& cancel);

struct ConnectionTest {
  bool ok = false;
  int64_t latency_ms = 0;
  int64_t status = 0;
  std::string response_text;  // its beginning
  static const std::array<Field, 4> fields;
};
/// Has the model answer a short question. Takes 20 seconds at most.
Result<ConnectionTest> test_model(const ProviderConnection& connection, std::string_view model,
                                  const CancelToken& cancel);

}  // namespace corvid
