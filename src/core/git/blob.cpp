/*
 * Reads one version of a repository file: from the disk, or through git cat-file from the index or
 * a commit. Paths and revisions are checked before they become part of a git argument, and all
 * refusals and failures end in the same empty answer.
 */
#include "core/git/blob.h"

#include "core/git/diff.h"
#include "core/git/run.h"
#include "os/file.h"
#include "os/path.h"

namespace corvid {
namespace {

std::optional<std::string> read_from_disk(const std::string& root, const std::string& path) {
  const std::string place = absolute_path_of_name(join_path(root, path));
  const auto info = link_info(place);
  // The place has the links on its way resolved but not the last name, so a path through a linked
  // folder works only while it ends inside the root, and a link itself is refused.
  if (!path_is_within(place, absolute_normalized_path(root)) || !info || info->kind != FileKind::file)
    return std::nullopt;
  auto bytes = read_file(place, git_blob_limit);
  return bytes ? std::optional(*std::move(bytes)) : std::nullopt;
}

}  // namespace

bool is_safe_revision(std::string_view text) {
  return !text.empty() && text[0] != '-' && std::ranges::all_of(text, [](char c) {
    return std::isalnum(static_cast<unsigned char>(c)) || std::string_view("^_~-./").contains(c);
  });
}

std::optional<std::string> read_git_blob(const std::string& root, const std::string& path,
                                         std::string_view revision, const CancelToken& cancel) {
  if (!is_path_in_repository(path)) return std::nullopt;
  const std::string plain = normalize_path_lexically(path);
  if (revision == "worktree") return read_from_disk(root, plain);
  std::string object;
  // Stage 0 is the ordinary entry; a file in conflict has none, so it gives nothing.
  if (revision == "index")
    object = ":0:" + plain;
  else if (is_safe_revision(revision))
    object = fmt::format("{}:{}", revision == "head" ? "HEAD" : revision, plain);
  else
    return std::nullopt;
  auto bytes = run_git_for_bytes(root, {"cat-file", "blob", object}, git_blob_limit, cancel);
  return bytes ? std::optional(*std::move(bytes)) : std::nullopt;
}

}  // namespace corvid
