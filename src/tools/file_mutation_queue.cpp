#include "tools/file_mutation_queue.h"

#include "os/path.h"
#include "os/remote_disks.h"

namespace corvid {

FsResult<FileTurn> take_file_turn(const std::string& path, const CancelToken& cancel) {
  TRY(at_path(expect_disk_to_answer(path, cancel), path));
  static Turns turns;
  auto turn = turns.take(absolute_normalized_path(path), cancel);
  if (!turn) return std::unexpected(FsError{"Operation aborted", "", ErrorKind::cancelled});
  return *std::move(turn);
}

}  // namespace corvid
