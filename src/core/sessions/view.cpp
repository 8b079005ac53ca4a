/*
 * Turns a session file into rows and answers questions by walking from a row up through its
 * parents. Both read and update lead to read_rest, which hands each entry to take_in and then lets
 * link turn parent ids into the row numbers that the walks follow. The walks look at the rows
 * alone; entries whose contents are wanted are then read again through file_. The place where
 * reading stopped is kept in the summary, so that update can go on from there.
 */
#include "core/sessions/view.h"

#include "base/text.h"
#include "harness/session/entry_json.h"

namespace corvid {

constexpr Field shown_model_fields[]{
    field<&ShownModel::provider>("provider"),
    field<&ShownModel::model_id>("modelId"),
};
constexpr FieldList ShownModel::fields = shown_model_fields;
constexpr Field context_page_fields[]{
    field<&ContextPage::messages>("messages"),
    field<&ContextPage::entry_ids>("entryIds"),
    field<&ContextPage::oldest_entry_id>("oldestEntryId", Presence::or_null),
    field<&ContextPage::has_more>("hasMore"),
    field<&ContextPage::turns_before>("turnsBefore"),
    field<&ContextPage::at_leaf, &BranchModel::thinking_level>("thinkingLevel"),
    field<&ContextPage::at_leaf, &BranchModel::model>("model", Presence::or_null),
};
constexpr FieldList ContextPage::fields = context_page_fields;

namespace {

constexpr size_t preview_length = 40;

/// All that the view, its summary, its statistics and its notices are made of.
constexpr std::string_view view_keys[] = {
    "type",    "id",        "parentId",        "timestamp",   "message",    "role",
    "content", "text",      "provider",        "model",       "usage",      "input",
    "output",  "cacheRead", "cacheWrite",      "totalTokens", "cost",       "total",
    "summary", "name",      "customType",      "display",     "data",       "thinkingLevel",
    "status",  "profile",   "parentSessionId", "description", "kind",       "note",
    "reason",  "details",   "transformations", "diagnostics", "stopReason",
};

/// The beginning of a text on one line.
std::string one_line_preview(std::string_view text) {
  // Trimmed first, so that white space at the ends neither uses up the length nor earns an
  // ellipsis.
  text = trim(text);
  const std::string_view beginning = first_chars(text, preview_length);
  std::string preview;
  for (std::string_view rest = beginning; !rest.empty();) {
    // Most of it is plain, and there are as many of these as entries.
    const auto odd = std::ranges::find_if(rest, [](char byte) { return byte < ' '; });
    // Where char is signed, bytes from 0x80 up are negative and stop the search too, so such
    // characters are taken whole below. Of two words with a line break between them, the first is
    // appended here, the break becomes a space, and the next round brings the second.
    preview.append(rest.begin(), odd);
    rest.remove_prefix(odd - rest.begin());
    const std::string_view character = first_chars(rest, 1);
    if (!character.empty()) preview += trim(character).empty() ? " " : character;
    rest.remove_prefix(character.size());
  }
  if (beginning.size() < text.size()) preview += "…";
  return preview;
}

bool is_shown_notice(const Json& entry) {
  const Json* display = find_member(entry, "display");
  const auto kind = string_member(entry, "customType");
  return (!display || *display != false) &&
         (kind == "corvid:subagent-notification" || kind == "subagent-notification" || kind == "compaction");
}

}  // namespace

Result<SessionView> SessionView::read(const std::string& path) {
  auto reader = TRY(SessionReader::open(path, 0, view_keys));
  SessionView view;
  view.summary_.header = reader.header();
  TRY(view.read_rest(std::move(reader)));
  return view;
}

// The view is replaced only once the new reading has succeeded, so a file that can be neither
// resumed nor read leaves the old rows in place.
Result<> SessionView::update(const std::string& path) {
  auto reader = SessionReader::resume(path, summary_.read_to, view_keys);
  if (reader) return read_rest(*std::move(reader));
  *this = TRY(read(path));
  return {};
}

Result<> SessionView::read_rest(SessionReader reader) {
  const size_t first = rows_.size();
  reader.read_ahead();
  auto entry = reader.next();
  // Stops at the end or at the first error. What came before an error is still linked and
  // bookmarked, so the rows stay usable.
  for (; entry && *entry; entry = reader.next()) take_in(**entry, reader);
  link(first);
  summary_.read_to = reader.bookmark();
  // The last use of the reader, which gives its file away here; the bookmark has to be taken
  // before.
  file_ = std::move(reader).take_file();
  return entry ? Result<>() : std::unexpected(entry.error());
}

size_t SessionView::memory_size() const {
  constexpr size_t map_node = 48;
  return texts_size_ + rows_.size() * sizeof(Row) + rows_by_id_.size() * map_node;
}

// The copy stays where it is until the buffer goes: single texts are never moved or freed, and the
// buffer lies behind a pointer, so a move of the SessionView leaves them valid. The rows and the
// keys of rows_by_id_ depend on this.
std::string_view SessionView::keep(std::string_view text) {
  if (text.empty()) return "";
  auto* copy = static_cast<char*>(texts_->allocate(text.size(), 1));
  std::ranges::copy(text, copy);
  texts_size_ += text.size();
  return {copy, text.size()};
}

// The entry is replaced when the reader goes on, so any text a row takes from it has to pass
// through keep.
void SessionView::take_in(const Json& entry, const SessionReader& reader) {
  add_to_summary(entry, summary_);
  stats_.add(entry);
  active_time_.add(entry);
  notice_source_.add(entry);

  const auto keep_text = [this](std::string_view text) { return keep(text); };
  const auto parent_id = string_member(entry, "parentId");
  // Most entries follow the one before them.
  const bool follows = !rows_.empty() && parent_id == rows_.back().id;
  // Worked out before the new row is added, because rows_.back() would then be that row. A child
  // of the entry before shares that entry's text instead of copying it.
  const auto kept_parent_id = follows ? rows_.back().id : parent_id.transform(keep_text);
  Row& row = rows_.emplace_back(Row{.offset = reader.offset(),
                                    .size = uint32_t(reader.line().size()),
                                    .names_damaged = reader.names_damaged()});
  row.id = string_member(entry, "id").transform(keep_text);
  row.parent_id = kept_parent_id;
  const auto type = string_member(entry, "type");
  if (type == "message") {
    const Json* message = find_member(entry, "message");
    const auto role = message ? string_member(*message, "role") : std::nullopt;
    row.is_landmark = role == "user";
    row.is_turn = role == "user" || role == "assistant";
    row.names_model =
        role == "assistant" && string_member(*message, "provider") && string_member(*message, "model");
    if (!role || role == "system") return;
    const auto texts = content_texts(*message);
    // A single text may be long, and needn't be copied for its beginning.
    row.preview = keep(one_line_preview(texts.size() == 1 ? texts[0] : content_text(*message, " ")));
    if (row.preview.empty()) row.preview = role == "assistant" ? "[assistant]" : "message";
    if (row.is_turn) row.preview_role = row.is_landmark ? "user" : "assistant";
  } else if (type == "compaction") {
    row.is_turn = row.is_landmark = true;
  } else if (type == "branch_summary") {
    row.is_landmark = !string_member(entry, "summary").value_or("").empty();
  } else if (type == "custom_message") {
    row.is_landmark = is_shown_notice(entry);
  } else if (type == "thinking_level_change") {
    row.sets_thinking = string_member(entry, "thinkingLevel").has_value();
  } else if (type == "model_change") {
    // Set even when the change names no full model; branch_model then falls back on a reply.
    row.sets_model = true;
  } else if (type == "custom" && tool_selection_ == none &&
             string_member(entry, "customType") == "corvid:tool-selection") {
    tool_selection_ = uint32_t(rows_.size() - 1);
  }
}

// Enters the rows from first on into rows_by_id_, where an id given twice leads to its latest row,
// and then fills in the parents. Older rows are gone through again only when an id was replaced or
// a parent was missing so far, since a new row may then be the parent of an old one.
void SessionView::link(size_t first) {
  // An entry that stands for an id anew, or that others have waited for, changes what is above older ones.
  bool changes_older = has_strays_;
  // All new ids go in before any parent is looked up, because a parent may stand further down in
  // the file than its child.
  for (size_t i = first; i < rows_.size(); i++)
    if (rows_[i].id) changes_older |= !rows_by_id_.insert_or_assign(*rows_[i].id, i).second;
  // Can start from false: if the older rows aren't gone through again below, none of them was a
  // stray.
  has_strays_ = false;
  for (size_t i = changes_older ? 0 : first; i < rows_.size(); i++) {
    Row& row = rows_[i];
    if (!row.parent_id) continue;
    const auto parent = rows_by_id_.find(*row.parent_id);
    row.parent = parent == rows_by_id_.end() ? none : parent->second;
    has_strays_ |= row.parent == none;
  }
}

std::optional<std::string> SessionView::leaf_id() const {
  return rows_.empty() ? std::nullopt : rows_.back().id.transform([](auto id) { return std::string(id); });
}

std::optional<Json> SessionView::tool_selection() const {
  const auto entry = tool_selection_ == none ? fail("") : read_entry(tool_selection_);
  const Json* data = entry ? find_member(*entry, "data") : nullptr;
  const Json* tools = data ? find_member(*data, "tools") : nullptr;
  return tools ? std::optional(*tools) : std::nullopt;
}

Result<std::optional<Json>> SessionView::entry(const std::string& id) const {
  const auto found = rows_by_id_.find(id);
  if (found == rows_by_id_.end()) return std::nullopt;
  return TRY(read_entry(found->second));
}

Result<std::string> SessionView::read_line(uint32_t row) const {
  std::string line = TRY(read_session_line(file_, rows_[row].offset, rows_[row].size));
  if (!rows_[row].names_damaged) return line;
  Json entry = TRY(parse_json(line, {.max_depth = max_line_depth}));
  // Gives the entry the parent that its row has: where an unreadable entry stood between c and t,
  // t names c here.
  if (const auto parent_id = rows_[row].parent_id) entry.get_object()["parentId"] = *parent_id;
  return write_json(entry);
}

Result<Json> SessionView::read_entry(uint32_t row) const {
  const std::string line = TRY(read_line(row));
  return parse_json(line, {.max_depth = max_line_depth});
}

uint32_t SessionView::find_row(const std::optional<std::string>& id) const {
  const auto found = id ? rows_by_id_.find(*id) : rows_by_id_.end();
  if (found != rows_by_id_.end()) return found->second;
  // A line that names neither itself nor another entry ends no branch.
  uint32_t last = uint32_t(rows_.size());
  while (last > 0 && !rows_[last - 1].id && !rows_[last - 1].parent_id) last--;
  return last == 0 ? none : last - 1;
}

std::vector<uint32_t> SessionView::page_rows(uint32_t last, uint64_t turns) const {
  std::vector<uint32_t> page;
  // At 50 turns the cap is 300 entries, at 10 it is 200; it bounds a page on which few entries are
  // turns. The caller keeps turns within 1000, so the product can't overflow.
  const uint64_t cap = std::max<uint64_t>(6 * turns, 200);
  uint64_t found = 0;
  // Parents can run in a circle only where an entry follows a later one.
  bool may_return = false;
  for (uint32_t row = last; row != none && found < turns && page.size() < cap; row = rows_[row].parent) {
    if (may_return && std::ranges::find(page, row) != page.end()) break;
    page.push_back(row);
    found += rows_[row].is_turn;
    // Row numbers that only fall can't repeat, so the search through the page is spared until a
    // parent isn't an earlier row. With a under c, b under a and c under b in rows 0 to 2, the
    // step from 0 to 2 sets this, and the search ends the walk when it comes round again.
    may_return |= rows_[row].parent != none && rows_[row].parent >= row;
  }
  std::ranges::reverse(page);
  return page;
}

uint64_t SessionView::count_landmarks(uint32_t last) const {
  uint64_t count = 0;
  // Ends the walk in a circle of parents: without a circle, no branch is longer than there are
  // rows.
  size_t steps = 0;
  for (uint32_t row = last; row != none && steps < rows_.size(); row = rows_[row].parent, steps++)
    count += rows_[row].is_landmark;
  return count;
}

Result<ContextPage> SessionView::context_page(const ContextPageOptions& options) const {
  const auto& leaf = options.before ? options.before : options.leaf_id;
  uint32_t last = find_row(leaf);
  // The page leaves out the before entry itself, so it is empty for one without a parent.
  if (options.before && last != none) last = rows_[last].parent;

  ContextPage context;
  const auto page = page_rows(last, std::clamp<uint64_t>(options.turns, 1, 1000));
  for (const uint32_t row : page) {
    Json entry = TRY(read_entry(row));
    auto message = entry_context_message(std::move(entry), options.messages);
    if (!message) continue;
    context.messages.push_back(*std::move(message));
    if (rows_[row].id) context.entry_ids.emplace_back(*rows_[row].id);
  }
  if (!page.empty()) {
    const Row& oldest = rows_[page.front()];
    context.oldest_entry_id = oldest.id.transform([](auto id) { return std::string(id); });
    context.has_more = oldest.parent_id.has_value();
    // Counts from above the page, so the page's own landmarks aren't in it; a page that reaches
    // the root gets 0.
    context.turns_before = count_landmarks(oldest.parent);
  }
  context.at_leaf = TRY(branch_model(leaf));
  return context;
}

TranscriptNotices SessionView::notices(const std::optional<std::string>& leaf_id,
                                       const NoticeSwitches& wanted) const {
  TranscriptNotices notices;
  if (!wanted.any()) return notices;
  std::vector<size_t> parents;
  parents.reserve(rows_.size());
  for (const Row& row : rows_) parents.push_back(row.parent == none ? NoticeSource::no_entry : row.parent);
  std::optional<size_t> leaf;
  if (leaf_id) {
    const auto found = rows_by_id_.find(*leaf_id);
    // An unknown leaf stays unknown here, while find_row would take the last entry for it.
    leaf = found == rows_by_id_.end() ? NoticeSource::no_entry : found->second;
  }
  for (auto& [row, notice] : notice_source_.notices(parents, leaf, wanted))
    if (rows_[row].id) notices[std::string(*rows_[row].id)].push_back(std::move(notice));
  return notices;
}

// Goes up the branch once, noting the nearest row of each of three kinds, and then reads at most
// three lines of the file.
Result<BranchModel> SessionView::branch_model(const std::optional<std::string>& leaf_id) const {
  uint32_t thinking = none, change = none, reply = none;
  size_t steps = 0;
  for (uint32_t i = find_row(leaf_id); i != none && steps < rows_.size(); i = rows_[i].parent, steps++) {
    if (rows_[i].sets_thinking && thinking == none) thinking = i;
    if (rows_[i].sets_model && change == none) change = i;
    if (rows_[i].names_model && reply == none) reply = i;
    if (thinking != none && change != none && reply != none) break;
  }
  BranchModel state;
  // Both parts are needed; with one missing, the model stays as it was.
  const auto take_model = [&](const Json& holder, std::string_view id_key) {
    const auto provider = text_member(holder, "provider"), id = text_member(holder, id_key);
    if (provider && id) state.model = ShownModel{*provider, *id};
  };
  if (thinking != none) {
    const Json entry = TRY(read_entry(thinking));
    state.thinking_level = text_member(entry, "thinkingLevel").value_or(state.thinking_level);
  }
  if (change != none) {
    const Json entry = TRY(read_entry(change));
    take_model(entry, "modelId");
  }
  // The nearest change goes before any reply, even one further down the branch; a reply is only
  // asked when that change gave no full model or there was none.
  if (reply != none && !state.model) {
    const Json entry = TRY(read_entry(reply));
    if (const Json* message = find_member(entry, "message")) take_model(*message, "model");
  }
  return state;
}

}  // namespace corvid
