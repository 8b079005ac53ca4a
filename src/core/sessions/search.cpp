#include "core/sessions/search.h"

#include "base/guarded.h"
#include "base/parallel.h"
#include "base/text.h"
#include "base/text_finder.h"

namespace corvid {

constexpr std::array<Field, 7> SessionSearchHit::fields{
    field<&SessionSearchHit::session>("session"),
    field<&SessionSearchHit::entry_id>("entryId"),
    field<&SessionSearchHit::block_index>("blockIndex"),
    field<&SessionSearchHit::title_match>("titleMatch", Presence::skip_if_empty),
    field<&SessionSearchHit::before>("before"),
    field<&SessionSearchHit::match>("match"),
    field<&SessionSearchHit::after>("after"),
};
constexpr std::array<Field, 2> SessionSearchResponse::fields{
    field<&SessionSearchResponse::results>("results"),
    field<&SessionSearchResponse::truncated>("truncated"),
};

namespace {

using namespace std::chrono_literals;

constexpr size_t query_limit = 200;
constexpr size_t session_limit = 500;
constexpr size_t hit_limit = 30;
constexpr size_t file_limit = 16 << 20;
constexpr size_t line_limit = 1 << 20;
constexpr size_t context_length = 80;
constexpr auto time_limit = 3s;

bool is_space(std::string_view character) {
  return trim(character).empty();
}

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
  if (terms.empty()) terms.emplace_back(query);
  return terms;
}

std::string collapse_whitespace(std::string_view text) {
  std::string collapsed;
  for (std::string_view rest = trim(text); !rest.empty();) {
    const std::string_view character = first_chars(rest, 1);
    rest.remove_prefix(character.size());
    if (!is_space(character))
      collapsed += character;
    else if (!collapsed.ends_with(' '))
      collapsed += ' ';
  }
  return collapsed;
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

/// What was said in one message.
struct SaidText {
  std::string text;
  struct Block {
    size_t end;
    uint64_t index;
  };
  std::vector<Block> blocks;

  void add(const Json& block, uint64_t index) {
    const auto part = string_member(block, "text");
    if (string_member(block, "type") != "text" || !part || part->empty()) return;
    if (!blocks.empty()) text += '\n';
    text += *part;
    blocks.push_back({text.size(), index});
  }
};

SaidText read_said_text(const Json& entry) {
  SaidText said;
  if (string_member(entry, "type") != "message") return said;
  const Json* held = find_member(entry, "message");
  const Json& message = held ? *held : entry;
  const auto role = string_member(message, "role");
  const Json* content = find_member(message, "content");
  if (!content || (role != "user" && role != "assistant")) return said;
  if (content->is_string()) said.add({{"type", "text"}, {"text", *content}}, 0);
  if (content->is_array())
    for (size_t i = 0; i < content->get_array().size(); i++) said.add(content->get_array()[i], i);
  return said;
}

struct Search {
  explicit Search(std::vector<std::string> terms, const CancelToken& cancel)
      : in_lines(TextFinder::for_json_lines(terms)), cancel(cancel) {
    for (const std::string& term : terms) finders.emplace_back(term);
  }
  bool over() const { return cancel.cancelled() || std::chrono::steady_clock::now() > deadline; }

  std::vector<TextFinder> finders;  // the first one's match is shown
  TextFinder in_lines;
  const CancelToken& cancel;
  std::chrono::steady_clock::time_point deadline = std::chrono::steady_clock::now() + time_limit;
};

struct Outcome {
  std::optional<SessionSearchHit> hit;
  bool truncated = false;
};

/// One session's messages, until all terms were seen.
class MessageScan {
 public:
  explicit MessageScan(const Search& search) : search_(search), missing_(search.finders.size(), true) {}

  /// True when the session is a hit.
  bool add(const Json& entry) {
    const SaidText said = read_said_text(entry);
    if (said.blocks.empty()) return false;
    for (size_t i = 0; i < missing_.size(); i++) {
      if (!missing_[i]) continue;
      const auto found = search_.finders[i].find(said.text);
      if (!found) continue;
      missing_[i] = false;
      if (i == 0) show(entry, said, *found);
    }
    return std::ranges::find(missing_, true) == missing_.end();
  }

  SessionSearchHit hit;

 private:
  void show(const Json& entry, const SaidText& said, TextRange found) {
    const std::string_view text = said.text;
    const std::string_view before = text.substr(0, found.begin), after = text.substr(found.end);
    const std::string_view near_before = last_chars(before, context_length);
    const std::string_view near_after = first_chars(after, context_length);
    hit.before = (near_before.size() < before.size() ? "..." : "") + collapse_whitespace(near_before);
    hit.match = collapse_whitespace(text.substr(found.begin, found.end - found.begin));
    hit.after = collapse_whitespace(near_after) + (near_after.size() < after.size() ? "..." : "");
    hit.block_index =
        std::ranges::find_if(said.blocks, [&](const auto& block) { return block.end >= found.begin; })->index;
    if (const auto id = string_member(entry, "id")) hit.entry_id = *id;
  }

  const Search& search_;
  std::vector<bool> missing_;
};

/// Most lines hold none of the words, and most others are no messages: neither are parsed.
Outcome search_lines(std::string_view text, const Search& search) {
  Outcome outcome;
  MessageScan scan(search);
  auto next = search.in_lines.find(text);
  for (size_t begin = 0; begin < text.size();) {
    const size_t end = std::min(text.find('\n', begin), text.size());
    const std::string_view line = text.substr(begin, end - begin);
    begin = end + 1;
    if (line.size() >= line_limit) outcome.truncated = true;
    if (outcome.hit || !next || next->begin >= end) continue;
    if (search.over()) {
      outcome.truncated = true;
      return outcome;
    }
    if (line.size() < line_limit && (line.contains("\"user\"") || line.contains("\"assistant\""))) {
      const auto entry = parse_json(line, {.max_depth = max_line_depth});
      if (entry && scan.add(*entry)) outcome.hit = std::move(scan.hit);
    }
    next = search.in_lines.find(text, std::min(begin, text.size()));
  }
  return outcome;
}

std::optional<SessionSearchHit> search_title(const SessionInfo& session, const Search& search) {
  const std::string& title = session.name && !session.name->empty() ? *session.name : session.first_message;
  const auto found = search.finders[0].find(title);
  if (!found || !std::ranges::all_of(search.finders,
                                     [&](const auto& finder) { return finder.find(title).has_value(); }))
    return std::nullopt;
  return SessionSearchHit{.title_match = true,
                          .before = title.substr(0, found->begin),
                          .match = title.substr(found->begin, found->end - found->begin),
                          .after = title.substr(found->end)};
}

Outcome search_session(const SessionInfo& session, const Search& search) {
  if (search.over()) return {.truncated = true};
  Outcome outcome{.truncated = true};
  bool oversized = false;
  if (const auto file = open_file(session.path)) {
    std::string text(std::min<uint64_t>(file->size, file_limit), '\0');
    if (const auto size = read_at(file->descriptor, 0, text)) {
      oversized = file->size > file_limit;
      text.resize(*size);
      outcome = search_lines(text, search);
    }
  }
  if (!outcome.hit) {
    outcome.truncated |= oversized;
    if (!search.over()) outcome.hit = search_title(session, search);
  }
  if (outcome.hit) outcome.hit->session = session;
  return outcome;
}

}  // namespace

Result<SessionSearchResponse> search_sessions(std::vector<SessionInfo> sessions, std::string_view query,
                                              const CancelToken& cancel) {
  query = trim(query);
  if (query.empty()) return SessionSearchResponse();
  if (count_chars(query) > query_limit) return fail("Search query exceeds {} characters", query_limit);
  std::erase_if(sessions, [](const SessionInfo& session) {
    return session.transient.value_or(false) || session.path.empty();
  });
  std::ranges::stable_sort(sessions, std::ranges::greater(), &SessionInfo::modified);
  SessionSearchResponse response{.truncated = sessions.size() > session_limit};
  if (response.truncated) sessions.resize(session_limit);

  const Search search(split_query(query), cancel);
  std::vector<Outcome> outcomes(sessions.size());
  Guarded<std::vector<size_t>> hits;
  for_each_in_parallel(sessions.size(), [&](size_t i) {
    const bool enough = hits.with([&](const std::vector<size_t>& found) {
      return std::ranges::count_if(found, [&](size_t hit) { return hit < i; }) >= ptrdiff_t(hit_limit);
    });
    if (enough) return;
    outcomes[i] = search_session(sessions[i], search);
    if (outcomes[i].hit) hits.with([&](std::vector<size_t>& found) { found.push_back(i); });
  });
  for (Outcome& outcome : outcomes) {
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
