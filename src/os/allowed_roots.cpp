#include "os/allowed_roots.h"

#include "os/path.h"

namespace corvid {

void add_allowed_root(AllowedRoots& roots, const std::string& path) {
  if (path.empty()) return;
  const std::string root = absolute_normalized_path(path);
  roots.with([&](auto& list) {
    if (std::ranges::find(list, root) == list.end()) list.push_back(root);
  });
}

std::vector<std::string> allowed_roots_snapshot(const AllowedRoots& roots) {
  return roots.with([](const auto& list) { return list; });
}

bool path_within_allowed_roots(const AllowedRoots& roots, const std::string& path) {
  return place_within_allowed_roots(roots, absolute_normalized_path(path));
}

bool place_within_allowed_roots(const AllowedRoots& roots, std::string_view place) {
  return roots.with([&](const auto& list) {
    return std::ranges::any_of(list, [&](const auto& root) { return path_is_within(place, root); });
  });
}

bool path_str_within_allowed_roots(const AllowedRoots& roots, const std::string& path) {
  return path.starts_with('/') && path_within_allowed_roots(roots, path);
}

}  // namespace corvid
