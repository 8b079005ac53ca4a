/*
 * Finds the sessions in which all terms of a query occur, and shows for each the place of the
 * first term with some text around it. The sessions are sorted newest first, cut to a maximum and
 * shared out to workers, which take the text from the cache or read the file, and try the title
 * when the messages have no match. Each worker puts its outcome into the session's own slot, so
 * the results keep the order of the list. All share one deadline and one cancel token; whatever
 * was left out for these or other limits shows as `truncated`.
 */
#include "core/sessions/search.h"

#include "base/guarded.h"
#include "base/parallel.h"
#include "base/text.h"
#include "base/text_finder.h"

namespace corvid {

constexpr Field session_search_hit_fields[]{
    field<&SessionSearchHit::session>("session"),
    field<&SessionSearchHit::entry_id>("entryId"),
    field<&SessionSearchHit::block_index>("blockIndex"),
    field<&SessionSearchHit::title_match>("titleMatch", Presence::skip_if_empty),
    field<&SessionSearchHit::before>("before"),
    field<&SessionSearchHit::match>("match"),
    field<&SessionSearchHit::after>("after"),
    field<&SessionSearchHit::touches_before>("touchesBefore", Presence::skip_if_empty),
    field<&SessionSearchHit::touches_after>("touchesAfter", Presence::skip_if_empty),
};
constexpr FieldList SessionSearchHit::fields = session_search_hit_fields;
constexpr Field session_search_response_fields[]{
    field<&SessionSearchResponse::results>("results"),
    field<&SessionSearchResponse::truncated>("truncated"),
};
constexpr FieldList SessionSearchResponse::fields = session_search_response_fields;

namespace {

using namespace std::chrono_literals;

constexpr size_t query_limit = 200;
constexpr size_t session_limit = 500;
constexpr size_t hit_limit = 30;
constexpr size_t context_length = 80;
constexpr auto time_limit = 3s;

bool is_space(std::string_view character) {
  return trim(character).empty();
}

// Splits at spaces, keeps quoted parts whole and drops repeated terms: fix "log in" fix gives the
// two terms fix and log in. A quote inside an unquoted word is an ordinary character, and one that
// is never closed runs to the end.
std::vector<std::string> split_query(std::string_view query) {
  std::vector<std::string> terms;
  std::string term;
  bool quoted = false;
  const auto finish_term = [&] {
    if (!term.empty() && std::ranges::find(terms, term) == terms.end()) terms.push_back(term);
    term.clear();
  };
  for (std::string_view rest = query; !rest.empty();) {
    const std::string_view character = first_chars(rest, 1);
    rest.remove_prefix(character.size());
    if (character == "\"" && (quoted || term.empty())) {
      finish_term();
      quoted = !quoted;
    } else if (!quoted && is_space(character)) {
      finish_term();
    } else {
      term += character;
    }
  }
  finish_term();
  // A query of nothing but quotes is searched for as it stands. There must be at least one term,
  // because find_all uses the first finder unchecked.
  if (terms.empty()) terms.emplace_back(query);
  return terms;
}

/// The last characters of a text.
std::string_view last_chars(std::string_view text, size_t count) {
  size_t begin = text.size();
  for (; begin > 0 && count > 0; count--) {
    begin--;
    while (begin > 0 && (static_cast<unsigned char>(text[begin]) & 0xc0) == 0x80) begin--;
  }
  return text.substr(begin);
}

/// JSON always writes these as they are, unless by their numbers.
bool is_plain(char c) {
  // Bytes above ASCII pass as plain, which is why a line must also be checked for numbered
  // characters.
  return static_cast<unsigned char>(c) >= ' ' && c != '"' && c != '\\' && c != '/';
}

/// A character written by its number, as "\u00e9".
bool has_numbered_character(std::string_view json) {
  // Going on 2 bytes later skips the escaped character, so that an escaped backslash followed by a
  // "u" isn't taken for a number.
  for (size_t at = json.find('\\'); at != json.npos; at = json.find('\\', at + 2))
    if (json.substr(at + 1).starts_with('u')) return true;
  return false;
}

// One object serves all workers and isn't changed after it is built. It refers to the cache and
// the token, which must outlive it; the time starts to run when it is made.
struct Search {
  Search(const std::vector<std::string>& terms, SaidTextCache& cache, const CancelToken& cancel)
      : cache(cache), cancel(cancel) {
    for (const std::string& term : terms) {
      finders.emplace_back(term);
      // A single term that JSON might write differently turns the quick test off for all lines.
      plain = plain && std::ranges::all_of(term, is_plain);
    }
  }
  bool over() const { return cancel.cancelled() || std::chrono::steady_clock::now() > deadline; }
  /// Whether one of the terms may stand in a line of a file. It costs much less than to parse it.
  bool may_be_in(std::string_view line) const {
    // One term is enough, since the terms may be spread over different messages and find_all needs
    // every line that holds any of them.
    return !plain || has_numbered_character(line) ||
           std::ranges::any_of(finders,
                               [&](const TextFinder& finder) { return finder.find(line).has_value(); });
  }

