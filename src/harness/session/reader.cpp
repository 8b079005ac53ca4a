/*
 * Walks through a session file line by line, gives out its entries and mends the chain of parents
 * where a line can't be read. Lines come from three sources in turn: parts split off a damaged
 * line, lines parsed ahead by other threads, and the plain line reader. For a damaged line, its id
 * and its parent's go into `lost_entries`, and later entries that name it are pointed to that
 * parent. A bookmark holds the place and hash of the last line together with that map, so that
 * `resume` can check the line and go on. `read_branch_lines` notes the places of entries in one
 * pass, then reads the lines of one branch by them.
 */
#include "harness/session/reader.h"

#include <cstring>
#include <ranges>

#include "base/json_scratch.h"
#include "base/log.h"
#include "harness/session/lines_ahead.h"
#include "os/line_reader.h"

namespace corvid {

// Lives on the heap, so that moving a SessionReader moves just the pointer and the views kept here
// stay good.
struct SessionReader::State {
  State(LineReader lines, std::string path, SessionHeader header, std::span<const std::string_view> keys)
      : lines(std::move(lines)),
        path(std::move(path)),
        header(std::move(header)),
        keys(keys),
        scratch(max_line_depth, keys) {}

  LineReader lines;
  const std::string path;
  const SessionHeader header;
  // A view: the caller's keys have to live as long as the reader.
  const std::span<const std::string_view> keys;

  JsonScratch scratch;
  std::optional<LinesAhead> ahead;
  std::optional<LinesAhead::Line> parsed;  // the line, if it was parsed ahead

  std::string_view line;                        // usually the whole of lines.line()
  std::vector<std::string_view> further_parts;  // of the same line, the next one last
  LostEntries lost_entries;

  // The last entry's line.
  uint64_t last_offset = 0;
  // Stays 0 until `next` has given or filtered out a line, which makes for an empty bookmark.
  size_t last_size = 0;
  bool names_damaged = false;

