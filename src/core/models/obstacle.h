// Which models our own agent can't ask, though the external engine may.
#pragma once

#include "core/models/definition.h"

namespace corvid {

enum class Obstacle : uint8_t {
  protocol,  // one that we don't speak
  login,     // there is no key, and its service doesn't take the token of the account that is signed in
  key,       // the variable that should hold the key is empty
};
template <>
inline constexpr std::array EnumNames<Obstacle>{
    EnumName{Obstacle::protocol, "protocol"},
    EnumName{Obstacle::login, "login"},
    EnumName{Obstacle::key, "key"},
};

/// As far as the files and the environment tell: no key command runs for this, and nobody is asked.
/// `credentials` are those of auth.json.
std::optional<Obstacle> find_obstacle(const ModelDef& model, const JsonObject& credentials);

}  // namespace corvid
