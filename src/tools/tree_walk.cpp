/*
 * Walks a tree through a queue of folders: list() reads and sorts one, and next() hands out its
 * result and queues the subfolders found there. The queue starts with the root, and new folders go
 * behind those waiting, which gives the order by levels.
 */
#include "tools/tree_walk.h"

#include "base/text.h"
#include "os/path.h"

namespace corvid {

void sort_by_name(std::vector<FolderEntry>& entries, NameOrder order) {
  std::ranges::sort(entries, {}, &FolderEntry::name);
  if (order == NameOrder::bytes) return;
  std::vector<std::pair<std::string, FolderEntry>> keyed;
  keyed.reserve(entries.size());
  for (FolderEntry& entry : entries) keyed.emplace_back(to_lower(to_utf8(entry.name)), std::move(entry));
  // Stable, so that the sort by bytes above decides between equal keys: "b", "B", "a" become "a",
  // "B", "b".
  std::ranges::stable_sort(keyed, {}, &std::pair<std::string, FolderEntry>::first);
  std::ranges::transform(keyed, entries.begin(), [](auto& pair) { return std::move(pair.second); });
}

TreeWalk::TreeWalk(const FolderTree& tree, NameOrder order, Wants wants, const CancelToken& cancel)
    : tree_(tree),
      order_(order),
      wants_(std::move(wants)),
      folders_(
          {.name = "tree walk", .ahead = 1'000},
          [this](const std::string& folder, const CancelToken&) { return list(folder); }, cancel) {
  folders_.add("");
}

std::optional<WalkedFolder> TreeWalk::next() {
  auto listing = folders_.next();
  if (!listing) return std::nullopt;
  for (std::string& subfolder : listing->subfolders) folders_.add(std::move(subfolder));
  // To be asked after the subfolders are queued: before that, the root would seem to be the last.
  listing->folder.last = folders_.size() == 0;
  return std::move(listing->folder);
}

TreeWalk::Listing TreeWalk::list(const std::string& folder) const {
  Listing result;
  auto entries = tree_.list(folder);
  if (!entries) return result;
  sort_by_name(*entries, order_);
  for (const FolderEntry& entry : *entries) {
    const bool is_folder = entry.kind == FileKind::folder;
    if (entry.kind == FileKind::link || (is_folder && entry.name == ".git")) continue;
    std::string path = join_path(folder, entry.name);
    // A folder that isn't wanted is still gone through; only its own entry is left out.
    if (wants_(path, entry.kind))
      result.folder.found.push_back({path, entry.kind, &entry == &entries->back()});
    if (is_folder) result.subfolders.push_back(std::move(path));
  }
  return result;
}

}  // namespace corvid
