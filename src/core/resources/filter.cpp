#include "core/resources/filter.h"

#include <algorithm>
#include <filesystem>

#include "base/text.h"
#include "os/path.h"

namespace corvid {
namespace {

std::string_view without_dot_slash(std::string_view text) {
  while (text.starts_with("./")) text.remove_prefix(2);
  return text;
}

void add_glob(std::vector<Glob>& globs, std::string_view pattern) {
  if (auto glob = Glob::compile(without_dot_slash(pattern))) globs.push_back(*std::move(glob));
}

bool is_glob(std::string_view entry) {
  return entry.find_first_of("*?") != std::string_view::npos;
}

bool is_marked(std::string_view entry) {
  return entry.starts_with('!') || entry.starts_with('+') || entry.starts_with('-');
}

/// As people write it in a list: "../tools/review" for what lies beside the base. Both are normalized.
std::string relative_to(const std::string& path, const std::string& base) {
  return path == base ? "" : std::filesystem::path(path).lexically_relative(base).string();
}

}  // namespace

/// What a file may be called by.
struct ResourceFilter::Names {
  // Packages and files may have been named as "./pack".
  Names(std::string path, std::string base) {
    path = normalize_path_lexically(path);
    base = normalize_path_lexically(base);
    const std::string folder = parent_path(path);
    exact = {to_utf8(relative_to(path, base)), to_utf8(path), to_utf8(relative_to(folder, base))};
    all = exact;
    all.push_back(to_utf8(file_name(path)));
    all.push_back(to_utf8(file_name(folder)));
  }

  bool match(const std::vector<Glob>& globs) const {
    return std::ranges::any_of(globs, [&](const Glob& glob) {
      return std::ranges::any_of(all, [&](const std::string& name) { return glob.matches(name); });
    });
  }
  bool are_among(const std::vector<std::string>& entries) const {
    return std::ranges::find_first_of(exact, entries) != exact.end();
  }

  std::vector<std::string> exact, all;
};

ResourceFilter::ResourceFilter(const std::vector<std::string>& entries) {
  for (const std::string& entry : entries) {
    const std::string_view rest = std::string_view(entry).substr(is_marked(entry) ? 1 : 0);
    if (entry.starts_with('!')) {
      add_glob(excluded_, rest);
    } else if (entry.starts_with('+')) {
      turned_on_.emplace_back(without_dot_slash(rest));
    } else if (entry.starts_with('-')) {
      turned_off_.emplace_back(without_dot_slash(rest));
    } else {
      add_glob(included_, rest);
      has_inclusions_ = true;
    }
  }
}

bool ResourceFilter::decide(const Names& names, bool included) const {
  if (names.are_among(turned_off_)) return false;
  return names.are_among(turned_on_) || (included && !names.match(excluded_));
}

bool ResourceFilter::enables(const std::string& path, const std::string& base) const {
  const Names names(path, base);
  return decide(names, !has_inclusions_ || names.match(included_));
}

bool ResourceFilter::enables_unlisted(const std::string& path, const std::string& base) const {
  return decide(Names(path, base), true);
}

ResourceList split_resource_list(const std::vector<std::string>& entries, const std::string& base) {
  ResourceList list;
  for (const std::string& entry : entries) {
    if (is_marked(entry) || is_glob(entry))
      list.filters.push_back(entry);
    else
      list.locations.push_back(entry.empty() ? base : join_path(base, entry));
  }
  return list;
}

}  // namespace corvid
