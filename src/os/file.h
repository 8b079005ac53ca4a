// Files and folders. Errors hold the system's text only; callers name the file.
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "base/cancel.h"
#include "base/result.h"
#include "os/descriptor.h"

namespace corvid {

enum class FileKind : uint8_t { file, folder, link, other };  // other: devices, sockets, pipes

struct FileInfo {
  FileKind kind;
  uint64_t size;
  int64_t modified_ms;  // since 1970
  uint32_t owner;       // the user's number

  /// It belongs to the user in whose name we run, or to root.
  bool is_ours() const;
};

struct FolderEntry {
  std::string name;
  FileKind kind;
};

/// What a path leads to, and the path itself when it is a link.
Result<FileInfo> file_info(const std::string& path);
Result<FileInfo> link_info(const std::string& path);

/// Whether a path leads to anything, to a regular file, to a folder.
bool exists(const std::string& path);
bool is_file(const std::string& path);
bool is_folder(const std::string& path);

/// The entries in the order in which the system gives them, without "." and "..".
Result<std::vector<FolderEntry>> list_folder(const std::string& path);
/// The same of a folder just opened; for a bad descriptor, the reason in errno.
Result<std::vector<FolderEntry>> list_folder(Descriptor folder);

/// Makes one folder, which must not exist yet.
Result<> create_folder(const std::string& path, unsigned mode = 0777);
/// Makes a folder and those above it; one that is there already is fine.
Result<> create_folders(const std::string& path, unsigned mode = 0777);

/// Moves a file or folder, within one file system. A file already there is replaced.
Result<> rename_file(const std::string& from, const std::string& to);
/// The same, but what is there already stays: then it fails with kind exists. To another file system it fails
/// with kind not_supported.
Result<> rename_to_free_name(const std::string& from, const std::string& to);
/// Cuts a regular file to a size that it has at least.
Result<> shorten_file(const std::string& path, uint64_t size);

/// Removes an empty folder.
Result<> remove_folder(const std::string& path);
/// Removes a file or a link.
Result<> remove_file(const std::string& path);
/// Removes a folder with all that is in it, or a file. Links are removed, not followed. Nothing
/// there is fine.
Result<> remove_tree(const std::string& path);

struct OpenFile {
  Descriptor descriptor;
  uint64_t size;  // when it was opened
};
/// What was just opened, if it is a regular file; for a bad descriptor, the reason in errno.
Result<OpenFile> regular_file(Descriptor file);
/// Opens a regular file for reading.
Result<OpenFile> open_file(const std::string& path);

/// Opens a regular file that is there, to add lines at its end.
Result<OpenFile> open_file_to_append(const std::string& path);
/// Adds whole lines, in one write that other programs' lines can't come between. A last line that
/// was cut off is ended first. Nothing of the lines stays when not all of them could be written.
Result<> append_lines(const OpenFile& file, std::string_view lines);

constexpr size_t usual_read_limit = 256 << 20;

/// The whole content of a regular file. Fails with kind too_large beyond `limit` bytes.
Result<std::string> read_file(const std::string& path, size_t limit = usual_read_limit,
                              const CancelToken& cancel = CancelToken::none());
/// The same of a file just opened.
Result<std::string> read_file(const OpenFile& file, size_t limit = usual_read_limit,
                              const CancelToken& cancel = CancelToken::none());

/// Permissions of new files; the umask narrows the usual ones. Folders made on the way admit the same people.
constexpr unsigned usual_mode = 0666;
constexpr unsigned secret_mode = 0600;
constexpr unsigned secret_folder_mode = 0700;

/// Writes a file that must not exist yet, to the disk itself. A failure leaves nothing of it.
Result<> write_new_file_synced(const std::string& path, std::string_view content, unsigned mode = usual_mode);

/// Replaces a whole file in one step, and makes missing folders. Whoever reads it, and whatever
/// is killed when, finds the old content or the new. A link stays and its target is written. An
/// existing file keeps its permissions and attributes; what is read-only or no regular file is refused. Only
/// where the folder lets nobody put a new file in its place, or the old one has further names, is it
/// overwritten. A token that fires before the last step leaves the old content.
Result<> write_file(const std::string& path, std::string_view content, unsigned new_file_mode = usual_mode,
                    const CancelToken& cancel = CancelToken::none());

struct ReplaceOptions {
  /// How the new file is called until it takes the old one's place: this, and letters that nobody else uses.
  std::string_view temporary;
  /// Called just before that; an error leaves the old content, and is returned.
  std::function<Result<>()> last_look = {};
};
/// The same for a file that is there, which is never overwritten in place: where no new one can take its
/// place, this fails. Links aren't followed.
Result<> replace_file(const std::string& path, std::string_view content, const ReplaceOptions& options,
                      const CancelToken& cancel = CancelToken::none());

/// Adds to the end of a regular file, which is made with its folders when it is missing.
Result<> append_file(const std::string& path, std::string_view bytes, unsigned new_file_mode = usual_mode);

}  // namespace corvid
