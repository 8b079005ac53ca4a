// With which protocol, and where, a model is really asked.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "ai/model.h"

namespace corvid {

/// Whose own service an address leads to. What that wants or refuses mustn't be asked of gateways and of
/// others that speak the same protocol.
enum class Maker : uint8_t { other, anthropic, google, mistral, openai };
Maker maker_at(std::string_view base_url);

struct Endpoint {
  std::string api;
  std::string base_url;
};
/// For a model that lists name with this protocol and address. Some services offer one of our protocols
/// beside their own; all other models are asked as they are listed.
Endpoint find_endpoint(std::string_view api, std::string_view base_url);

/// The model with its endpoint's protocol and address, and without what the service there refuses.
Model as_asked(Model model);

}  // namespace corvid
