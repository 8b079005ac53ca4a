// Path rules: how paths are joined, compared and resolved.
//
// A path is a std::string with the bytes of its name, everywhere in the program; std::filesystem
// stays inside functions. Paths compare exactly, by whole components; `\` is an ordinary character.
#pragma once

#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "base/result.h"

namespace corvid {

/// `path` below `base`; an absolute `path` stands for itself.
std::string join_path(std::string_view base, std::string_view path);
/// The folder that holds a path: "/a" for "/a/b", "." for "a", "/" for "/".
std::string parent_path(std::string_view path);
/// The last component; empty for "/".
std::string file_name(std::string_view path);
/// A folder and all above it, the nearest first: "/a/b", "/a", "/".
std::vector<std::string> folders_upwards(std::string folder);

/// Without doubled separators, "." and "..", by the text alone. `..` vanishes at the root and is
/// kept at the start of a relative path; nothing left gives ".".
std::string normalize_path_lexically(std::string_view path);

/// The absolute path of the place that opening or creating `path` would reach: links are
/// followed, dangling ones too, and names that don't exist yet are kept. Never fails.
/// The first of the `ends` that lies on the way stands for all behind it: nothing there is asked.
std::string absolute_normalized_path(const std::string& path, const std::set<std::string>& ends = {});

/// The same for the name itself, when that may be a link that stands for nothing else: only links on the way
/// to it are followed.
std::string absolute_path_of_name(const std::string& path);

/// `path` taken from our own folder, by the text alone: links stay as they are.
std::string absolute_path(const std::string& path);

/// As absolute_normalized_path, but fails when nothing is there.
Result<std::string> canonical_path(const std::string& path);

/// What a link says; nothing when it is none.
std::optional<std::string> read_link(const std::string& path);

/// Whether a path is the root or lies below it, by the text alone. Give it paths that went
/// through absolute_normalized_path.
bool path_is_within(std::string_view path, std::string_view root);
/// What follows the folder's own path, as in "b/c" for "/a/b/c" and "/a"; nothing unless the path lies
/// below that folder.
std::optional<std::string_view> path_below(std::string_view path, std::string_view folder);

/// Whether both lead to the same place; paths to nothing are the same when their texts are.
bool same_path(const std::string& a, const std::string& b);

/// `path`, taken from `base` when it is relative, with links resolved when something is there.
std::string resolve_against(const std::string& base, const std::string& path);

/// HOME, unless it is empty.
std::optional<std::string> home_dir();
/// Where programs put files for a while: TMPDIR, or the usual place.
std::string temporary_directory();
/// Replaces a leading "~" or "~/"; without a home directory it only removes them.
std::string expand_tilde(const std::string& text);

/// The program of that name that the shell would find in `search_path`. Relative folders in it don't count:
/// they would lead to programs of whatever project we are in.
std::optional<std::string> find_in_path(const std::string& name);
/// The same with another list of folders.
std::optional<std::string> find_in_path(const std::string& name, std::string_view folders);

/// A path as system calls take it. They would stop at a NUL byte and open another file than the
/// one checked before; such a path becomes an empty one, which names nothing.
const char* system_path(const std::string& path);

}  // namespace corvid
