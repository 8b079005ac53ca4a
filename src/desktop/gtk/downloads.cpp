#include "desktop/gtk/downloads.h"

#include <fmt/format.h>

#include <optional>

#include "base/json.h"
#include "os/file.h"
#include "os/path.h"

namespace corvid::desktop {
namespace {

/// Makes an empty file under the name, or else under one such as "notes (2).txt".
Result<std::string> reserve_name(const std::string& folder, const std::string& name) {
  const size_t dot = name.rfind('.');
  const size_t end = dot == 0 || dot == std::string::npos ? name.size() : dot;
  std::string path = join_path(folder, name);
  for (int number = 2;; ++number) {
    const auto made = write_new_file_synced(path, "");
    if (made) return path;
    if (made.error().kind != ErrorKind::exists) return std::unexpected(made.error());
    path = join_path(folder, fmt::format("{} ({}){}", name.substr(0, end), number, name.substr(end)));
  }
}

void choose_destination(WebKitDownload* download, const char* suggested) {
  const char* chosen = g_get_user_special_dir(G_USER_DIRECTORY_DOWNLOAD);
  const std::string folder = chosen ? chosen : join_path(g_get_home_dir(), "Downloads");
  const std::string name = file_name(suggested);
  (void)create_folders(folder);
  const auto path = reserve_name(folder, name.empty() ? "download" : name);
  if (!path) return webkit_download_cancel(download);
  webkit_download_set_allow_overwrite(download, TRUE);  // of the empty file
  webkit_download_set_destination(download, path->c_str());
}

void remove_failed(WebKitDownload* download) {
  // The library leaves the empty file when the server has refused.
  if (const char* path = webkit_download_get_destination(download)) (void)remove_file(path);
}

/// One that has failed is finished, too.
void tell_page(WebKitDownload* download) {
  const char* path = webkit_download_get_destination(download);
  const std::string saved = path && exists(path) ? path : "";
  const std::string script = fmt::format("dispatchEvent(new CustomEvent('corvid-download', {{detail: {}}}))",
                                         write_json(Json(saved)));
  if (WebKitWebView* page = webkit_download_get_web_view(download))
    webkit_web_view_evaluate_javascript(page, script.data(), static_cast<gssize>(script.size()), nullptr,
                                        nullptr, nullptr, nullptr, nullptr);
}

}  // namespace

void keep_downloads(WebKitWebContext* context) {
  g_signal_connect(context, "download-started", G_CALLBACK(+[](WebKitWebContext*, WebKitDownload* download) {
                     g_signal_connect(download, "decide-destination", G_CALLBACK(choose_destination),
                                      nullptr);
                     g_signal_connect(download, "failed", G_CALLBACK(remove_failed), nullptr);
                     g_signal_connect(download, "finished", G_CALLBACK(tell_page), nullptr);
                   }),
                   nullptr);
}

}  // namespace corvid::desktop
