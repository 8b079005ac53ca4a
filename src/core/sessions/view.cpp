#include "core/sessions/view.h"

#include "base/text.h"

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

/// The beginning of a text on one line.
std::string one_line_preview(std::string_view text) {
  text = trim(text);
  const std::string_view beginning = first_chars(text, preview_length);
  std::string preview;
  for (std::string_view rest = beginning; !rest.empty();) {
    const std::string_view character = first_chars(rest, 1);
    preview += trim(character).empty() ? " " : character;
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
  auto reader = TRY(SessionReader::open(path));
  SessionView view(std::move(reader));
  view.summary_.header = view.reader_.header();
  while (const Json* entry = TRY(view.reader_.next())) view.take_in(*entry);
  view.link();
  return view;
}

void SessionView::take_in(const Json& entry) {
  add_to_summary(entry, summary_);
  stats_.add(entry);
  active_time_.add(entry);

  Row& row = rows_.emplace_back(Row{.offset = reader_.offset(), .size = uint32_t(reader_.line().size())});
  row.id = text_member(entry, "id");
  row.parent_id = text_member(entry, "parentId");
  const auto type = string_member(entry, "type");
  if (type == "message") {
    const Json* message = find_member(entry, "message");
    const auto role = message ? string_member(*message, "role") : std::nullopt;
    row.is_landmark = role == "user";
    row.is_turn = role == "user" || role == "assistant";
    row.names_model =
        role == "assistant" && string_member(*message, "provider") && string_member(*message, "model");
    if (!role || role == "system") return;
    row.preview = one_line_preview(entry_message_text(entry));
    if (row.preview.empty()) row.preview = role == "assistant" ? "[assistant]" : "message";
    if (row.is_turn) row.preview_role = *role;
  } else if (type == "compaction") {
    row.is_turn = row.is_landmark = true;
  } else if (type == "branch_summary") {
    row.is_landmark = !string_member(entry, "summary").value_or("").empty();
  } else if (type == "custom_message") {
    row.is_landmark = is_shown_notice(entry);
  } else if (type == "thinking_level_change") {
    row.sets_thinking = string_member(entry, "thinkingLevel").has_value();
  } else if (type == "model_change") {
    row.sets_model = true;
  } else if (type == "custom" && !had_tool_selection_ &&
             string_member(entry, "customType") == "corvid:tool-selection") {
    had_tool_selection_ = true;
    const Json* data = find_member(entry, "data");
    const Json* tools = data ? find_member(*data, "tools") : nullptr;
    if (tools) tool_selection_.emplace(*tools, boost::json::storage_ptr());
  }
}

void SessionView::link() {
  for (uint32_t i = 0; i < rows_.size(); i++)
    if (rows_[i].id) rows_by_id_.insert_or_assign(*rows_[i].id, i);
  for (Row& row : rows_) {
    const auto parent = row.parent_id ? rows_by_id_.find(*row.parent_id) : rows_by_id_.end();
    if (parent != rows_by_id_.end()) row.parent = parent->second;
  }
}

std::optional<std::string> SessionView::leaf_id() const {
  return rows_.empty() ? std::nullopt : rows_.back().id;
}

Result<Json> SessionView::read_entry(uint32_t row) const {
  const std::string line = TRY(reader_.read_again(rows_[row].offset, rows_[row].size));
  return parse_json(line, {.max_depth = max_line_depth});
}

uint32_t SessionView::find_row(const std::optional<std::string>& id) const {
  const auto found = id ? rows_by_id_.find(*id) : rows_by_id_.end();
  if (found != rows_by_id_.end()) return found->second;
  return rows_.empty() ? none : uint32_t(rows_.size() - 1);
}

std::vector<uint32_t> SessionView::page_rows(uint32_t last, uint64_t turns) const {
  std::vector<uint32_t> page;
  // The cap also ends a page whose entries' parents run in a circle.
  const uint64_t cap = std::max<uint64_t>(6 * turns, 200);
  uint64_t found = 0;
  for (uint32_t row = last; row != none && found < turns && page.size() < cap; row = rows_[row].parent) {
    page.push_back(row);
    found += rows_[row].is_turn;
  }
  std::ranges::reverse(page);
  return page;
}

uint64_t SessionView::count_landmarks(uint32_t last) const {
  uint64_t count = 0;
  size_t steps = 0;
  for (uint32_t row = last; row != none && steps < rows_.size(); row = rows_[row].parent, steps++)
    count += rows_[row].is_landmark;
  return count;
}

Result<ContextPage> SessionView::context_page(const ContextPageOptions& options) const {
  const auto& leaf = options.before ? options.before : options.leaf_id;
  uint32_t last = find_row(leaf);
  if (options.before && last != none) last = rows_[last].parent;

  ContextPage context;
  const auto page = page_rows(last, std::clamp<uint64_t>(options.turns, 1, 1000));
  for (const uint32_t row : page) {
    Json entry = TRY(read_entry(row));
    auto message = entry_context_message(std::move(entry), options.messages);
    if (!message) continue;
    context.messages.push_back(*std::move(message));
    if (rows_[row].id) context.entry_ids.push_back(*rows_[row].id);
  }
  if (!page.empty()) {
    const Row& oldest = rows_[page.front()];
    context.oldest_entry_id = oldest.id;
    context.has_more = oldest.parent_id.has_value();
    context.turns_before = count_landmarks(oldest.parent);
  }
  context.at_leaf = TRY(branch_model(leaf));
  return context;
}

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
  if (reply != none && !state.model) {
    const Json entry = TRY(read_entry(reply));
    if (const Json* message = find_member(entry, "message")) take_model(*message, "model");
  }
  return state;
}

}  // namespace corvid
