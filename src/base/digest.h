// Digests as protocols exchange them.
#pragma once

#include <string>
#include <string_view>

namespace corvid {

/// The 32 bytes themselves; see sha256_hex for people.
std::string sha256(std::string_view bytes);
/// With "-" and "_", and without padding: fit for URLs.
std::string base64_url_encode(std::string_view bytes);

}  // namespace corvid
