// The web console's files, from inside the program or from a folder, served at every path that is
// not the API's.
#pragma once

#include <cstddef>
#include <optional>
#include <string>
#include <string_view>

#include "base/result.h"
#include "http/message.h"

namespace corvid::server {

struct WebAssetSource {
  std::optional<std::string> dir;  // absent: the files inside the program
  size_t file_count = 0;           // when the program started
};

/// Fails when the folder has no index.html.
Result<WebAssetSource> load_web_asset_source(const std::optional<std::string>& ui_dir);

/// "embedded" or "disk".
std::string_view web_asset_source_label(const WebAssetSource& source);

/// The file that the request's path names, else the console's page: its script reads the path.
http::Response serve_web_console(const WebAssetSource& source, const http::Request& request);

}  // namespace corvid::server
