#include "core/settings/project_file.h"

#include "base/log.h"
#include "base/text.h"
#include "core/settings/json_file.h"
#include "os/file.h"

namespace corvid {
namespace {

constexpr size_t longest_file = 1 << 20;

}  // namespace

Result<std::string> read_project_file(const std::string& path) {
  auto text = read_file(path, longest_file);
  if (!text && text.error().kind == ErrorKind::too_large)
    log_warn_once("corvid_core::files", "a file is passed over, as it is larger than 1 MB",
                  {{"path", to_utf8(path)}});
  return text;
}

std::optional<Json> read_project_json_file(const std::string& path) {
  const auto text = read_project_file(path);
  auto value = text ? parse_json_object_text(*text) : fail("{}", text.error().message);
  return value ? std::optional(*std::move(value)) : std::nullopt;
}

}  // namespace corvid
