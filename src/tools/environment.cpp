#include "tools/environment.h"

#include <filesystem>

#include "base/ids.h"
#include "base/text.h"
#include "os/path.h"
#include "os/remote_disks.h"
#include "tools/kept_outputs.h"

namespace corvid {

HarnessEnv::HarnessEnv(std::string base_dir, const AllowedRoots& roots)
    : base_dir_(std::move(base_dir)), roots_(roots) {}

FsResult<std::string> HarnessEnv::resolve_path(const std::string& path, const CancelToken& cancel) const {
  if (cancel.cancelled()) return fail_aborted(path);
  const std::string expanded = expand_tilde(path);
  std::string_view text = expanded;
  if (constexpr std::string_view scheme = "file://"; text.starts_with(scheme))
    text.remove_prefix(scheme.size());
  return normalize_path_lexically(join_path(base_dir_, text));
}

FsResult<std::string> HarnessEnv::reach(const std::string& path, const CancelToken& cancel, RootUse use,
                                        LastLink last_link) const {
  std::string resolved = TRY(resolve_path(path, cancel));
  TRY(at_path(expect_disk_to_answer(resolved, cancel), resolved));
  const std::string place =
      last_link == LastLink::followed
          ? absolute_normalized_path(resolved)
          : join_path(absolute_normalized_path(parent_path(resolved)), file_name(resolved));
  if (place_within_allowed_roots(roots_, place, use) || place_within_allowed_roots(temporary_, place) ||
      (use == RootUse::read && is_kept_output(place)))
    return resolved;
  return std::unexpected(FsError{"path is outside the allowed roots", path, ErrorKind::permission_denied});
}

FsResult<OpenFile> HarnessEnv::open_file(const std::string& path, const CancelToken& cancel) const {
  const std::string target = TRY(reach(path, cancel, RootUse::read));
  return at_path(corvid::open_file(target), target);
}

FsResult<std::string> HarnessEnv::read_file_bytes(const std::string& path, const CancelToken& cancel) const {
  const std::string target = TRY(reach(path, cancel, RootUse::read));
  return at_path(read_file(target, usual_read_limit, cancel), target);
}

FsResult<std::string> HarnessEnv::read_text_file(const std::string& path, const CancelToken& cancel) const {
  const std::string target = TRY(reach(path, cancel, RootUse::read));
  std::string text = TRY(at_path(read_file(target, usual_read_limit, cancel), target));
  const size_t valid = valid_utf8_length(text);
  if (valid == text.size()) return text;
  return std::unexpected(
      FsError{fmt::format("invalid utf-8: bad sequence at byte {}", valid), target, ErrorKind::invalid});
}

FsResult<std::vector<std::string>> HarnessEnv::read_file_lines(const std::string& path,
                                                               std::optional<size_t> limit,
                                                               const CancelToken& cancel) const {
  std::vector<std::string> lines;
  if (limit == 0) return lines;
  const std::string text = TRY(read_text_file(path, cancel));
  for (const std::string_view line : split(text, '\n')) {
    if (lines.size() == limit) return lines;
    lines.emplace_back(line);
  }
  if (text.ends_with('\n')) lines.pop_back();
  return lines;
}

FsResult<> HarnessEnv::write_file(const std::string& path, std::string_view content,
                                  const CancelToken& cancel) const {
  const std::string target = TRY(reach(path, cancel, RootUse::write));
  return at_path(corvid::write_file(target, content, usual_mode, cancel), target);
}

FsResult<> HarnessEnv::append_file(const std::string& path, std::string_view content,
                                   const CancelToken& cancel) const {
  const std::string target = TRY(reach(path, cancel, RootUse::write));
  const unsigned mode = path_within_allowed_roots(temporary_, target) ? secret_mode : usual_mode;
  return at_path(corvid::append_file(target, content, mode), target);
}

FsResult<> HarnessEnv::truncate_file(const std::string& path, uint64_t size,
                                     const CancelToken& cancel) const {
  const std::string target = TRY(reach(path, cancel, RootUse::write));
  return at_path(shorten_file(target, size), target);
}

FsResult<FileInfo> HarnessEnv::stat_path(const std::string& path, const CancelToken& cancel) const {
  if (const auto target = reach(path, cancel, RootUse::read, LastLink::kept))
    return at_path(link_info(*target), *target);
  const std::string target = TRY(reach(path, cancel, RootUse::read));
  return at_path(file_info(target), target);
}

FsResult<bool> HarnessEnv::path_exists(const std::string& path, const CancelToken& cancel) const {
  const auto info = stat_path(path, cancel);
  if (!info && info.error().kind != ErrorKind::not_found) return std::unexpected(info.error());
  return info.has_value();
}

FsResult<> HarnessEnv::rename_path(const std::string& from, const std::string& to,
                                   const CancelToken& cancel) const {
  const std::string source = TRY(reach(from, cancel, RootUse::write, LastLink::kept));
  const std::string target = TRY(reach(to, cancel, RootUse::write, LastLink::kept));
  return at_path(rename_file(source, target), source);
}

FsResult<> HarnessEnv::remove_path(const std::string& path, const RemoveOptions& options,
                                   const CancelToken& cancel) const {
  const std::string target = TRY(reach(path, cancel, RootUse::write, LastLink::kept));
  const auto info = at_path(link_info(target), target);
  if (!info) {
    if (options.force && info.error().kind == ErrorKind::not_found) return {};
    return std::unexpected(info.error());
  }
  if (options.recursive) return at_path(remove_tree(target), target);
  return at_path(info->kind == FileKind::folder ? remove_folder(target) : remove_file(target), target);
}

FsResult<std::vector<FolderEntry>> HarnessEnv::list_dir(const std::string& path,
                                                        const CancelToken& cancel) const {
  const std::string target = TRY(reach(path, cancel, RootUse::read));
  return at_path(list_folder(target), target);
}

FsResult<FolderTree> HarnessEnv::open_tree(const std::string& path, const CancelToken& cancel) const {
  const std::string target = TRY(reach(path, cancel, RootUse::read));
  return at_path(FolderTree::open(target), target);
}

FsResult<std::string> HarnessEnv::canonicalize_path(const std::string& path,
                                                    const CancelToken& cancel) const {
  const std::string target = TRY(reach(path, cancel, RootUse::read));
  return at_path(canonical_path(target), target);
}

FsResult<> HarnessEnv::create_dir(const std::string& path, const CreateOptions& options,
                                  const CancelToken& cancel) const {
  const std::string target = TRY(reach(path, cancel, RootUse::write));
  return at_path(options.recursive ? create_folders(target) : create_folder(target), target);
}

FsResult<std::string> HarnessEnv::create_temp_dir(const CancelToken& cancel, std::string_view prefix) {
  if (cancel.cancelled()) return fail_aborted();
  std::string path = join_path(temporary_directory(), fmt::format("{}{}", prefix, random_hex(32)));
  TRY(at_path(create_folder(path, 0700), path));
  add_allowed_root(temporary_, path);
  return path;
}

FsResult<std::string> HarnessEnv::create_temp_file(std::string_view prefix, std::string_view suffix,
                                                   const CancelToken& cancel) {
  const std::string folder = TRY(create_temp_dir(cancel));
  std::string path = join_path(folder, fmt::format("{}{}{}", prefix, random_hex(32), suffix));
  TRY(append_file(path, "", cancel));
  return path;
}

}  // namespace corvid
