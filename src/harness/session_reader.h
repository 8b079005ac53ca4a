// Reads the entries of a session file in one pass, in memory that is used again for each.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "base/json.h"
#include "harness/session_file.h"

namespace corvid {

/// `auto reader = TRY(SessionReader::open(path)); while (const Json* entry = TRY(reader.next())) ...`
class SessionReader {
 public:
  /// Fails where there is no session header.
  static Result<SessionReader> open(const std::string& path);
  SessionReader(SessionReader&&) noexcept;
  ~SessionReader();

  const SessionHeader& header() const;

  /// The next entry, null at the end; valid until the next call. Damaged lines are logged and
  /// passed over, further headers silently. With `containing`, other lines aren't even parsed.
  Result<const Json*> next(std::string_view containing = {});

  /// Where the line of that entry begins in the file, and the line without its end.
  uint64_t offset() const;
  std::string_view line() const;

 private:
  struct State;
  explicit SessionReader(std::unique_ptr<State> state);
  std::unique_ptr<State> state_;
};

/// The entry of that id; nothing when there is none.
Result<std::optional<Json>> find_session_entry(const std::string& path, std::string_view id);

/// The lines from the root to the last entry, as they stand in the file.
Result<std::string> read_branch_lines(const std::string& path);

}  // namespace corvid
