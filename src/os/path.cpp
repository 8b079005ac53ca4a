/*
 * Joins, splits, compares and resolves paths. Some functions work on the text alone. Of those that
 * ask the system, absolute_normalized_path() follows links itself, one component after another,
 * and so copes with names that don't exist, while canonical_path() leaves the work to realpath,
 * which fails on them.
 */
#include "os/path.h"

#include <fcntl.h>
#include <limits.h>
#include <stdlib.h>
#include <unistd.h>

#include "base/text.h"
#include "os/error.h"
#include "os/file.h"
#include "os/search_path.h"

namespace corvid {
namespace {

constexpr int max_links = 40;  // as the kernel, which opens nothing beyond

// Takes the first component off a path; empty at its end.
std::string_view take_component(std::string_view& path) {
  // With only slashes left, find_first_not_of gives npos, and min() keeps the cut within the text.
  // From "//b/c" this takes "b" and leaves "/c".
  path.remove_prefix(std::min(path.find_first_not_of('/'), path.size()));
  const auto component = path.substr(0, path.find('/'));
  path.remove_prefix(component.size());
  return component;
}

std::string_view without_trailing_slashes(std::string_view path) {
  // For "/" and "" the search gives npos, and npos + 1 is 0, so the result is empty.
  return path.substr(0, path.find_last_not_of('/') + 1);
}

std::optional<std::string> current_folder() {
  char folder[PATH_MAX];
  // For a folder outside our root Linux may give a text that begins with "(unreachable)": no path
  // to build on.
  if (!::getcwd(folder, sizeof folder) || folder[0] != '/') return std::nullopt;
  return folder;
}

}  // namespace

std::optional<std::string> read_link(const std::string& path) {
  char target[PATH_MAX];
  // readlink adds no NUL, so the size has to mark the end of the target.
  const ssize_t size = ::readlink(system_path(path), target, sizeof target);
  if (size <= 0) return std::nullopt;
  return std::string(target, size);
}

const char* system_path(const std::string& path) {
  // The pointer leads into `path` and is valid only as long as that string lives unchanged.
  return path.find('\0') == std::string::npos ? path.c_str() : "";
}

std::string join_path(std::string_view base, std::string_view path) {
  // An empty base must not add a slash, which would turn "a" into "/a".
  if (path.starts_with('/') || base.empty()) return std::string(path);
  std::string joined(base);
  if (!base.ends_with('/')) joined += '/';
  return joined += path;
}

std::string parent_path(std::string_view path) {
  const auto full = without_trailing_slashes(path);
  const size_t slash = full.rfind('/');
  // No slash is left in "a" nor in "/", which has been cut to nothing; the original path tells
  // them apart.
  if (slash == std::string_view::npos) return path.starts_with('/') ? "/" : ".";
  const auto parent = without_trailing_slashes(full.substr(0, slash));
  return parent.empty() ? "/" : std::string(parent);
}

std::string file_name(std::string_view path) {
  path = without_trailing_slashes(path);
  return std::string(path.substr(path.rfind('/') + 1));
}

std::vector<std::string> folders_upwards(std::string folder) {
  std::vector<std::string> folders;
  // The top is its own parent, "/" as well as ".", so a repeated folder ends the loop.
  while (folders.empty() || folder != folders.back()) {
    folders.push_back(folder);
    folder = parent_path(folder);
  }
  return folders;
}

std::string normalize_path_lexically(std::string_view path) {
  const bool absolute = path.starts_with('/');
  std::vector<std::string_view> names;
  for (auto name = take_component(path); !name.empty(); name = take_component(path)) {
    if (name == ".") continue;
    // A ".." takes back the name before it. With none to take back, an absolute path drops it and
    // a relative one keeps it: "a/../.." gives "..".
    if (name != "..")
      names.push_back(name);
    else if (!names.empty() && names.back() != "..")
      names.pop_back();
    else if (!absolute)
      names.push_back(name);
  }
  std::string result;
  for (const auto name : names) {
    if (absolute || !result.empty()) result += '/';
    result += name;
  }
  if (result.empty()) return absolute ? "/" : ".";
  return result;
}

// `resolved` is the part already walked, `rest` what is still to come. A link is replaced by its
// target, put in front of the rest. With "link" leading to "real/deep", "/t/link/../x" becomes
// "/t" and "real/deep/../x", and ends as "/t/real/x".
std::string absolute_normalized_path(const std::string& path, const std::set<std::string>& ends) {
  std::string pending = path;
  if (!path.starts_with('/')) {
    const auto folder = current_folder();
    // Without a current folder the result stays relative.
    if (!folder) return normalize_path_lexically(path);
    pending = join_path(*folder, path);
  }
  std::string resolved;  // empty is the root
  std::string_view rest = pending;
  int links = 0;
  for (auto name = take_component(rest); !name.empty(); name = take_component(rest)) {
    if (name == ".") continue;
    const size_t parent = resolved.size();
    if (name == "..") {
      // Cutting the text is enough, because a link before the ".." has already given way to its
      // target.
      resolved.resize(parent == 0 ? 0 : resolved.rfind('/'));
      continue;
    }
    resolved.append(1, '/').append(name);
    // Has to come before read_link, which would ask the very place that is to be left alone.
    if (ends.contains(resolved)) return resolved;
    // Beyond the limit names are kept unresolved, so a link to itself ends the walk too.
    const auto target = links < max_links ? read_link(resolved) : std::nullopt;
    if (!target) continue;
    ++links;
    // An absolute target starts again at the root, a relative one in the folder that holds the
    // link.
    resolved.resize(target->starts_with('/') ? 0 : parent);
    // The new text is complete before it replaces `pending`, into which `rest` still points.
    pending = *target + std::string(rest);  // the rest begins with its separator
    rest = pending;
  }
  return resolved.empty() ? "/" : resolved;
}

std::string absolute_path_of_name(const std::string& path) {
  const std::string name = file_name(path);
  // These don't name an entry that could itself be a link, so the whole path is resolved.
  if (name.empty() || name == "." || name == "..") return absolute_normalized_path(path);
  return join_path(absolute_normalized_path(parent_path(path)), name);
}

std::string absolute_path(const std::string& path) {
  return normalize_path_lexically(join_path(current_folder().value_or(""), path));
}

Result<std::string> canonical_path(const std::string& path) {
  const std::unique_ptr<char, decltype(&::free)> resolved(::realpath(system_path(path), nullptr), ::free);
  if (!resolved) return fail_system();
  return resolved.get();
}

bool path_is_within(std::string_view path, std::string_view root) {
  return path == root || path_below(path, root);
}

std::optional<std::string_view> path_below(std::string_view path, std::string_view folder) {
  if (!skip_prefix(path, folder)) return std::nullopt;
  // A folder like "/" brings its own separator. Otherwise one must follow, or "/workshop" would be
  // below "/work".
  if (!folder.ends_with('/') && !skip_prefix(path, "/")) return std::nullopt;
  return path.empty() ? std::nullopt : std::optional(path);
}

bool same_path(const std::string& a, const std::string& b) {
  return canonical_path(a).value_or(a) == canonical_path(b).value_or(b);
}

std::string resolve_against(const std::string& base, const std::string& path) {
  const std::string joined = join_path(base, path);
  return canonical_path(joined).value_or(joined);
}

std::optional<std::string> home_dir() {
  const char* home = ::getenv("HOME");
  if (!home || !*home) return std::nullopt;
  return home;
}

std::string temporary_directory() {
  const char* folder = getenv("TMPDIR");
  return folder && *folder ? folder : "/tmp";
}

std::string expand_tilde(const std::string& text) {
  if (text != "~" && !text.starts_with("~/")) return text;
  if (const auto home = home_dir()) return *home + text.substr(1);
  // For "~" alone, substr(2) would throw, as it begins beyond the end.
  return text.substr(std::min<size_t>(2, text.size()));
}

std::optional<std::string> find_in_path(const std::string& name) {
  return find_in_path(name, search_path());
}

std::optional<std::string> find_in_path(const std::string& name, std::string_view folders) {
  for (const auto folder : split(folders, ':')) {
    if (!folder.starts_with('/')) continue;
    const std::string path = join_path(folder, name);
    // Folders usually have the execute bit as well, so that alone doesn't make a program.
    // AT_EACCESS checks with the effective user, whose rights count when a file is executed.
    if (is_file(path) && ::faccessat(AT_FDCWD, system_path(path), X_OK, AT_EACCESS) == 0) return path;
  }
  return std::nullopt;
}

}  // namespace corvid
