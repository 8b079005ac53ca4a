#include "os/file_claim.h"

#include <fcntl.h>
#include <sys/file.h>

#include <set>

#include "base/guarded.h"
#include "os/path.h"

namespace corvid {
namespace {

using namespace std::chrono_literals;

// The descriptors of all claims.
Guarded<std::set<int>>& taken() {
  static auto* taken = new Guarded<std::set<int>>;  // threads may work until the very end
  return *taken;
}

}  // namespace

Result<FileClaim> FileClaim::take(const std::string& path, std::chrono::milliseconds patience,
                                  const CancelToken& cancel) {
  Descriptor file(::open(system_path(path), O_RDONLY | O_CLOEXEC | O_NONBLOCK));
  if (!file) return FileClaim(Descriptor());
  // Nothing tells when another lets go.
  const auto until = std::chrono::steady_clock::now() + patience;
  while (::flock(file.get(), LOCK_EX | LOCK_NB) != 0) {
    if (errno == EINTR) continue;
    if (errno != EWOULDBLOCK) return FileClaim(Descriptor());
    if (std::chrono::steady_clock::now() >= until) return fail(ErrorKind::busy, "{} is in use", path);
    if (!cancel.sleep_for(10ms)) return fail_cancelled();
  }
  taken().with([&](auto& all) { all.insert(file.get()); });
  return FileClaim(std::move(file));
}

FileClaim::~FileClaim() {
  if (!file_) return;
  taken().with([&](auto& all) { all.erase(file_.get()); });
  // A child that is just being started may have the descriptor a moment longer.
  ::flock(file_.get(), LOCK_UN);
}

void FileClaim::release_all() {
  taken().with([](auto& all) {
    for (const int file : all) ::flock(file, LOCK_UN);
  });
}

}  // namespace corvid
