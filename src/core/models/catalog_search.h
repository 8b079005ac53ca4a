// Finds models in the external catalogue, and what it knows of one that a person is describing.
#pragma once

#include "core/models/external_catalog.h"

namespace corvid {

/// The best matches first. `provider` is preferred, not required. From 1 to 100 models.
std::vector<CatalogModel> search_catalog_models(const CatalogModels& models, std::string_view text,
                                                std::string_view provider, uint64_t limit);

/// Name, abilities, limits and price of the models with exactly this id, as far as the provider's own
/// entry says or most entries agree.
Json recommend_catalog_preset(const CatalogModels& models, std::string_view id, std::string_view provider,
                              std::string_view base_url);

}  // namespace corvid
