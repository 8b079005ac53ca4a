// The machine as one session's agent sees it: files in the allowed folders, and shell commands.
//
// Paths may begin with "~/" or "file://", and relative ones are taken from the session's folder.
// Errors name the path. Whatever leads out of the allowed folders, through links too, is refused; only what
// create_temp_dir and create_temp_file made, and kept outputs, lie elsewhere.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/cancel.h"
#include "os/allowed_roots.h"
#include "os/file.h"
#include "os/folder_tree.h"
#include "tools/fs_error.h"

namespace corvid {

/// Safe from any thread. Each operation fails when its token has fired before it began.
class HarnessEnv {
 public:
  /// `roots` may grow meanwhile.
  HarnessEnv(std::string base_dir, const AllowedRoots& roots);

  const std::string& base_dir() const { return base_dir_; }
  /// The absolute path that a text stands for, without "." and "..". Looks at no file.
  FsResult<std::string> resolve_path(const std::string& path, const CancelToken& cancel) const;

  // Only regular files are opened.

  /// For what is read in pieces.
  FsResult<OpenFile> open_file(const std::string& path, const CancelToken& cancel) const;
  FsResult<std::string> read_file_bytes(const std::string& path, const CancelToken& cancel) const;
  /// Fails for what isn't UTF-8.
  FsResult<std::string> read_text_file(const std::string& path, const CancelToken& cancel) const;
  /// The text's first lines without their line feeds.
  FsResult<std::vector<std::string>> read_file_lines(const std::string& path, std::optional<size_t> limit,
                                                     const CancelToken& cancel) const;

  /// Replaces or makes a file, with missing folders, in one step.
  FsResult<> write_file(const std::string& path, std::string_view content, const CancelToken& cancel) const;
  /// Opens the file anew each time: one that was moved or removed meanwhile is begun again.
  FsResult<> append_file(const std::string& path, std::string_view content, const CancelToken& cancel) const;
  FsResult<> truncate_file(const std::string& path, uint64_t size, const CancelToken& cancel) const;

  /// Those of a link, not of its target; so do path_exists, rename_path and remove_path. A link that lies
  /// outside stands for what it leads to.
  FsResult<FileInfo> stat_path(const std::string& path, const CancelToken& cancel) const;
  FsResult<bool> path_exists(const std::string& path, const CancelToken& cancel) const;
  FsResult<> rename_path(const std::string& from, const std::string& to, const CancelToken& cancel) const;

  struct RemoveOptions {
    bool recursive = false;  // a folder with all that is in it
    bool force = false;      // nothing there is fine
  };
  FsResult<> remove_path(const std::string& path, const RemoveOptions& options,
                         const CancelToken& cancel) const;

  FsResult<std::vector<FolderEntry>> list_dir(const std::string& path, const CancelToken& cancel) const;
  /// For going through a folder and all below it: what lies there needs no further check.
  FsResult<FolderTree> open_tree(const std::string& path, const CancelToken& cancel) const;
  FsResult<std::string> canonicalize_path(const std::string& path, const CancelToken& cancel) const;
  struct CreateOptions {
    bool recursive = false;  // with those above it; one that is there already is fine
  };
  FsResult<> create_dir(const std::string& path, const CreateOptions& options,
                        const CancelToken& cancel) const;

  /// New ones, which only their owner may read, in the system's temporary folder. Nobody removes them.
  FsResult<std::string> create_temp_dir(const CancelToken& cancel, std::string_view prefix = "tmp-");
  FsResult<std::string> create_temp_file(std::string_view prefix, std::string_view suffix,
                                         const CancelToken& cancel);

 private:
  enum class LastLink : uint8_t { followed, kept };
  /// The resolved path, if it leads to a place that is allowed for that use.
  FsResult<std::string> reach(const std::string& path, const CancelToken& cancel, RootUse use,
                              LastLink last_link = LastLink::followed) const;

  const std::string base_dir_;
  const AllowedRoots& roots_;
  AllowedRoots temporary_;  // what we made
};

}  // namespace corvid
