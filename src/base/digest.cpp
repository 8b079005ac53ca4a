/*
 * Computes raw SHA-256 digests and turns bytes into URL-safe base64.
 */
#include "base/digest.h"

#include <openssl/sha.h>

#include <algorithm>

#include "base/text.h"

namespace corvid {

std::string sha256(std::string_view bytes) {
  std::string digest(SHA256_DIGEST_LENGTH, '\0');
  SHA256(reinterpret_cast<const unsigned char*>(bytes.data()), bytes.size(),
         reinterpret_cast<unsigned char*>(digest.data()));
  return digest;
}

std::string base64_url_encode(std::string_view bytes) {
  std::string text = base64_encode(bytes);
  // For empty input nothing is found, and npos + 1 wraps to 0, which keeps the text empty. The
  // bytes FB FF go from "+/8=" to "-_8".
  text.resize(text.find_last_not_of('=') + 1);
  std::ranges::replace(text, '+', '-');
  std::ranges::replace(text, '/', '_');
  return text;
}

}  // namespace corvid
