/*
 * Finds the kept outputs in the temporary folder by the shape of their names and removes the old
 * or excess ones. An output is a random-named folder that holds one random-named log, and the path
 * check and the tidying share the same name tests. Removal takes the whole folder, so the listing
 * passes over one that holds more than that log.
 */
#include "tools/kept_outputs.h"

#include <algorithm>
#include <vector>

#include "base/text.h"
#include "os/file.h"
#include "os/path.h"

namespace corvid {
namespace {

constexpr int64_t oldest_ms = 7 * 24 * 60 * 60 * 1000;

/// As create_temp_file names them.
bool is_random_name(std::string_view name, std::string_view prefix, std::string_view suffix) {
  // The last test also holds without a suffix, as npos is above 32; with `.log` the search stops
  // at the dot, at 32.
  return skip_prefix(name, prefix) && name.size() == 32 + suffix.size() && name.ends_with(suffix) &&
         name.find_first_not_of("0123456789abcdef") >= 32;
}

bool is_output_folder(std::string_view name) {
  return is_random_name(name, "tmp-", "");
}

bool is_output_name(std::string_view name) {
  return is_random_name(name, kept_output_prefix, kept_output_suffix);
}

struct KeptOutput {
  std::string folder;
  int64_t modified_ms;
  uint64_t size;
};

std::vector<KeptOutput> list_kept_outputs(const CancelToken& cancel) {
  std::vector<KeptOutput> outputs;
  const std::string place = temporary_directory();
  for (const FolderEntry& entry : list_folder(place).value_or(std::vector<FolderEntry>())) {
    if (cancel.cancelled()) return {};
    if (entry.kind != FileKind::folder || !is_output_folder(entry.name)) continue;
    const std::string folder = join_path(place, entry.name);
    const auto files = list_folder(folder);  // fails for those of others
    if (!files || files->size() != 1 || !is_output_name(files->front().name)) continue;
    if (const auto info = link_info(join_path(folder, files->front().name)))
      outputs.push_back({folder, info->modified_ms, info->size});
  }
  return outputs;
}

}  // namespace

bool is_kept_output(std::string_view place) {
  const std::string folder = parent_path(place);
  return is_output_name(file_name(place)) && is_output_folder(file_name(folder)) &&
         parent_path(folder) == absolute_normalized_path(temporary_directory());
}

void tidy_kept_outputs(int64_t now_ms, const CancelToken& cancel, uint64_t most_bytes) {
  std::vector<KeptOutput> outputs = list_kept_outputs(cancel);
  std::ranges::sort(outputs, std::greater(), &KeptOutput::modified_ms);
  uint64_t bytes = 0;
  for (const KeptOutput& output : outputs) {
    if (cancel.cancelled()) return;
    // Removed outputs count as well, so once the limit is passed all older ones go: sizes 4, 7 and
    // 1, newest first, under a limit of 10 sum to 4, 11 and 12, and only the first can stay.
    bytes += output.size;
    if (bytes > most_bytes || output.modified_ms < now_ms - oldest_ms) (void)remove_tree(output.folder);
  }
}

}  // namespace corvid
