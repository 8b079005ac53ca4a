#include "core/git/submodules.h"

#include "base/text.h"
#include "os/file.h"
#include "os/path.h"

namespace corvid {
namespace {

using namespace std::string_view_literals;

/// Quick to tell, while git takes long to list them.
bool may_have_submodules(const std::string& index) {
  const auto file = open_file(index);
  if (!file) return file.error().kind != ErrorKind::not_found;
  std::string window(1 << 20, '\0');  // a project may bring an index of any size
  bool anywhere = false;
  for (uint64_t begin = 0; begin < file->size; begin += window.size() - 8) {
    const auto size = read_at(file->descriptor, begin, window);
    if (!size) return true;
    const std::string_view content(window.data(), *size);
    // Each entry has its file's mode, and theirs is a special one. Up to the third version of the format,
    // modes stand at every eighth place.
    if (begin == 0) anywhere = content.starts_with("DIRC\0\0\0\4"sv);
    for (size_t at = content.find('\xe0', 2); at != content.npos; at = content.find('\xe0', at + 1))
      if (content.substr(at - 2, 4) == "\0\0\xe0\0"sv && (anywhere || at % 8 == 6)) return true;
    // Entries may also stand in a second file, or one for a whole folder.
    if (content.contains("sdir\0\0\0\0"sv)) return true;
  }
  return std::ranges::any_of(list_folder(parent_path(index)).value_or(std::vector<FolderEntry>()),
                             [](const auto& entry) { return entry.name.starts_with("sharedindex."); });
}

}  // namespace

Result<std::vector<std::string>> find_submodules(const std::string& folder, const GitQuestion& ask) {
  const auto ask_for_path = [&](const std::vector<std::string>& question) {
    auto path = ask(folder, question);
    if (path && path->ends_with('\n')) path->pop_back();
    return path;
  };
  std::vector<std::string> submodules;
  auto answer = ask_for_path({"rev-parse", "--git-path", "index"});
  // Without a repository there are none. If git fails otherwise, nobody knows.
  if (!answer && answer.error().message.contains("not a git repository")) return submodules;
  const std::string index = TRY(std::move(answer));
  if (!may_have_submodules(join_path(folder, index))) return submodules;
  const std::string top = TRY(ask_for_path({"rev-parse", "--show-toplevel"}));
  const std::string entries = TRY(ask(top, {"ls-files", "--stage", "-z"}));
  for (const std::string_view entry : split(entries, '\0')) {
    if (!entry.starts_with("160000 ")) continue;
    std::string place = join_path(top, entry.substr(entry.find('\t') + 1));
    if (exists(join_path(place, ".git"))) submodules.push_back(std::move(place));
  }
  return submodules;
}

}  // namespace corvid
