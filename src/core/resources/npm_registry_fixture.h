// What the real npm asks for packages, for tests and measurements.
#pragma once

#include <atomic>
#include <map>

#include "base/guarded.h"
#include "base/text.h"
#include "http/server.h"
#include "os/process.h"
#include "os/temporary_folder.h"

namespace corvid {

/// Its packages hold nothing but their names and versions.
class NpmRegistry {
 public:
  NpmRegistry()
      : server_(http::Server::start({.handle = [this](http::Request& request) {
                  return answer(request);
                }}).value()) {}

  std::string url() const { return fmt::format("http://{}", server_->address()); }
  /// Has npm ask here when it runs for the person who lives there.
  void serve(const std::string& home) const {
    write_file(home + "/.npmrc", fmt::format("registry={}/\nfetch-retries=0\n", url())).value();
  }
  void publish(const std::string& name, const std::string& version) {
    versions_.with([&](auto& versions) { versions[name].push_back(version); });
  }
  /// From now on it knows all packages, and sends none.
  void lose_files() { files_lost_ = true; }

 private:
  static std::string manifest(const std::string& name, const std::string& version) {
    return write_json({{"name", name}, {"version", version}});
  }
  http::Response answer(const http::Request& request) const {
    const auto parts = split(request.path, '/');  // "/NAME" or "/NAME/-/VERSION"
    const std::string name(parts.at(1));
    const auto versions = versions_.with([&](const auto& versions) {
      const auto found = versions.find(name);
      return found == versions.end() ? std::vector<std::string>() : found->second;
    });
    if (versions.empty() || (parts.size() > 2 && files_lost_)) return {.status = 404};
    if (parts.size() > 2) return {.body = pack(name, std::string(parts.at(3)))};
    JsonObject described;
    for (const std::string& version : versions)
      described[version] = {{"name", name},
                            {"version", version},
                            {"dist", {{"tarball", fmt::format("{}/{}/-/{}", url(), name, version)}}}};
    return {.headers = {{"Content-Type", "application/json"}},
            .body = write_json(
                {{"name", name}, {"dist-tags", {{"latest", versions.back()}}}, {"versions", described}})};
  }
  static std::string pack(const std::string& name, const std::string& version) {
    const TemporaryFolder folder;
    write_file(folder / "package/package.json", manifest(name, version)).value();
    return run_process({.program = "tar", .arguments = {"-cz", "package"}, .directory = folder.path()}, {},
                       CancelToken::none())
        ->output;
  }

  Guarded<std::map<std::string, std::vector<std::string>>> versions_;
  std::atomic<bool> files_lost_ = false;
  std::unique_ptr<http::Server> server_;
};

}  // namespace corvid
