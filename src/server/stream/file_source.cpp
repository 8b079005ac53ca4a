#include "server/stream/file_source.h"

#include "base/time.h"
#include "core/files/listing.h"
#include "os/file.h"
#include "os/remote_disks.h"

namespace corvid::server {
namespace {

using namespace std::chrono_literals;

struct FileVersion {
  uint64_t size = 0;
  std::optional<std::string> changed_at = {};  // nothing: there is no file

  std::string text() const { return changed_at ? fmt::format("{}:{}", size, *changed_at) : "missing"; }
  bool operator==(const FileVersion&) const = default;
};

FileVersion version_of(const std::string& path) {
  const auto info = file_info(path);
  return info ? FileVersion{info->size, format_iso_time(info->modified_ms)} : FileVersion{};
}

class FileEventSource final : public EventSource {
 public:
  explicit FileEventSource(std::string path) : path_(std::move(path)), last_(version_of(path_)) {}

  std::vector<Item> snapshot() override {
    std::vector<Item> items;
    items.push_back({.payload = write_json(JsonObject{{"type", "connected"}, {"filePath", path_}}),
                     .position = version_of(path_).text()});
    return items;
  }

  // Asks instead of being told: network folders tell nothing.
  void run(EventSink& channel, const CancelToken& cancel) override {
    while (cancel.sleep_for(1s)) {
      const FileVersion now = version_of(path_);
      if (now == last_) continue;
      last_ = now;
      const Json changed_at = now.changed_at ? Json(*now.changed_at) : Json(nullptr);
      channel.publish(write_json(JsonObject{{"type", "change"}, {"size", now.size}, {"mtime", changed_at}}),
                      now.text());
    }
  }

 private:
  const std::string path_;
  FileVersion last_;
};

}  // namespace

OpenedSource open_file_source(AppState& state, const std::string& id) {
  if (const auto disk = expect_disk_to_answer(id); !disk)
    return std::unexpected(SubscribeError::unavailable(disk.error().message));
  const std::string path = path_meant_by(id);
  if (!path_str_within_allowed_roots(state.workspace_roots, path))
    return std::unexpected(SubscribeError{"forbidden", "Access denied"});
  return std::make_unique<FileEventSource>(path);
}

}  // namespace corvid::server
