#include "os/file.h"

#include <dirent.h>
#include <fcntl.h>
#include <sys/stat.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <filesystem>

#include "base/ids.h"
#include "base/text.h"
#include "os/error.h"
#include "os/path.h"

namespace corvid {
namespace {

FileKind kind_of(mode_t mode) {
  if (S_ISREG(mode)) return FileKind::file;
  if (S_ISDIR(mode)) return FileKind::folder;
  if (S_ISLNK(mode)) return FileKind::link;
  return FileKind::other;
}

Result<FileInfo> info_at(int folder, const char* path, int flags) {
  struct stat info;
  if (::fstatat(folder, path, &info, flags) != 0) return fail_system();
  return FileInfo{kind_of(info.st_mode), static_cast<uint64_t>(info.st_size),
                  info.st_mtim.tv_sec * 1000 + info.st_mtim.tv_nsec / 1'000'000, info.st_uid};
}

bool has_kind(const std::string& path, FileKind kind) {
  const auto info = file_info(path);
  return info && info->kind == kind;
}

Result<> require_regular(mode_t mode) {
  if (S_ISREG(mode)) return {};
  if (S_ISDIR(mode)) return fail_system(EISDIR);
  if (S_ISLNK(mode)) return fail_system(ELOOP);
  return fail(ErrorKind::invalid, "Not a regular file");
}

Result<OpenFile> open_regular(const std::string& path, int flags, unsigned mode = 0) {
  // Devices and pipes notice when they are opened, so look first. Non-blocking, in case one takes the
  // place of the file just then.
  struct stat info;
  if (::stat(system_path(path), &info) == 0) TRY(require_regular(info.st_mode));
  return regular_file(Descriptor(::open(system_path(path), flags | O_CLOEXEC | O_NONBLOCK | O_NOCTTY, mode)));
}

// What write_file finds at its target; nothing when the file is new.
Result<std::optional<struct stat>> file_to_replace(const std::string& target) {
  struct stat info;
  if (::lstat(system_path(target), &info) != 0) {
    if (errno == ENOENT) return std::nullopt;
    return fail_system();
  }
  TRY(require_regular(info.st_mode));
  if (::faccessat(AT_FDCWD, system_path(target), W_OK, AT_EACCESS) != 0) return fail_system();
  return info;
}

// Access lists are among them. What only the system may set, it sets itself.
Result<> copy_attributes(const std::string& from, const std::string& to) {
  std::string names(4096, '\0');
  ssize_t size = ::listxattr(from.c_str(), names.data(), names.size());
  if (size < 0 && errno == ERANGE) {
    names.resize(64 << 10);  // the most there can be
    size = ::listxattr(from.c_str(), names.data(), names.size());
  }
  names.resize(std::max<ssize_t>(size, 0));
  std::string value;
  for (const std::string_view name : split(names, '\0')) {
    if (name.empty()) continue;
    value.resize(64 << 10);
    const ssize_t length = ::getxattr(from.c_str(), name.data(), value.data(), value.size());
    if (length < 0 || ::setxattr(to.c_str(), name.data(), value.data(), length, 0) == 0) continue;
    if (name.starts_with("user.") || name.starts_with("system.posix_acl")) return fail_system();
  }
  return {};
}

// Only root can give a file to another owner, but anyone to a group of theirs.
bool take_over_owner(const std::string& path, const struct stat& old) {
  struct stat now;
  return (::stat(path.c_str(), &now) == 0 && now.st_uid == old.st_uid && now.st_gid == old.st_gid) ||
         ::chown(path.c_str(), old.st_uid, old.st_gid) == 0;
}

Result<> take_over_permissions(const std::string& path, const std::string& old_path, const struct stat& old) {
  if (::chmod(path.c_str(), old.st_mode & 0777) != 0) return fail_system();
  return copy_attributes(old_path, path);
}

// Removes what a failed write left at the end of a file, unless others have written meanwhile.
void take_back(const OpenFile& file, size_t written) {
  struct stat info;
  if (written == 0 || ::fstat(file.descriptor.get(), &info) != 0) return;
  if (static_cast<uint64_t>(info.st_size) == file.size + written)
    (void)!::ftruncate(file.descriptor.get(), static_cast<off_t>(file.size));
}

// How much is read between two looks at the token.
constexpr size_t read_piece = 16 << 20;

// Reads behind the content. As read(): 0 at the end, -1 for an error.
ssize_t read_more(const Descriptor& file, std::string& content) {
  if (content.size() == content.capacity()) content.reserve(content.size() + (64 << 10));
  const size_t old_size = content.size();
  const size_t room = std::min(content.capacity(), old_size + read_piece);
  ssize_t count;
  content.resize_and_overwrite(room, [&](char* data, size_t size) {
    do count = ::read(file.get(), data + old_size, size - old_size);
    while (count < 0 && errno == EINTR);
    return old_size + std::max<ssize_t>(count, 0);
  });
  return count;
}

// Whoever may read the files may enter.
constexpr unsigned folder_mode(unsigned file_mode) {
  return file_mode | (file_mode & 0444) >> 2;
}
static_assert(folder_mode(secret_mode) == secret_folder_mode);

// A full disk is to be noticed while the old content is still there. Where a file system can't tell, writing
// will.
Result<> make_room(const OpenFile& file, size_t size) {
  if (::fallocate(file.descriptor.get(), 0, 0, static_cast<off_t>(size)) == 0) return {};
  const int error = errno;
  if (error != ENOSPC && error != EDQUOT && error != EFBIG) return {};
  (void)!::ftruncate(file.descriptor.get(), static_cast<off_t>(file.size));
  return fail_system(error);
}

// For a folder that takes no new files, and for a file that is a mount point, has other names or isn't ours.
Result<> overwrite_file(const std::string& path, std::string_view content) {
  const OpenFile file = TRY(open_regular(path, O_WRONLY));
  TRY(make_room(file, content.size()));
  TRY(write_all(file.descriptor, content));
  const int descriptor = file.descriptor.get();
  if (::ftruncate(descriptor, static_cast<off_t>(content.size())) != 0 || ::fsync(descriptor) != 0)
    return fail_system();
  return {};
}

// Writes the new content beside the target, and then puts it in its place.
Result<> put_in_place(const std::string& target, std::string_view content,
                      const std::optional<struct stat>& old, const std::string& temporary,
                      unsigned new_file_mode, const std::function<Result<>()>& last_look) {
  const auto overwrite = [&]() -> Result<> {
    if (last_look) TRY(last_look());
    return overwrite_file(target, content);
  };
  if (old && old->st_nlink > 1) return overwrite();
  TRY(write_new_file_synced(temporary, content, old ? secret_mode : new_file_mode));
  if (old && !take_over_owner(temporary, *old)) {
    ::unlink(temporary.c_str());
    return overwrite();
  }
  Result<> result;
  if (old) result = take_over_permissions(temporary, target, *old);
  if (result && last_look) result = last_look();
  if (result) result = rename_file(temporary, target);
  if (!result) ::unlink(temporary.c_str());
  return result;
}

}  // namespace

bool FileInfo::is_ours() const {
  return owner == ::geteuid() || owner == 0;
}

Result<FileInfo> file_info(const std::string& path) {
  return info_at(AT_FDCWD, system_path(path), 0);
}
Result<FileInfo> link_info(const std::string& path) {
  return info_at(AT_FDCWD, system_path(path), AT_SYMLINK_NOFOLLOW);
}

bool exists(const std::string& path) {
  return file_info(path).has_value();
}
bool is_file(const std::string& path) {
  return has_kind(path, FileKind::file);
}
bool is_folder(const std::string& path) {
  return has_kind(path, FileKind::folder);
}

Result<std::vector<FolderEntry>> list_folder(const std::string& path) {
  return list_folder(Descriptor(::open(system_path(path), O_RDONLY | O_DIRECTORY | O_CLOEXEC)));
}

Result<std::vector<FolderEntry>> list_folder(Descriptor descriptor) {
  if (!descriptor) return fail_system();
  const std::unique_ptr<DIR, int (*)(DIR*)> folder(::fdopendir(descriptor.get()), ::closedir);
  if (!folder) return fail_system();
  descriptor.release();
  std::vector<FolderEntry> entries;
  while (true) {
    errno = 0;
    const dirent* entry = ::readdir(folder.get());
    if (!entry && errno != 0) return fail_system();
    if (!entry) return entries;
    const std::string_view name = entry->d_name;
    if (name == "." || name == "..") continue;
    if (entry->d_type != DT_UNKNOWN) {
      entries.push_back({std::string(name), kind_of(DTTOIF(entry->d_type))});
    } else if (const auto info = info_at(::dirfd(folder.get()), entry->d_name, AT_SYMLINK_NOFOLLOW)) {
      entries.push_back({std::string(name), info->kind});
    }
  }
}

Result<> create_folder(const std::string& path, unsigned mode) {
  if (::mkdir(system_path(path), mode) != 0) return fail_system();
  return {};
}

Result<> create_folders(const std::string& path, unsigned mode) {
  auto result = create_folder(path, mode);
  if (result) return result;
  if (const std::string parent = parent_path(path);
      result.error().kind == ErrorKind::not_found && parent != path) {
    TRY(create_folders(parent, mode));
    result = create_folder(path, mode);
  }
  if (result || result.error().kind != ErrorKind::exists) return result;
  if (!is_folder(path)) return fail_system(ENOTDIR);
  return {};
}

Result<> rename_file(const std::string& from, const std::string& to) {
  if (::rename(system_path(from), system_path(to)) != 0) return fail_system();
  return {};
}

Result<> rename_to_free_name(const std::string& from, const std::string& to) {
  if (::renameat2(AT_FDCWD, system_path(from), AT_FDCWD, system_path(to), RENAME_NOREPLACE) == 0) return {};
  if (errno != EINVAL && errno != ENOSYS) return fail_system();
  // Some file systems can't do that in one step.
  if (link_info(to)) return fail_system(EEXIST);
  return rename_file(from, to);
}

Result<> remove_folder(const std::string& path) {
  if (::rmdir(system_path(path)) != 0) return fail_system();
  return {};
}

Result<> remove_file(const std::string& path) {
  if (::unlink(system_path(path)) != 0) return fail_system();
  return {};
}

Result<> remove_tree(const std::string& path) {
  std::error_code error;
  std::filesystem::remove_all(system_path(path), error);
  if (error) return fail_system(error.value());
  return {};
}

Result<OpenFile> regular_file(Descriptor file) {
  struct stat info;
  if (!file || ::fstat(file.get(), &info) != 0) return fail_system();
  TRY(require_regular(info.st_mode));
  return OpenFile{std::move(file), static_cast<uint64_t>(info.st_size)};
}

Result<OpenFile> open_file(const std::string& path) {
  return open_regular(path, O_RDONLY);
}

Result<OpenFile> open_file_to_append(const std::string& path) {
  return open_regular(path, O_RDWR | O_APPEND);
}

Result<> append_lines(const OpenFile& file, std::string_view lines) {
  std::string with_break;
  char last = '\n';
  if (file.size > 0) TRY(read_at(file.descriptor, file.size - 1, {&last, 1}));
  if (last != '\n') lines = with_break.append("\n").append(lines);
  size_t written = 0;
  while (written < lines.size()) {
    const ssize_t count = ::write(file.descriptor.get(), lines.data() + written, lines.size() - written);
    if (count >= 0) {
      written += count;
    } else if (errno != EINTR) {
      const Error error = system_error();
      take_back(file, written);
      return std::unexpected(error);
    }
  }
  return {};
}

Result<std::string> read_file(const std::string& path, size_t limit, const CancelToken& cancel) {
  const OpenFile file = TRY(open_file(path));
  return read_file(file, limit, cancel);
}

Result<std::string> read_file(const OpenFile& file, size_t limit, const CancelToken& cancel) {
  const auto refuse = [](size_t size) {
    return fail(ErrorKind::too_large, "File too large: {} bytes", size);
  };
  if (file.size > limit) return refuse(file.size);
  std::string content;
  content.reserve(file.size + 1);  // one more, to see the end
  while (content.size() <= limit) {
    if (cancel.cancelled()) return fail_cancelled();
    const ssize_t count = read_more(file.descriptor, content);
    if (count < 0) return fail_system();
    if (count == 0) return content;
  }
  return refuse(content.size());
}

Result<> write_new_file_synced(const std::string& path, std::string_view content, unsigned mode) {
  // Where the file system can do that, it gets its name when it is complete: a kill leaves nothing.
  Descriptor file(::open(system_path(parent_path(path)), O_WRONLY | O_TMPFILE | O_CLOEXEC, mode));
  const std::string unnamed = file ? fmt::format("/proc/self/fd/{}", file.get()) : "";
  if (!file) file = Descriptor(::open(system_path(path), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, mode));
  if (!file) return fail_system();
  auto written = write_all(file, content);
  if (written && ::fsync(file.get()) != 0) written = fail_system();
  if (!written && unnamed.empty()) ::unlink(system_path(path));
  if (!written || unnamed.empty()) return written;
  if (::linkat(AT_FDCWD, unnamed.c_str(), AT_FDCWD, system_path(path), AT_SYMLINK_FOLLOW) != 0)
    return fail_system();
  return {};
}

Result<> write_file(const std::string& path, std::string_view content, unsigned new_file_mode,
                    const CancelToken& cancel) {
  const std::string target = absolute_normalized_path(path);
  const std::string folder = parent_path(target);
  TRY(create_folders(folder, folder_mode(new_file_mode)));
  const auto old = TRY(file_to_replace(target));
  // The name is cut because the system allows 255 bytes.
  const std::string temporary =
      fmt::format("{}/.{}-{}.tmp", folder, file_name(target).substr(0, 200), random_uuid());
  const auto result = put_in_place(target, content, old, temporary, new_file_mode, [&]() -> Result<> {
    if (cancel.cancelled()) return fail_cancelled();
    return {};
  });
  if (result) return result;
  const ErrorKind kind = result.error().kind;
  if (old && (kind == ErrorKind::permission_denied || kind == ErrorKind::busy))
    return overwrite_file(target, content);
  return result;
}

Result<> replace_file(const std::string& path, std::string_view content, const ReplaceOptions& options,
                      const CancelToken& cancel) {
  const auto old = TRY(file_to_replace(path));
  if (!old) return fail_system(ENOENT);
  const std::string temporary = join_path(parent_path(path), std::string(options.temporary) + random_uuid());
  return put_in_place(path, content, old, temporary, secret_mode, [&]() -> Result<> {
    if (cancel.cancelled()) return fail_cancelled();
    return options.last_look ? options.last_look() : Result<>();
  });
}

Result<> append_file(const std::string& path, std::string_view bytes, unsigned new_file_mode) {
  TRY(create_folders(parent_path(path), folder_mode(new_file_mode)));
  const OpenFile file = TRY(open_regular(path, O_WRONLY | O_APPEND | O_CREAT, new_file_mode));
  return write_all(file.descriptor, bytes);
}

Result<> shorten_file(const std::string& path, uint64_t size) {
  const OpenFile file = TRY(open_regular(path, O_WRONLY));
  if (size > file.size) return fail("truncation cannot grow a file");
  if (::ftruncate(file.descriptor.get(), static_cast<off_t>(size)) != 0) return fail_system();
  return {};
}

}  // namespace corvid
