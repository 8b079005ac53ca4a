#include "harness/session/reader.h"

#include <cstring>
#include <ranges>

#include "base/json_scratch.h"
#include "base/log.h"
#include "os/line_reader.h"

namespace corvid {

struct SessionReader::State {
  State(LineReader lines, std::string path, SessionHeader header, std::span<const std::string_view> keys)
      : lines(std::move(lines)),
        path(std::move(path)),
        header(std::move(header)),
        scratch(max_line_depth, keys) {}

  LineReader lines;
  const std::string path;
  const SessionHeader header;

  JsonScratch scratch;

  std::string_view line;                        // usually the whole of lines.line()
  std::vector<std::string_view> further_parts;  // of the same line, the next one last
  // The parents of damaged entries: those that follow one go on there, instead of losing all before it.
  std::map<std::string, std::string, std::less<>> lost_entries;
  // Where the damaged ones right before the last entry begin.
  std::optional<uint64_t> lost_offset;

  // The last entry's line.
  uint64_t last_offset = 0;
  size_t last_size = 0;

  uint64_t offset() const { return lines.offset() + (line.data() - lines.line().data()); }
  Result<bool> next_line();
  const Json* parse_entry();
  void pass_over(const Error& error);
  void bridge_lost_parents(Json& entry) const;
};

Result<bool> SessionReader::State::next_line() {
  if (further_parts.empty()) {
    if (!TRY(lines.next())) return false;
    line = lines.line();
  } else {
    line = further_parts.back();
    further_parts.pop_back();
  }
  return true;
}

// Null for what is no entry.
const Json* SessionReader::State::parse_entry() {
  const auto value = scratch.parse(line);
  if (!value) {
    pass_over(value.error());
    return nullptr;
  }
  if (!lost_entries.empty()) bridge_lost_parents(**value);
  return string_member(**value, "type") == "session" ? nullptr : *value;
}

namespace {

/// The value of the first such member in what can't be read as a whole; nothing when it isn't there.
std::optional<std::string_view> find_text_member(std::string_view json, std::string_view key) {
  const size_t begin = json.find(key);
  if (begin == json.npos) return std::nullopt;
  json = json.substr(begin + key.size());
  json = json.substr(std::min(json.find_first_not_of(": "), json.size()));
  const size_t end = json.find('"', 1);
  return json.starts_with('"') && end != json.npos ? std::optional(json.substr(1, end - 1)) : std::nullopt;
}

}  // namespace

void SessionReader::State::pass_over(const Error& error) {
  const auto parts = split_joined_entries(line);
  if (parts.size() > 1) {
    further_parts.assign(parts.rbegin(), parts.rend());
    return;
  }
  log_warn("corvid_core::session", "skipping invalid session line",
           {{"path", path}, {"error", error.message}});
  if (!lost_offset) lost_offset = offset();
  const auto id = find_text_member(line, R"("id")"), parent_id = find_text_member(line, R"("parentId")");
  if (id && parent_id) lost_entries.insert_or_assign(std::string(*id), std::string(*parent_id));
}

void SessionReader::State::bridge_lost_parents(Json& entry) const {
  for (size_t steps = 0; steps < lost_entries.size(); ++steps) {
    const auto parent_id = string_member(entry, "parentId");
    const auto lost = parent_id ? lost_entries.find(*parent_id) : lost_entries.end();
    if (lost == lost_entries.end()) return;
    entry.get_object()["parentId"] = lost->second;
  }
}

SessionReader::SessionReader(std::unique_ptr<State> state) : state_(std::move(state)) {}
SessionReader::SessionReader(SessionReader&&) noexcept = default;
SessionReader::~SessionReader() = default;

Result<SessionReader> SessionReader::open(const std::string& path, uint64_t offset,
                                          std::span<const std::string_view> keys) {
  auto header = TRY(read_session_header(path));
  auto file = TRY(open_file(path));
  auto state = std::make_unique<State>(LineReader(std::move(file), offset), path, std::move(header), keys);
  if (offset == 0) TRY(state->lines.next());
  return SessionReader(std::move(state));
}

const SessionHeader& SessionReader::header() const {
  return state_->header;
}

Result<const Json*> SessionReader::next(std::string_view containing) {
  State& state = *state_;
  state.lost_offset.reset();
  while (TRY(state.next_line())) {
    const std::string_view line = state.line;
    if (line.find_first_not_of(" \t\r") == line.npos) continue;
    // Many times faster than string_view::contains.
    const bool is_wanted =
        containing.empty() || memmem(line.data(), line.size(), containing.data(), containing.size());
    const Json* entry = is_wanted ? state.parse_entry() : nullptr;
    if (is_wanted && !entry) continue;
    state.last_offset = state.offset();
    state.last_size = line.size();
    if (entry) return entry;
  }
  return nullptr;
}

uint64_t SessionReader::offset() const {
  return state_->offset();
}
uint64_t SessionReader::offset_with_damaged() const {
  return state_->lost_offset.value_or(state_->offset());
}
std::string_view SessionReader::line() const {
  return state_->line;
}

SessionBookmark SessionReader::bookmark() const {
  const State& state = *state_;
  const auto line = read_session_line(state.lines.file(), state.last_offset, state.last_size);
  if (!line || line->empty()) return {};
  return {state.header.id, state.last_offset, state.last_size, std::hash<std::string>()(*line)};
}

std::optional<SessionReader> SessionReader::resume(const std::string& path, const SessionBookmark& bookmark,
                                                   std::span<const std::string_view> keys) {
  if (bookmark.size == 0) return std::nullopt;
  auto reader = open(path, bookmark.offset, keys);
  if (!reader || reader->header().id != bookmark.session_id) return std::nullopt;
  const auto last = reader->next();
  if (!last || !*last || reader->offset() != bookmark.offset ||
      std::hash<std::string_view>()(reader->line()) != bookmark.hash)
    return std::nullopt;
  return *std::move(reader);
}

OpenFile SessionReader::take_file() && {
  return state_->lines.take_file();
}

Result<std::string> read_session_line(const OpenFile& file, uint64_t offset, size_t size) {
  std::string line(size, '\0');
  line.resize(TRY(read_at(file.descriptor, offset, line)));
  return line;
}

namespace {

/// Of an entry's line.
struct Place {
  uint64_t offset;
  size_t size;
  std::optional<std::string> parent_id;
};

/// The last place's line first. Those that follow one another in the file are read together.
Result<std::string> read_lines(const std::string& path, const std::vector<Place>& places) {
  size_t size = 0;
  for (const Place& place : places) size += place.size + 1;
  std::string lines(size, '\n');
  const auto file = TRY(open_file(path));
  size_t start = 0;
  for (auto place = places.rbegin(); place != places.rend();) {
    const uint64_t offset = place->offset;
    uint64_t end = offset;
    for (; place != places.rend() && place->offset == end; ++place) end += place->size + 1;
    // Without the last line's end, which the file may lack.
    TRY(read_at(file.descriptor, offset, {lines.data() + start, end - offset - 1}));
    start += end - offset;
  }
  return lines;
}

}  // namespace

Result<std::string> read_branch_lines(const std::string& path, const std::optional<std::string>& leaf_id,
                                      const std::function<void(const Json&)>& on_entry) {
  std::unordered_map<std::string, Place> places;
  std::optional<std::string> id;  // of the last entry that has one
  std::optional<Place> nameless;  // the last entry, if it has none but follows another
  auto reader = TRY(SessionReader::open(path));
  while (const Json* entry = TRY(reader.next())) {
    const auto text_of = [&](std::string_view key) {
      return string_member(*entry, key).transform([](std::string_view text) { return std::string(text); });
    };
    if (on_entry) on_entry(*entry);
    const uint64_t begin = reader.offset_with_damaged();
    Place place{begin, reader.offset() - begin + reader.line().size(), text_of("parentId")};
    if (auto own_id = text_of("id")) {
      nameless.reset();
      id = *own_id;
      places.insert_or_assign(*std::move(own_id), std::move(place));
    } else if (place.parent_id) {
      nameless = std::move(place);
    }
  }

  std::vector<Place> branch;
  if (leaf_id && places.contains(*leaf_id)) {
    id = leaf_id;
  } else if (nameless) {
    id = nameless->parent_id;
    branch.push_back(*std::move(nameless));
  }
  // Each entry is taken once, so that parents in a circle come to an end.
  while (id) {
    const auto found = places.extract(*id);
    if (!found) break;
    branch.push_back(found.mapped());
    id = branch.back().parent_id;
  }
  return read_lines(path, branch);
}

}  // namespace corvid
