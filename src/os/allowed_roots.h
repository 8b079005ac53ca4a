// The folders inside which the agent and the console may act.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/guarded.h"

namespace corvid {

enum class RootUse : uint8_t { write, read };

struct AllowedRoot {
  std::string path;
  RootUse use = RootUse::write;  // who may write may read
  bool operator==(const AllowedRoot&) const = default;
};

/// Grows only. One list serves the whole process; hand it on by reference.
using AllowedRoots = Guarded<std::vector<AllowedRoot>>;

/// Adds the place that `path` leads to, a folder or a single file, unless it is there already. An empty path
/// adds nothing.
void add_allowed_root(AllowedRoots& roots, const std::string& path, RootUse use = RootUse::write);

/// Those for writing, in the order in which they were added.
std::vector<std::string> allowed_roots_snapshot(const AllowedRoots& roots);

/// Whether opening or creating `path` stays inside one of the folders, wherever links lead.
bool path_within_allowed_roots(const AllowedRoots& roots, const std::string& path,
                               RootUse use = RootUse::write);
/// The same for a place that is known already, by its text alone.
bool place_within_allowed_roots(const AllowedRoots& roots, std::string_view place,
                                RootUse use = RootUse::write);
/// The same for a path that someone sent us: a relative one, which we would take from our own
/// folder, is refused.
bool path_str_within_allowed_roots(const AllowedRoots& roots, const std::string& path);

}  // namespace corvid