  std::vector<TextFinder> finders;  // the first one's match is shown
  bool plain = true;
  SaidTextCache& cache;
  const CancelToken& cancel;
  std::chrono::steady_clock::time_point deadline = std::chrono::steady_clock::now() + time_limit;
};

struct Outcome {
  std::optional<SessionSearchHit> hit;
  bool truncated = false;
};

/// The first place of a text, when all others are there too.
std::optional<TextRange> find_all(std::string_view text, const Search& search) {
  // The terms may stand anywhere in the text and in any order; only the first one's place is
  // returned.
  const auto found = search.finders[0].find(text);
  const bool all = found && std::ranges::all_of(search.finders, [&](const TextFinder& finder) {
                     return finder.find(text).has_value();
                   });
  return all ? found : std::nullopt;
}

std::optional<SessionSearchHit> search_messages(const SaidText& said, const Search& search) {
  const auto found = find_all(said.text, search);
  if (!found) return std::nullopt;
  std::string_view before = std::string_view(said.text).substr(0, found->begin);
  std::string_view after = std::string_view(said.text).substr(found->end);
  // Cuts the surroundings at the NULs, so that they come from the same message. Without one, rfind
  // gives npos, and adding 1 makes that 0, the whole text.
  before = before.substr(before.rfind('\0') + 1);
  after = after.substr(0, after.find('\0'));
  const std::string_view near_before = last_chars(before, context_length);
  const std::string_view near_after = first_chars(after, context_length);
  // The ends rise, so this finds the first block that doesn't end before the match begins: with
  // the ends 1, 3 and 5, a match at 2 is in the second.
  const auto block = std::ranges::lower_bound(said.blocks, found->begin, {}, &SaidText::Block::end);
  SessionSearchHit hit{.block_index = block->index};
  if (!block->entry_id.empty()) hit.entry_id = block->entry_id;
  hit.before = (near_before.size() < before.size() ? "..." : "") + collapse_whitespace(near_before);
  const std::string_view match = std::string_view(said.text).substr(found->begin, found->end - found->begin);
  hit.match = collapse_whitespace(match);
  hit.after = collapse_whitespace(near_after) + (near_after.size() < after.size() ? "..." : "");
  // Asks the text as it was before its whitespace was collapsed. At the edge of a message the
  // character is empty, which is_space takes for a space, so nothing touches there.
  hit.touches_before = !is_space(last_chars(before, 1)) && !is_space(first_chars(match, 1));
  hit.touches_after = !is_space(last_chars(match, 1)) && !is_space(first_chars(after, 1));
  return hit;
}

std::optional<SessionSearchHit> search_title(const SessionInfo& session, const Search& search) {
  // An empty name counts as none.
  const std::string& title = session.name && !session.name->empty() ? *session.name : session.first_message;
  const auto found = find_all(title, search);
  if (!found) return std::nullopt;
  return SessionSearchHit{.title_match = true,
                          .before = title.substr(0, found->begin),
                          .match = title.substr(found->begin, found->end - found->begin),
                          .after = title.substr(found->end)};
}

Outcome search_file(const SessionInfo& session, const Search& search, SaidTextReader& reader) {
  // Taken before the file is read: if it grows meanwhile, the stored text bears the older size and
  // isn't found for the newer file.
  const auto file = file_info(session.path);
  if (!file) return {.truncated = true};
  Outcome outcome;
  if (const auto known = search.cache.find(session.path, *file)) {
    outcome.hit = search_messages(*known, search);
  } else {
    // A text to be kept must serve other queries too, so then every line is wanted; otherwise only
    // those where a term may stand.
    const bool keeps = search.cache.asks_again(session, *file);
    const auto may_match = [&](std::string_view line) { return keeps || search.may_be_in(line); };
    const auto said = reader.read(session.path, [&] { return search.over(); }, may_match);
    if (!said) return {.truncated = true};
    if (keeps && (*said)->complete) search.cache.store(session, *file, **said);
    outcome = {search_messages(**said, search), !(*said)->complete};
  }
  // The part behind the limit matters only without a match, as one hit for each session is enough.
  // This also covers a text from the cache.
  if (!outcome.hit && file->size > SaidTextReader::file_limit) outcome.truncated = true;
  return outcome;
}

Outcome search_session(const SessionInfo& session, const Search& search, SaidTextReader& reader) {
  if (search.over()) return {.truncated = true};
  Outcome outcome = search_file(session, search, reader);
  // The title comes second, so a match in the messages is preferred, and it is not tried once the
  // time is over.
  if (!outcome.hit && !search.over()) outcome.hit = search_title(session, search);
  if (outcome.hit) outcome.hit->session = session;
  return outcome;
}

}  // namespace

Result<SessionSearchResponse> search_sessions(std::vector<SessionInfo> sessions, std::string_view query,
                                              SaidTextCache& cache, const CancelToken& cancel) {
  query = trim(query);
  if (query.empty()) return SessionSearchResponse();
  if (count_chars(query) > query_limit) return fail("Search query exceeds {} characters", query_limit);
  std::erase_if(sessions, [](const SessionInfo& session) {
    return session.transient.value_or(false) || session.path.empty();
  });
  // Newest first, compared as text; sessions of the same time keep the order they came in.
  std::ranges::stable_sort(sessions, std::ranges::greater(), &SessionInfo::modified);
  SessionSearchResponse response{.truncated = sessions.size() > session_limit};
  if (response.truncated) sessions.resize(session_limit);

  // Done after the cut, so that the cache holds nothing of sessions that are no longer searched.
  cache.keep_only(sessions);

  const Search search(split_query(query), cache, cancel);
  // One slot for each session, so workers write without a lock.
  std::vector<Outcome> outcomes(sessions.size());
  Guarded<std::vector<size_t>> hits;
  const auto search_one = [&](size_t i, SaidTextReader& reader) {
    // Only hits of newer sessions count: once there are 30, this one can't get into the results,
    // whatever it holds. Hits of older sessions may still be pushed out by it.
    const bool enough = hits.with([&](const std::vector<size_t>& found) {
      return std::ranges::count_if(found, [&](size_t hit) { return hit < i; }) >= ptrdiff_t(hit_limit);
    });
    if (enough) return;
    outcomes[i] = search_session(sessions[i], search, reader);
    if (outcomes[i].hit) hits.with([&](std::vector<size_t>& found) { found.push_back(i); });
  };
  // Each worker gets a reader of its own, because a reader's text is overwritten by its next call.
  share_out(sessions.size(),
            [&] { return [&, reader = SaidTextReader()](size_t i) mutable { search_one(i, reader); }; });
  for (Outcome& outcome : outcomes) {
    // Ends at the first session behind the last hit that fits, so skipped sessions are never taken
    // for searched ones. If that hit was in the last session, nothing is marked here.
    if (response.results.size() == hit_limit) {
      response.truncated = true;
      break;
    }
    response.truncated |= outcome.truncated;
    if (outcome.hit) response.results.push_back(*std::move(outcome.hit));
  }
  return response;
}

}  // namespace corvid
