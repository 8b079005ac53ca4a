#include "server/web_assets.h"

#include "base/text.h"
#include "os/file.h"
#include "os/path.h"
#include "server/embedded_files.h"

namespace corvid::server {
namespace {

constexpr std::string_view page = "index.html";

struct MediaType {
  std::string_view extension, type;
};
constexpr MediaType media_types[] = {
    {"html", "text/html"},
    {"js", "text/javascript"},
    {"mjs", "application/javascript"},
    {"css", "text/css"},
    {"svg", "image/svg+xml"},
    {"png", "image/png"},
    {"woff2", "font/woff2"},
    {"woff", "application/font-woff"},
    {"ttf", "font/ttf"},
    {"txt", "text/plain"},
    {"md", "text/markdown"},
    {"json", "application/json"},
    {"map", "application/json"},
    {"ico", "image/x-icon"},
    {"webmanifest", "application/manifest+json"},
    {"wasm", "application/wasm"},
};

std::string media_type(std::string_view path) {
  const std::string name = file_name(path);
  const size_t dot = name.rfind('.');
  if (dot != std::string::npos && dot > 0)
    for (const MediaType& row : media_types)
      if (equals_ignoring_ascii_case(std::string_view(name).substr(dot + 1), row.extension))
        return std::string(row.type);
  return "application/octet-stream";
}

/// Everything below a folder that isn't a folder itself.
size_t count_files(const std::string& folder) {
  size_t count = 0;
  std::vector<std::string> folders{folder};
  while (!folders.empty()) {
    const std::string current = std::move(folders.back());
    folders.pop_back();
    const auto entries = list_folder(current);
    if (!entries) continue;
    for (const FolderEntry& entry : *entries) {
      if (entry.kind == FileKind::folder)
        folders.push_back(join_path(current, entry.name));
      else
        ++count;
    }
  }
  return count;
}

/// The file that a request's path names; nothing when no file can have such a name.
std::optional<std::string_view> wanted_file(std::string_view path) {
  path.remove_prefix(std::min(path.find_first_not_of('/'), path.size()));
  if (path.empty()) return page;
  if (path.find('\\') != std::string_view::npos) return std::nullopt;
  for (const std::string_view segment : split(path, '/'))
    if (segment.empty() || segment == "." || segment == "..") return std::nullopt;
  return path;
}

/// Nothing when the source has no such file.
std::optional<http::Response> read_web_asset(const WebAssetSource& source, std::string_view path) {
  if (source.dir) {
    auto content = read_file(join_path(*source.dir, path));
    if (!content) return std::nullopt;
    return http::Response{.body = *std::move(content)};
  }
  const auto file = find_embedded_file(path);
  if (!file) return std::nullopt;
  return http::Response{.body = http::StaticBody{file->content, file->gzipped}};
}

}  // namespace

Result<WebAssetSource> load_web_asset_source(const std::optional<std::string>& ui_dir) {
  if (!ui_dir) return WebAssetSource{.file_count = embedded_file_count()};
  const std::string dir = absolute_normalized_path(*ui_dir);
  if (!is_file(join_path(dir, page))) return fail("--ui-dir 指定的目录缺少 index.html：{}", to_utf8(dir));
  return WebAssetSource{.dir = dir, .file_count = count_files(dir)};
}

std::string_view web_asset_source_label(const WebAssetSource& source) {
  return source.dir ? "disk" : "embedded";
}

http::Response serve_web_console(const WebAssetSource& source, const http::Request& request) {
  if (const auto wanted = wanted_file(request.path)) {
    for (const std::string_view path : {*wanted, page}) {
      auto response = read_web_asset(source, path);
      if (!response) continue;
      response->headers.set("Content-Type", media_type(path));
      if (path.ends_with(".html")) {
        response->headers.set("Content-Security-Policy", "frame-ancestors 'self'");
        response->headers.set("X-Frame-Options", "SAMEORIGIN");
      }
      return *std::move(response);
    }
  }
  return http::text_response(404, "not found");
}

}  // namespace corvid::server
