// Reads the entries of a session file in one pass, in memory that is used again for each.
#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "base/json.h"
#include "harness/session/file.h"
#include "os/file.h"

namespace corvid {

/// By the ids of damaged entries, what stands before them and isn't damaged.
using LostEntries = std::map<std::string, std::string, std::less<>>;

/// Where the reading of a file has ended, to go on from there when it has grown.
struct SessionBookmark {
  std::string session_id;
  // The last entry's line.
  uint64_t offset = 0;
  size_t size = 0;
  size_t hash = 0;
  LostEntries lost_entries = {};
};

/// `auto reader = TRY(SessionReader::open(path)); while (const Json* entry = TRY(reader.next())) ...`
class SessionReader {
 public:
  /// Fails where there is no session header. With `offset`, where a line must begin, it goes on there. With
  /// `keys`, no other members are read, at any depth.
  static Result<SessionReader> open(const std::string& path, uint64_t offset = 0,
                                    std::span<const std::string_view> keys = {});
  SessionReader(SessionReader&&) noexcept;
  ~SessionReader();

  const SessionHeader& header() const;

  /// The next entry, null at the end; valid until the next call. Damaged lines are logged and passed over,
  /// and an entry that names one names the one before it instead. Further headers are passed over silently.
  /// With `containing`, other lines aren't even parsed.
  Result<const Json*> next(std::string_view containing = {});

  /// For whoever takes all that is left: in a long file, other threads parse ahead from now on.
  void read_ahead();

  /// Where the line of that entry begins in the file, and the line without its end.
  uint64_t offset() const;
  std::string_view line() const;
  /// Whether the line names a damaged entry, so that a copy has to write the entry anew.
  bool names_damaged() const;
  /// Behind the last entry that `next` has given or passed over.
  SessionBookmark bookmark() const;
  /// A reader that goes on there; nothing when that entry doesn't stand there any more.
  static std::optional<SessionReader> resume(const std::string& path, const SessionBookmark& bookmark,
                                             std::span<const std::string_view> keys = {});

  /// The file, to read lines again by their places. Nothing more can be read with this.
  OpenFile take_file() &&;

 private:
  struct State;
  explicit SessionReader(std::unique_ptr<State> state);
  std::unique_ptr<State> state_;
};

/// A line that was read before.
Result<std::string> read_session_line(const OpenFile& file, uint64_t offset, size_t size);

/// The lines from the root to an entry, as they stand in the file unless they name a damaged one. Without an
/// entry, or for an unknown one, to the last. `on_entry` sees every entry of the file meanwhile.
Result<std::string> read_branch_lines(const std::string& path, const std::optional<std::string>& leaf_id = {},
                                      const std::function<void(const Json&)>& on_entry = {});

}  // namespace corvid