  // A part of a joined line begins somewhere within it, so its distance from the line's beginning
  // is added: for a line at 100 whose second entry begins 40 bytes in, that entry's offset is 140.
  uint64_t offset() const {
    if (parsed) return parsed->offset + (line.data() - parsed->text.data());
    return lines.offset() + (line.data() - lines.line().data());
  }
  Result<bool> next_line();
  const Json* parse_entry();
  void pass_over(const Error& error);
  bool pass_lost_entries(Json& entry);
};

// Parts go first, because they are views into the current line, which reading another may
// overwrite.
Result<bool> SessionReader::State::next_line() {
  if (!further_parts.empty()) {
    line = further_parts.back();
    further_parts.pop_back();
    return true;
  }
  if (ahead) {
    parsed = ahead->next();
    if (parsed) {
      line = parsed->text;
      return true;
    }
    // The plain reader still stands where the reading ahead began. Without this jump it would give
    // the same lines again.
    lines.go_to(ahead->end());
    ahead.reset();
  }
  if (!TRY(lines.next())) return false;
  line = lines.line();
  return true;
}

// Null for what is no entry.
const Json* SessionReader::State::parse_entry() {
  // A value from ahead stands for the whole line, not for a part further in. Where there is none,
  // the line is parsed here, which also gives the error to log.
  const bool is_parsed = parsed && parsed->value && line.data() == parsed->text.data();
  const auto value = is_parsed ? Result<Json*>(parsed->value) : scratch.parse(line);
  if (!value) {
    pass_over(value.error());
    return nullptr;
  }
  // Set anew for each entry that parses; the lookups are saved while nothing is lost.
  names_damaged = !lost_entries.empty() && pass_lost_entries(**value);
  return string_member(**value, "type") == "session" ? nullptr : *value;
}

namespace {

/// The text behind the key that begins there, in what can't be read as a whole; nothing when it isn't there.
std::optional<std::string_view> text_behind_key(std::string_view json, size_t begin) {
  // From the key in `"id": "b1"` this goes past its closing quote, then past the colon and blank,
  // and takes b1 from between the next two quotes. A null, or a text that is cut off before its
  // closing quote, gives nothing.
  if (begin == json.npos) return std::nullopt;
  json = json.substr(json.find('"', begin + 1) + 1);
  // At the end of the text the search gives npos, for which `substr` would throw.
  json = json.substr(std::min(json.find_first_not_of(": "), json.size()));
  const size_t end = json.find('"', 1);
  return json.starts_with('"') && end != json.npos ? std::optional(json.substr(1, end - 1)) : std::nullopt;
}

}  // namespace

void SessionReader::State::pass_over(const Error& error) {
  const auto parts = split_joined_entries(line);
  if (parts.size() > 1) {
    // Backwards, since `next_line` takes them from the end. The parts are then parsed like lines
    // of their own, so nothing is logged or noted as lost here.
    further_parts.assign(parts.rbegin(), parts.rend());
    return;
  }
  log_warn("corvid_core::session", "skipping invalid session line",
           {{"path", path}, {"error", error.message}});
  // They stand side by side, in some lines behind data with ids of its own.
  const size_t parent_key = line.find(R"("parentId")");
  // Searching backwards from the parent's key finds the nearest id: in
  // `"data":{"id":"t"},"id":"b","parentId":"a"` that is b, not t.
  const auto id = text_behind_key(line, line.rfind(R"("id")", parent_key));
  const auto parent_id = text_behind_key(line, parent_key);
  if (!id || !parent_id) return;
  // Chains are shortened as they grow: if b is lost behind a, and then c behind b, c is noted with
  // a. One lookup is therefore enough later on.
  const auto lost = lost_entries.find(*parent_id);
  lost_entries.insert_or_assign(std::string(*id),
                                lost == lost_entries.end() ? std::string(*parent_id) : lost->second);
}

/// Has an entry that names damaged ones name those before them, so that it keeps all that was said. Whether
/// it named any.
bool SessionReader::State::pass_lost_entries(Json& entry) {
  const auto find_lost = [&](std::string_view key) {
    const auto id = string_member(entry, key);
    return id ? lost_entries.find(*id) : lost_entries.end();
  };
  // It was only half written when somebody looked, or has been written again.
  if (const auto found = find_lost("id"); found != lost_entries.end()) lost_entries.erase(found);
  // With b lost behind a, an entry whose parent is b is given out with parent a, and no longer
  // matches its line.
  bool names_lost = false;
  for (const std::string_view key : {"parentId", "firstKeptEntryId"}) {
    const auto lost = find_lost(key);
    if (lost == lost_entries.end()) continue;
    entry.get_object()[key] = lost->second;
    names_lost = true;
  }
  return names_lost;
}

// These three stand here because `State` must be complete where a unique_ptr may delete it.
SessionReader::SessionReader(std::unique_ptr<State> state) : state_(std::move(state)) {}
SessionReader::SessionReader(SessionReader&&) noexcept = default;
SessionReader::~SessionReader() = default;

Result<SessionReader> SessionReader::open(const std::string& path, uint64_t offset,
                                          std::span<const std::string_view> keys) {
  auto header = TRY(read_session_header(path));
  auto file = TRY(open_file(path));
  auto state = std::make_unique<State>(LineReader(std::move(file), offset), path, std::move(header), keys);
  // From the beginning, the first line is the header, which has been read above, so it is taken
  // off here. At any other offset an entry's line is expected.
  if (offset == 0) TRY(state->lines.next());
  return SessionReader(std::move(state));
}

const SessionHeader& SessionReader::header() const {
  return state_->header;
}

Result<const Json*> SessionReader::next(std::string_view containing) {
  State& state = *state_;
  while (TRY(state.next_line())) {
    const std::string_view line = state.line;
    if (line.find_first_not_of(" \t\r") == line.npos) continue;
    // Many times faster than string_view::contains.
    const bool is_wanted =
        containing.empty() || memmem(line.data(), line.size(), containing.data(), containing.size());
    const Json* entry = is_wanted ? state.parse_entry() : nullptr;
    // Damaged lines don't move the bookmark, so a last line that was half written is read again
    // after `resume`. For a joined line, the next round takes its first part.
    if (is_wanted && !entry) continue;
    state.last_offset = state.offset();
    state.last_size = line.size();
    if (entry) return entry;
  }
  return nullptr;
}

void SessionReader::read_ahead() {
  State& state = *state_;
  const uint64_t begin = state.lines.next_offset();
  // A shorter rest stays with the plain reader.
  if (state.lines.file().size >= begin + LinesAhead::least)
    state.ahead.emplace(state.lines.file(), begin, max_line_depth, state.keys);
}

uint64_t SessionReader::offset() const {
  return state_->offset();
}
std::string_view SessionReader::line() const {
  return state_->line;
}
bool SessionReader::names_damaged() const {
  return state_->names_damaged;
}

SessionBookmark SessionReader::bookmark() const {
  const State& state = *state_;
  // Read from the file again, since `line` may have moved on to a damaged line behind the last
  // entry.
  const auto line = read_session_line(state.lines.file(), state.last_offset, state.last_size);
  if (!line || line->empty()) return {};
  // `std::hash` need not give the same in another run of the program, so a bookmark is good for
  // this one.
  return {state.header.id, state.last_offset, state.last_size, std::hash<std::string>()(*line),
          state.lost_entries};
}

std::optional<SessionReader> SessionReader::resume(const std::string& path, const SessionBookmark& bookmark,
                                                   std::span<const std::string_view> keys) {
  if (bookmark.size == 0) return std::nullopt;
  auto reader = open(path, bookmark.offset, keys);
  if (!reader || reader->header().id != bookmark.session_id) return std::nullopt;
  const auto last = reader->next();
  // If the old line is now damaged, `next` passes over it and gives a later entry, hence the look
  // at the offset. A string and a view of the same text have equal hashes by the standard.
  if (!last || !*last || reader->offset() != bookmark.offset ||
      std::hash<std::string_view>()(reader->line()) != bookmark.hash)
    return std::nullopt;
  // From here on, entries that name what was lost before the bookmark are mended as in a single
  // pass.
  reader->state_->lost_entries = bookmark.lost_entries;
  return *std::move(reader);
}

OpenFile SessionReader::take_file() && {
  return state_->lines.take_file();
}

Result<std::string> read_session_line(const OpenFile& file, uint64_t offset, size_t size) {
  std::string line(size, '\0');
  // Shorter than `size` if the file ends before that.
  line.resize(TRY(read_at(file.descriptor, offset, line)));
  return line;
}

namespace {

/// Of an entry's line.
struct Place {
  uint64_t offset;
  size_t size;
  std::optional<std::string> parent_id;
  std::string new_line;  // instead of the one that stands there, if not empty
};

/// The last place's line first. Those that follow one another in the file are read together.
Result<std::string> read_lines(const std::string& path, const std::vector<Place>& places) {
  size_t size = 0;
  for (const Place& place : places) size += std::max(place.size, place.new_line.size()) + 1;
  std::string lines;
  lines.reserve(size);
  const auto file = TRY(open_file(path));
  // A branch is gathered from leaf to root, so going backwards puts the root first.
  for (auto place = places.rbegin(); place != places.rend();) {
    if (!place->new_line.empty()) {
      lines.append(place->new_line) += '\n';
      ++place;
      continue;
    }
    // Joins lines as long as the next begins right behind the last one's end: 49 bytes at 100 and
    // 30 at 150 become one read of 80 bytes from 100. Parts of a joined line have no line end
    // between them, so they are read one by one and get their own.
    const uint64_t offset = place->offset;
    uint64_t end = offset;
    for (; place != places.rend() && place->offset == end && place->new_line.empty(); ++place)
      end += place->size + 1;
    const size_t start = lines.size();
    lines.resize(start + end - offset, '\n');
    // Without the last line's end, which the file may lack.
    TRY(read_at(file.descriptor, offset, {lines.data() + start, end - offset - 1}));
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
    Place place{reader.offset(), reader.line().size(), text_of("parentId"),
                reader.names_damaged() ? write_json(*entry) : ""};
    // When an id occurs twice, the later line counts. Any entry with an id also ends the claim of
    // a nameless one before it to be the last.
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
    // It can't be found by an id, so it goes in first and the way up starts at its parent.
    id = nameless->parent_id;
    branch.push_back(*std::move(nameless));
  }
  // Each entry is taken once, so that parents in a circle come to an end.
  while (id) {
    const auto found = places.extract(*id);
    // A parent that the file doesn't have ends the branch there.
    if (!found) break;
    branch.push_back(found.mapped());
    id = branch.back().parent_id;
  }
  return read_lines(path, branch);
}

}  // namespace corvid
