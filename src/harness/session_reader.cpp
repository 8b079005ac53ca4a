/*
 * Walks through a session file line by line and lends out each entry as parsed JSON. Opening reads
 * the header and passes the first line; each further step skips what is blank, filtered out or no
 * entry. An entry lives in memory that the next parse uses again, so a caller who keeps it must
 * copy it.
 */
#include "harness/session_reader.h"

#include <boost/json/monotonic_resource.hpp>

#include "base/log.h"
#include "os/line_reader.h"

namespace corvid {

struct SessionReader::State {
  State(LineReader lines, std::string path, SessionHeader header)
      : lines(std::move(lines)), path(std::move(path)), header(std::move(header)) {}

  LineReader lines;
  const std::string path;
  const SessionHeader header;

  // The entry lives in `memory`, which begins anew in the same buffer for each line.
  std::vector<unsigned char> buffer;
  // Must stand between buffer and entry: members are destroyed in reverse, so the entry goes
  // before its memory.
  std::optional<boost::json::monotonic_resource> memory;
  std::optional<Json> entry;

  bool parse_entry();
};

// False for what is no entry.
bool SessionReader::State::parse_entry() {
  // Has to go before its memory is set up anew.
  entry.reset();
  // An estimate, not a limit: beyond the buffer the resource takes heap memory. A line of 1000
  // bytes gets 65536, one of 20000 gets 80000.
  const size_t size = 4 * lines.line().size();
  if (buffer.size() < size) buffer.resize(std::max<size_t>(size, 64 << 10));
  memory.emplace(buffer.data(), buffer.size());
  auto value = parse_json(lines.line(), {.storage = &*memory});
  if (!value) {
    log_warn("corvid_core::session", "skipping invalid session line",
             {{"path", path}, {"error", value.error().message}});
    return false;
  }
  if (string_member(*value, "type") == "session") return false;
  entry.emplace(*std::move(value));
  return true;
}

SessionReader::SessionReader(std::unique_ptr<State> state) : state_(std::move(state)) {}
SessionReader::SessionReader(SessionReader&&) noexcept = default;
SessionReader::~SessionReader() = default;

Result<SessionReader> SessionReader::open(const std::string& path) {
  auto header = TRY(read_session_header(path));
  auto state = std::make_unique<State>(LineReader(TRY(open_file(path))), path, std::move(header));
  TRY(state->lines.next());
  return SessionReader(std::move(state));
}

const SessionHeader& SessionReader::header() const {
  return state_->header;
}

Result<const Json*> SessionReader::next(std::string_view containing) {
  State& state = *state_;
  while (TRY(state.lines.next())) {
    const std::string_view line = state.lines.line();
    // A plain text search, so a hit may lie in any field; an empty text fits each line.
    if (line.find_first_not_of(" \t\r") == line.npos || !line.contains(containing)) continue;
    if (state.parse_entry()) return &*state.entry;
  }
  return nullptr;
}

uint64_t SessionReader::offset() const {
  return state_->lines.offset();
}
std::string_view SessionReader::line() const {
  return state_->lines.line();
}

Result<std::optional<Json>> find_session_entry(const std::string& path, std::string_view id) {
  // The id may also occur as another entry's parent, so the field itself is compared. The copy
  // gets default storage because the reader's memory ends here.
  auto reader = TRY(SessionReader::open(path));
  while (const Json* entry = TRY(reader.next(id)))
    if (string_member(*entry, "id") == id) return Json(*entry, boost::json::storage_ptr());
  return std::nullopt;
}

}  // namespace corvid
