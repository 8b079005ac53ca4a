// Goes through a folder and all below it, level by level: what a folder holds comes before what its
// subfolders hold. Links aren't followed, and what git keeps in ".git" folders is left out.
#pragma once

#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "base/ordered_work.h"
#include "os/folder_tree.h"

namespace corvid {

enum class NameOrder : uint8_t {
  bytes,
  ignoring_case,  // names that differ by nothing else stand in the order of their bytes
};
void sort_by_name(std::vector<FolderEntry>& entries, NameOrder order);

/// What a search finds in one folder.
struct WalkedFolder {
  struct Found {
    std::string path;  // from the root of the tree, as bytes
    FileKind kind;
    bool last;  // nothing stands behind it in its folder, wanted or not
  };
  std::vector<Found> found;
  bool last = false;  // no folder comes after this one
};

class TreeWalk {
 public:
  /// Whether the search wants an entry, which is no link. Called from several threads at a time.
  using Wants = std::function<bool(const std::string& path, FileKind kind)>;

  /// The tree must outlive it.
  TreeWalk(const FolderTree& tree, NameOrder order, Wants wants, const CancelToken& cancel);

  /// The next folder; nothing at the end. One that can't be listed seems empty.
  std::optional<WalkedFolder> next();

 private:
  struct Listing {
    WalkedFolder folder;
    std::vector<std::string> subfolders;
  };
  Listing list(const std::string& folder) const;

  const FolderTree& tree_;
  const NameOrder order_;
  const Wants wants_;
  OrderedWork<std::string, Listing> folders_;
};

}  // namespace corvid
