// Reads the entries of a session file in one pass, in memory that is used again for each.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "base/json.h"
#include "harness/session/file.h"

namespace corvid {

/// `auto reader = TRY(SessionReader::open(path)); while (const Json* entry = TRY(reader.next())) ...`
class SessionReader {
 public:
  /// Fails where there is no session header. With `offset`, where a line must begin, it goes on there.
  static Result<SessionReader> open(const std::string& path, uint64_t offset = 0);
  SessionReader(SessionReader&&) noexcept;
  ~SessionReader();

  const SessionHeader& header() const;

  /// The next entry, null at the end; valid until the next call. Damaged lines are logged and
  /// passed over, further headers silently. With `containing`, other lines aren't even parsed.
  Result<const Json*> next(std::string_view containing = {});

  /// Where the line of that entry begins in the file, and the line without its end.
  uint64_t offset() const;
  std::string_view line() const;
  /// A line that was read before, by its place.
  Result<std::string> read_again(uint64_t offset, size_t size) const;

 private:
  struct State;
  explicit SessionReader(std::unique_ptr<State> state);
  std::unique_ptr<State> state_;
};

/// The entry of that id; nothing when there is none.
Result<std::optional<Json>> find_session_entry(const std::string& path, std::string_view id);

/// The lines from the root to an entry, as they stand in the file. Without one, or for an unknown one, to
/// the last. `on_entry` sees every entry of the file meanwhile.
Result<std::string> read_branch_lines(const std::string& path, const std::optional<std::string>& leaf_id = {},
                                      const std::function<void(const Json&)>& on_entry = {});

}  // namespace corvid
