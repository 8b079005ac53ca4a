/*
 * Keeps a block for each output item of a response and turns what is said about it into changes of
 * the reply's content. Items are matched by output index, then by id, then by call id or name,
 * since events may lack some of these. A block begins with its item or with the first event that
 * needs it, takes pieces and ends once, though reasoning may still get a fuller signature later.
 * Its key follows the service's index where there is one, while its index is the place in the
 * message.
 */
#include "ai/providers/openai/responses_blocks.h"

#include <algorithm>

#include "ai/providers/json_members.h"
#include "base/text.h"

namespace corvid::openai {
namespace {

// view_item casts a position in this list to ItemType, so the order must be that of the enum.
constexpr std::string_view type_names[] = {"reasoning", "message", "function_call", "custom_tool_call"};

using Block = ResponsesBlocks::Block;

// Empty fields leave the old values, so an event that lacks an id can't wipe out a known one.
void update(Block& block, const ItemView& view) {
  const auto replace = [](std::string& text, std::string_view given) {
    if (!given.empty()) text = given;
  };
  replace(block.id, view.id);
  replace(block.call_id, view.call_id);
  replace(block.name, view.name);
}

// Whether this is the call that the view names; nothing when it names none.
std::optional<bool> is_named_call(const Block& block, const ItemView& view) {
  // The call id decides, and a name given with it must match too.
  if (!view.call_id.empty())
    return block.call_id == view.call_id && (view.name.empty() || block.name == view.name);
  if (!view.name.empty()) return block.name == view.name;
  return std::nullopt;
}

// The texts of an item's parts. Some parts of a message hold a refusal in place of a text.
std::vector<std::string> collect_texts(const Json& item, std::string_view key, bool with_refusals = false) {
  std::vector<std::string> texts;
  const Json& parts = member_or_null(item, key);
  if (!parts.is_array()) return texts;
  for (const Json& part : parts.get_array()) {
    const bool refusal = with_refusals && !find_member(part, "text");
    if (const auto text = string_member(part, refusal ? "refusal" : "text")) texts.emplace_back(*text);
  }
  return texts;
}

// In the way that the conversation keeps them, to give both back to the service.
std::string join_ids(const Block& block) {
  // Both ids give "call_1|fc_1"; one alone stands without the bar.
  if (block.call_id.empty() && block.id.empty()) return "call_unknown";
  return block.call_id + (block.call_id.empty() || block.id.empty() ? "" : "|") + block.id;
}

// What stands between the quotes.
std::string escape_json(std::string_view text) {
  std::string quoted;
  append_json_string(quoted, text);
  return quoted.substr(1, quoted.size() - 2);
}

}  // namespace

// The view points to the item, so the JSON must outlive it. Types outside the list give nothing,
// and callers skip such items.
std::optional<ItemView> view_item(const Json& item) {
  const auto member = [&](std::string_view key) { return string_member(item, key).value_or(""); };
  const auto type = std::ranges::find(type_names, member("type"));
  if (type == std::end(type_names)) return std::nullopt;
  return ItemView{.type = static_cast<ItemType>(type - type_names),
                  .id = member("id"),
                  .call_id = member("call_id"),
                  .name = member("name"),
                  .input = member(find_member(item, "arguments") ? "arguments" : "input"),
                  .json = &item};
}

// Goes from the back, so that of several fitting blocks the last one wins.
template <class Matches>
Block* ResponsesBlocks::find_last(ItemType type, Matches matches) {
  for (auto entry = blocks_.rbegin(); entry != blocks_.rend(); ++entry)
    if (entry->second.type == type && matches(entry->second)) return &entry->second;
  return nullptr;
}

Block* ResponsesBlocks::find_for_item(const ItemView& item, OutputIndex index) {
  if (const auto entry = blocks_.find(index.value_or(-1));
      entry != blocks_.end() && entry->second.type == item.type)
    return &entry->second;
  if (!item.id.empty())
    if (Block* block = find_last(item.type, [&](const Block& block) { return block.id == item.id; }))
      return block;
  return find_last(item.type, [&](const Block& block) {
    // Some services change an item's id on the way, but never once it is complete.
    return is_named_call(block, item).value_or(!block.ended || block.id.empty() || item.id.empty());
  });
}

// An index that is still free means a new item, so a block begins there with no search. Without an
// index, or with one held by another type, the search goes by id and then by name among open
// blocks.
Block* ResponsesBlocks::find_for_event(const ItemView& event, OutputIndex index) {
  Block* block = nullptr;
  const auto entry = blocks_.find(index.value_or(-1));
  const bool taken = entry != blocks_.end();
  if (taken && entry->second.type == event.type) block = &entry->second;
  if (!block && (taken || !index)) {
    if (!event.id.empty())
      block = find_last(event.type, [&](const Block& block) { return block.id == event.id; });
    // An event with an unmatched id may join a block by call id or name, but not merely by being
    // of the same type.
    if (!block)
      block = find_last(event.type, [&](const Block& block) {
        return !block.ended && is_named_call(block, event).value_or(event.id.empty());
      });
  }
  if (!block) return &begin(index && !taken ? *index : free_key(), event);
  // Pieces that come after the end are dropped, or they would be added to a finished block.
  if (block->ended) return nullptr;
  update(*block, event);
  return block;
}

// Skips keys that items took by their index: with next_key_ at 0 and keys 0 and 1 in use, this
// gives 2 and leaves 3.
int64_t ResponsesBlocks::free_key() {
  while (blocks_.contains(next_key_)) ++next_key_;
  return next_key_++;
}

Block& ResponsesBlocks::begin(int64_t key, const ItemView& item) {
  Block& block = blocks_[key] = {.type = item.type,
                                 .id = std::string(item.id),
                                 .call_id = std::string(item.call_id),
                                 .name = std::string(item.name),
                                 .input = item.input};
  // The block must be filled by now, because make_call reads its ids, name and input.
  block.index = reply_.begin_block(item.type == ItemType::message     ? Content(TextContent())
                                   : item.type == ItemType::reasoning ? Content(ThinkingContent())
                                                                      : Content(make_call(block)));
  return block;
}

void ResponsesBlocks::begin_item(const ItemView& item, OutputIndex index) {
  Block* block = nullptr;
  if (!index) {
    block = find_for_item(item, index);
  } else if (const auto entry = blocks_.find(*index); entry != blocks_.end()) {
    if (entry->second.type != item.type) return;
    block = &entry->second;
  }
  if (!block) {
    begin(index ? *index : free_key(), item);
    return;
  }
  // The block is here already, perhaps begun by an event ahead of its item, so the item just fills
  // it in.
  update(*block, item);
  if (item.type == ItemType::custom_tool_call && !item.input.empty()) {
    block->input = item.input;
    call_of(*block) = make_call(*block);
  }
}

std::string ResponsesBlocks::parameter_of(const Block& block) const {
  const auto tool = text_tools_.find(block.name);
  return tool == text_tools_.end() ? "input" : tool->second;
}

// A plain input is wrapped as the one text of an object, such as {"input":"ls"}. A function's
// arguments may still lack their end, so they go in as unfinished.
ToolCall ResponsesBlocks::make_call(const Block& block) const {
  ToolCall call{.id = join_ids(block), .name = block.name};
  if (block.type == ItemType::custom_tool_call)
    call.arguments = Json{{parameter_of(block), block.input.view()}};
  else
    call.arguments = ToolArguments::unfinished(block.input);
  return call;
}

// std::get throws unless the content is a call, so this suits just the two call types.
ToolCall& ResponsesBlocks::call_of(const Block& block) {
  return std::get<ToolCall>(reply_.message.content[block.index]);
}

void ResponsesBlocks::add_input(Block& block, std::string_view piece) {
  if (block.type == ItemType::custom_tool_call) return tell_plain_input(block, piece, "");
  block.input += piece;
  call_of(block) = make_call(block);
  // An item may begin with some of its arguments.
  const bool told = std::exchange(block.input_told, true);
  // If an item began with {"a" and the first piece is :1}, the reply is told {"a":1} at once, and
  // from then on each new piece alone.
  reply_.add_arguments(block.index, told ? piece : block.input.view());
}

// Full arguments that continue what has come are told as one more piece: {"a" followed by {"a":1}
// tells :1}. If they differ, the call is replaced and no piece is told, since a piece can't take
// back earlier ones.
void ResponsesBlocks::set_arguments(Block& block, std::string_view arguments) {
  if (!arguments.starts_with(block.input)) {
    block.input = arguments;
    call_of(block) = make_call(block);
  } else if (arguments.size() > block.input.size()) {
    add_input(block, arguments.substr(block.input.size()));
  }
}

// A plain input becomes the JSON of an object with one text, so that all calls look alike.
void ResponsesBlocks::tell_plain_input(Block& block, std::string_view piece, std::string_view closing) {
  // A closed input takes nothing more. An empty piece still passes if it closes, as the end has to
  // be told.
  if (block.input_ended || (piece.empty() && closing.empty())) return;
  std::string json;
  // The first piece also opens the object, with any input the item began with. The pieces l and s
  // and then the end tell {"input":"l, then s, then "}, which join to {"input":"ls"}.
  if (!std::exchange(block.input_told, true))
    json = "{\"" + escape_json(parameter_of(block)) + "\":\"" + escape_json(block.input);
  json.append(escape_json(piece)).append(closing);
  // The plain text is kept beside the JSON, because end_plain_input compares it with the final
  // input.
  block.input += piece;
  block.arguments += json;
  block.input_ended = !closing.empty();
  ToolCall& call = call_of(block);
  call.id = join_ids(block);
  call.name = block.name;
  call.arguments = ToolArguments::unfinished(block.arguments);
  reply_.add_arguments(block.index, json);
}

void ResponsesBlocks::end_plain_input(Block& block, std::string_view input) {
  // While nothing has been told, the final input may replace what the item began with, and is then
  // told whole.
  if (!block.input_told) block.input = {};
  if (input.starts_with(block.input)) tell_plain_input(block, input.substr(block.input.size()), "\"}");
}

void ResponsesBlocks::end_item(const ItemView& item, OutputIndex index) {
  Block* block = find_for_item(item, index);
  // An item that ends without having begun gets its block here, so its content isn't lost.
  end(block ? *block : begin(free_key(), item), item);
}

void ResponsesBlocks::end_all() {
  for (auto& [key, block] : blocks_) end(block, {.type = block.type, .id = "", .call_id = "", .name = ""});
}

void ResponsesBlocks::end(Block& block, const ItemView& item) {
  reply_.flush();  // what waits belongs to the text as it was
  update(block, item);
  // Comes before the check for an ended block, since reasoning may take a fuller item later.
  if (item.type == ItemType::reasoning) return end_reasoning(block, item);
  if (block.ended) return;
  if (item.type == ItemType::message)
    end_message(block, item);
  else
    end_call(block, item);
  block.ended = true;
  reply_.end_block(block.index);
}

void ResponsesBlocks::end_call(Block& block, const ItemView& item) {
  // Tells the closing quote and brace before the block is ended; without a final input, the
  // gathered one is closed.
  if (item.type == ItemType::custom_tool_call)
    end_plain_input(block, item.input.empty() ? block.input.str() : std::string(item.input));
  if (!item.input.empty() && block.input != item.input) block.input = item.input;
  ToolCall call = make_call(block);
  if (item.type == ItemType::function_call) call.arguments = ToolArguments::finished(block.input);
  call_of(block) = std::move(call);
}

void ResponsesBlocks::end_message(Block& block, const ItemView& item) {
  auto& content = std::get<TextContent>(reply_.message.content[block.index]);
  // The finished item's text wins over the pieces. From end_all there is no JSON, so the gathered
  // text stays.
  const std::string text =
      item.json ? join(collect_texts(*item.json, "content", /*with_refusals=*/true), "") : "";
  if (!text.empty() && content.text != text) content.text = text;
  // The signature exists to carry the id, so without one none is written.
  if (block.id.empty()) return;
  JsonObject signature{{"v", 1}, {"id", block.id}};
  const auto phase = item.json ? string_member(*item.json, "phase") : std::nullopt;
  if (phase == "commentary" || phase == "final_answer") signature["phase"] = *phase;
  content.text_signature = write_json(signature);
}

void ResponsesBlocks::end_reasoning(Block& block, const ItemView& item) {
  auto& content = std::get<ThinkingContent>(reply_.message.content[block.index]);
  if (!block.ended && item.json) {
    // The summary comes second, so it wins when the item has both texts.
    for (const std::string_view key : {"content", "summary"})
      if (const std::string text = join(collect_texts(*item.json, key), "\n\n"); !text.empty())
        content.thinking = text;
  }
  // The service wants the whole item back, and may send a fuller one with the end of the reply.
  const bool fuller = item.json && !string_member(*item.json, "encrypted_content").value_or("").empty();
  // Written at the first end, and later if none is there yet or the item brings encrypted content.
  // A later item without that content can't replace a signature that may have it.
  if (!item.id.empty() && item.json && (!block.ended || fuller || !content.thinking_signature))
    content.thinking_signature = write_json(*item.json);
  // A second end may change the signature but must not end the block twice.
  if (std::exchange(block.ended, true)) return;
  reply_.end_block(block.index);
}

}  // namespace corvid::openai
