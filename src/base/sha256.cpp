/*
 * Hashes bytes with OpenSSL's digest interface as they arrive: the constructor begins the digest,
 * add feeds it piece by piece, and finish_hex closes it and gives 64 lowercase hex digits.
 */
#include "base/sha256.h"

#include <openssl/evp.h>

#include "base/text.h"

namespace corvid {

struct Sha256::State {
  EVP_MD_CTX* context = EVP_MD_CTX_new();
  ~State() { EVP_MD_CTX_free(context); }
};

Sha256::Sha256() : state_(std::make_unique<State>()) {
  EVP_DigestInit_ex(state_->context, EVP_sha256(), nullptr);
}
Sha256::~Sha256() = default;

void Sha256::add(std::string_view bytes) {
  EVP_DigestUpdate(state_->context, bytes.data(), bytes.size());
}

std::string Sha256::finish_hex() {
  std::string digest(32, '\0');
  EVP_DigestFinal_ex(state_->context, reinterpret_cast<unsigned char*>(digest.data()), nullptr);
  return hex_encode_lower(digest);
}

}  // namespace corvid
