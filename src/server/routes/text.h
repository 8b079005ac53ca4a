// Small text functions that several route families share.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace corvid::server {

/// A folder name for a branch: every character but ASCII letters, digits and "_-." becomes "-".
std::string sanitize_worktree_name(std::string_view branch);

/// Which version of a file, and which changes, a git view shows when its query doesn't say.
inline std::string git_blob_rev_or_worktree(std::optional<std::string> rev) {
  return std::move(rev).value_or("worktree");
}
inline std::string git_diff_scope_or_all(std::optional<std::string> scope) {
  return std::move(scope).value_or("all");
}

/// Nothing when there is only white space; other texts stay as they are.
std::optional<std::string> non_blank_text(std::optional<std::string> text);

/// "provider/id" for each model of a list whose items have these two members.
template <class Models>
std::vector<std::string> format_model_refs(const Models& models) {
  std::vector<std::string> references;
  references.reserve(std::size(models));
  for (const auto& model : models) references.push_back(model.provider + '/' + model.id);
  return references;
}
std::vector<std::string> model_refs_of_provider(const std::vector<std::string>& references,
                                                std::string_view provider);

/// A folder as a person types it, made absolute: "~/src", "src". What it names need not exist.
std::string normalize_request_path(const std::string& path);

/// Whether a folder listing leaves an entry out unless hidden ones are asked for.
inline bool is_hidden_directory_entry(std::string_view name) {
  return name.starts_with('.');
}

/// The numbers of a release such as "v1.2.3-beta"; nothing when it isn't made of numbers.
std::optional<std::vector<uint64_t>> parse_version_numbers(std::string_view version);

}  // namespace corvid::server
