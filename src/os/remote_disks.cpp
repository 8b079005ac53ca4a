#include "os/remote_disks.h"

#include <sched.h>
#include <sys/vfs.h>
#include <unistd.h>

#include <array>
#include <memory>
#include <system_error>
#include <thread>

#include "base/guarded.h"
#include "base/text.h"
#include "os/path.h"

namespace corvid {
namespace {

using namespace std::chrono_literals;

constexpr auto patience = 3s;            // disks that sleep need some time
constexpr auto little_patience = 700ms;  // for those beside which others have something to show
constexpr auto great_patience = 10s;     // for the machine's own

bool is_remote(std::string_view type) {
  constexpr std::array types{"nfs", "nfs4", "cifs", "smb3", "9p", "ceph", "afs", "lustre"};
  return type.starts_with("fuse") || std::ranges::count(types, type) > 0;
}

/// The table writes blanks and backslashes as "\040".
std::string read_escapes(std::string_view text) {
  std::string plain;
  for (size_t i = 0; i < text.size(); ++i) {
    if (text[i] != '\\' || i + 3 >= text.size()) {
      plain += text[i];
      continue;
    }
    plain += static_cast<char>((text[i + 1] - '0') * 64 + (text[i + 2] - '0') * 8 + text[i + 3] - '0');
    i += 3;
  }
  return plain;
}

/// Waits as long as the disk does. A thread that waits there outlives the program when that is killed, and
/// would keep its port and its files open: this one has none.
void ask_disk(const std::string& place) {
  struct statfs about;
  const auto ask = [&] { ::statfs(place.c_str(), &about); };  // an error is an answer too
  try {
    std::thread([&] {
      if (::unshare(CLONE_FILES) == 0) ::close_range(0, ~0U, 0);
      ask();
    }).join();
  } catch (const std::system_error&) {  // the system has no thread left
    ask();
  }
}

/// Those that say nothing in that time. All are asked at once.
std::set<std::string> silent_among(const std::set<std::string>& places, std::chrono::milliseconds patience,
                                   const CancelToken& cancel) {
  const auto answered = std::make_shared<Guarded<std::set<std::string>>>();
  const auto ask = [answered](const std::string& place, const CancelToken&) {
    ask_disk(place);
    answered->with([&](std::set<std::string>& known) { known.insert(place); });
  };
  look_at_folders(places, ask, cancel, patience);
  std::set<std::string> silent = places;
  answered->with([&](const std::set<std::string>& known) {
    for (const std::string& place : known) silent.erase(place);
  });
  return silent;
}

}  // namespace

// A line: 36 35 98:0 /mnt1 /mnt2 rw,noatime master:1 - ext3 /dev/root rw,errors=continue
RemoteDisks::RemoteDisks() {
  const std::string table = read_file("/proc/self/mountinfo").value_or("");
  for (const std::string_view line : split(std::string_view(table), '\n')) {
    const size_t mark = line.find(" - ");
    if (mark == line.npos || !is_remote(line.substr(mark + 3, line.find(' ', mark + 3) - mark - 3))) continue;
    places_.insert(read_escapes(split(line, ' ')[4]));
  }
}

bool RemoteDisks::answer(const std::string& path, const CancelToken& cancel) const {
  return answer_within(patience, path, cancel);
}

bool RemoteDisks::answer_within(std::chrono::milliseconds time, const std::string& path,
                                const CancelToken& cancel) const {
  if (places_.empty()) return true;
  const std::string place = absolute_normalized_path(path, places_);
  return !places_.contains(place) || silent_among({place}, time, cancel).empty();
}

bool RemoteDisks::answer(const std::string& folder, const FolderEntry& entry) const {
  if (places_.empty() || entry.kind == FileKind::file) return true;
  const std::string path = join_path(folder, entry.name);
  return (entry.kind != FileKind::link && !places_.contains(path)) || answer_within(little_patience, path);
}

std::set<std::string> RemoteDisks::silent_below(const std::string& folder) const {
  std::set<std::string> inside = places_, silent;
  std::erase_if(inside, [&](const std::string& place) { return !path_below(place, folder); });
  for (const std::string& place : silent_among(inside, little_patience, CancelToken::none()))
    silent.emplace(*path_below(place, folder));
  return silent;
}

void RemoteDisks::look_at(const std::set<std::string>& folders, const FolderLook& look,
                          const CancelToken& cancel) const {
  std::set<std::string> own = folders, remote;
  if (!places_.empty())
    for (const std::string& folder : folders)
      if (places_.contains(absolute_normalized_path(folder, places_))) remote.insert(own.extract(folder));
  look_at_folders(own, look, cancel, great_patience);
  look_at_folders(remote, look, cancel, little_patience);
}

Result<> expect_disk_to_answer(const std::string& path, const CancelToken& cancel) {
  if (RemoteDisks().answer(path, cancel)) return {};
  if (cancel.cancelled()) return fail_cancelled();
  return fail(ErrorKind::timed_out, "The disk doesn't answer");
}

}  // namespace corvid
