#include "desktop/settings.h"

#define TOML_HEADER_ONLY 1
// The parser asserts what a file can break, and finds the error just behind.
#define TOML_ASSERT(expression) static_cast<void>(0)
#define TOML_EXCEPTIONS 0
#include <toml++/toml.h>

#include <algorithm>
#include <cstdlib>

#include "base/text.h"
#include "os/file.h"
#include "os/path.h"

namespace corvid::desktop {
namespace {

constexpr size_t largest_file = 1 << 20;

constexpr std::string_view content =
    "# 由 Corvid 桌面壳维护；手工修改端口后需重启应用生效。\n"
    "# 修改 port 会改变 webview 的 origin，主题/侧边栏/登录状态会重置。\n"
    "schema = 2\n"
    "port = {}\n";

}  // namespace

DesktopSettings read_desktop_config(const std::string& data_directory) {
  auto text = read_file(join_path(data_directory, "desktop.toml"), largest_file);
  if (!text || !is_utf8(*text)) return {};
  if (text->starts_with(byte_order_mark)) text->erase(0, byte_order_mark.size());
  // The parser does anything at all with some letters, and none of ours can stand but in comments.
  std::ranges::replace_if(*text, [](char c) { return static_cast<unsigned char>(c) > 0x7F; }, '?');
  const toml::parse_result parsed = toml::parse(*text);
  if (!parsed) return {};
  const auto* port = parsed.table().get_as<int64_t>("port");
  if (!port || **port < 0 || **port > UINT16_MAX) return {};
  return {.port = **port == 0 ? usual_port : static_cast<uint16_t>(**port), .complete = true};
}

Result<> write_desktop_config(const std::string& data_directory, uint16_t port) {
  const std::string path = join_path(data_directory, "desktop.toml");
  const auto written = write_file(path, fmt::format(fmt::runtime(content), port));
  if (!written) return fail("写入 {} 失败：{}", path, written.error().message);
  return {};
}

Result<std::string> data_directory() {
  const char* folder = std::getenv("XDG_DATA_HOME");
  if (folder && folder[0] == '/') return join_path(folder, identifier);
  const auto home = home_dir();
  if (!home) return fail("HOME is not set");
  return join_path(*home, std::string(".local/share/") + identifier);
}

void append_desktop_log(const std::string& data_directory, std::string_view line) {
  (void)append_file(join_path(data_directory, "desktop.log"), std::string(line) + "\n", secret_mode);
}

}  // namespace corvid::desktop
