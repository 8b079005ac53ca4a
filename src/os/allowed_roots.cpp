#include "os/allowed_roots.h"

#include "os/path.h"

namespace corvid {

void add_allowed_root(AllowedRoots& roots, const std::string& path, RootUse use) {
  if (path.empty()) return;
  const AllowedRoot root{absolute_normalized_path(path), use};
  roots.with([&](auto& list) {
    if (std::ranges::find(list, root) == list.end()) list.push_back(root);
  });
}

std::vector<std::string> allowed_roots_snapshot(const AllowedRoots& roots) {
  return roots.with([](const auto& list) {
    std::vector<std::string> paths;
    for (const AllowedRoot& root : list)
      if (root.use == RootUse::write) paths.push_back(root.path);
    return paths;
  });
}

bool path_within_allowed_roots(const AllowedRoots& roots, const std::string& path, RootUse use) {
  return place_within_allowed_roots(roots, absolute_normalized_path(path), use);
}

bool place_within_allowed_roots(const AllowedRoots& roots, std::string_view place, RootUse use) {
  return roots.with([&](const auto& list) {
    return std::ranges::any_of(
        list, [&](const AllowedRoot& root) { return root.use <= use && path_is_within(place, root.path); });
  });
}

bool path_str_within_allowed_roots(const AllowedRoots& roots, const std::string& path) {
  return path.starts_with('/') && path_within_allowed_roots(roots, path);
}

}  // namespace corvid
