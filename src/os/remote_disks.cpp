#include "os/remote_disks.h"

#include <sched.h>
#include <sys/vfs.h>
#include <unistd.h>

#include <array>
#include <atomic>
#include <deque>
#include <memory>
#include <system_error>
#include <thread>

#include "base/text.h"
#include "os/path.h"
#include "os/patient_look.h"

namespace corvid {
namespace {

using namespace std::chrono_literals;

constexpr auto patience = 3s;            // disks that sleep need some time
constexpr auto little_patience = 700ms;  // for those beside which others have something to show
constexpr int most_links = 40;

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

/// Where a path first comes to one of the places. Asks nothing that lies there.
std::optional<std::string> first_place_on(const std::string& path, const std::set<std::string>& places) {
  const std::string whole = absolute_path(path);
  const auto names = split(std::string_view(whole), '/');
  std::deque<std::string> rest(names.begin(), names.end());
  std::string here = "/";
  for (int links = 0; !rest.empty();) {
    const std::string name = std::move(rest.front());
    rest.pop_front();
    if (name.empty() || name == ".") continue;
    const std::string next = name == ".." ? parent_path(here) : join_path(here, name);
    if (places.contains(next)) return next;
    const auto link = read_link(next);
    if (!link) {
      here = next;
      continue;
    }
    if (++links > most_links) return std::nullopt;
    if (link->starts_with('/')) here = "/";
    const auto steps = split(std::string_view(*link), '/');
    rest.insert(rest.begin(), steps.begin(), steps.end());
  }
  return std::nullopt;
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

bool disk_answers(const std::string& place, std::chrono::milliseconds patience,
                  const CancelToken& cancel = CancelToken::none()) {
  const auto answered = std::make_shared<std::atomic<bool>>(false);
  const auto ask = [answered](const std::string& place, const CancelToken&) {
    ask_disk(place);
    *answered = true;
  };
  look_at_folders({place}, ask, cancel, patience);
  return *answered;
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
  const auto place = first_place_on(path, places_);
  return !place || disk_answers(*place, time, cancel);
}

bool RemoteDisks::answer(const std::string& folder, const FolderEntry& entry) const {
  if (places_.empty() || entry.kind == FileKind::file) return true;
  const std::string path = join_path(folder, entry.name);
  return (entry.kind != FileKind::link && !places_.contains(path)) || answer_within(little_patience, path);
}

std::set<std::string> RemoteDisks::silent_below(const std::string& folder) const {
  std::set<std::string> silent;
  for (const std::string& place : places_)
    if (const auto below = path_below(place, folder); below && !disk_answers(place, little_patience))
      silent.emplace(*below);
  return silent;
}

Result<> expect_disk_to_answer(const std::string& path, const CancelToken& cancel) {
  if (RemoteDisks().answer(path, cancel)) return {};
  if (cancel.cancelled()) return fail_cancelled();
  return fail(ErrorKind::timed_out, "The disk doesn't answer");
}

}  // namespace corvid
