#include "server/routes/text.h"

#include <charconv>
#include <filesystem>

#include "base/text.h"
#include "os/path.h"

namespace corvid::server {

std::string sanitize_worktree_name(std::string_view branch) {
  std::string name;
  for (const char c : branch) {
    const auto byte = static_cast<unsigned char>(c);
    if ((byte & 0xc0) == 0x80) continue;  // the rest of a character that has its "-" already
    name += std::isalnum(byte) || c == '_' || c == '-' || c == '.' ? c : '-';
  }
  return name;
}

std::optional<std::string> non_blank_text(std::optional<std::string> text) {
  if (text && trim(*text).empty()) return std::nullopt;
  return text;
}

std::vector<std::string> model_refs_of_provider(const std::vector<std::string>& references,
                                                std::string_view provider) {
  const std::string prefix = std::string(provider) + '/';
  std::vector<std::string> matching;
  std::ranges::copy_if(references, std::back_inserter(matching),
                       [&](const std::string& reference) { return reference.starts_with(prefix); });
  return matching;
}

std::string normalize_request_path(const std::string& path) {
  std::error_code error;
  const std::string current = std::filesystem::current_path(error);
  return join_path(current, expand_tilde(path));
}

std::optional<std::vector<uint64_t>> parse_version_numbers(std::string_view version) {
  version = trim(version);
  version.remove_prefix(std::min(version.find_first_not_of('v'), version.size()));
  std::vector<uint64_t> numbers;
  for (const std::string_view piece : split(version.substr(0, version.find_first_of("-+")), '.')) {
    const auto [end, error] =
        std::from_chars(piece.data(), piece.data() + piece.size(), numbers.emplace_back());
    if (piece.empty() || error != std::errc() || end != piece.data() + piece.size()) return std::nullopt;
  }
  return numbers;
}

}  // namespace corvid::server
