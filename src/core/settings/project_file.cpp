#include "core/settings/project_file.h"

#include <set>

#include "base/guarded.h"
#include "base/log.h"
#include "base/text.h"
#include "core/settings/json_file.h"
#include "os/file.h"

namespace corvid {
namespace {

constexpr size_t longest_file = 1 << 20;
constexpr size_t most_told = 1000;

}  // namespace

Result<std::string> read_project_file(const std::string& path) {
  static Guarded<std::set<std::string>> told;
  auto text = read_file(path, longest_file);
  if (text || text.error().kind != ErrorKind::too_large) return text;
  const bool is_new = told.with(
      [&](std::set<std::string>& paths) { return paths.size() < most_told && paths.insert(path).second; });
  if (is_new)
    log_warn("corvid_core::files", "a file is passed over, as it is larger than 1 MB",
             {{"path", to_utf8(path)}});
  return text;
}

std::optional<Json> read_project_json_file(const std::string& path) {
  const auto text = read_project_file(path);
  auto value = text ? parse_json_object_text(*text) : fail("{}", text.error().message);
  return value ? std::optional(*std::move(value)) : std::nullopt;
}

}  // namespace corvid
