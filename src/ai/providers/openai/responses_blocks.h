// The output items of a Responses reply, each tied to a block of the message.
#pragma once

#include <map>
#include <optional>
#include <string>
#include <string_view>

#include "ai/providers/openai/responses_input.h"
#include "ai/providers/reply.h"

namespace corvid::openai {

enum class ItemType : uint8_t { reasoning, message, function_call, custom_tool_call };

/// What an item says of itself, or an event of its item. What is missing is empty.
struct ItemView {
  ItemType type;
  std::string_view id;
  std::string_view call_id;
  std::string_view name;
  std::string_view input = "";  // of a call: its arguments, or the plain text that it takes
  const Json* json = nullptr;   // the whole item, unless only an event is known
};
/// Nothing for items of other types.
std::optional<ItemView> view_item(const Json& item);

class ResponsesBlocks {
 public:
  /// The service's number for an item, where it gives one.
  using OutputIndex = std::optional<int64_t>;

  struct Block {
    ItemType type;
    size_t index = 0;  // in the message's content
    std::string id, call_id, name;
    SharedText input;          // of a call, as the service sends it
    SharedText arguments;      // the JSON made of a plain input so far
    bool input_told = false;   // to the stream, as far as it has come
    bool input_ended = false;  // only of a plain one
    bool ended = false;
  };

  ResponsesBlocks(Reply& reply, TextTools text_tools) : reply_(reply), text_tools_(std::move(text_tools)) {}

  /// Begins the block of an item that was announced, or takes over what is new about it.
  void begin_item(const ItemView& item, OutputIndex index);
  /// Ends the block of a complete item.
  void end_item(const ItemView& item, OutputIndex index);
  void end_all();

  /// The open block that an event adds to, begun if need be; null when the event comes too late.
  Block* find_for_event(const ItemView& event, OutputIndex index);
  /// More of a call's input.
  void add_input(Block& block, std::string_view piece);
  /// All of it.
  void set_arguments(Block& block, std::string_view arguments);
  void end_plain_input(Block& block, std::string_view input);

 private:
  template <class Matches>
  Block* find_last(ItemType type, Matches matches);
  Block* find_for_item(const ItemView& item, OutputIndex index);
  Block& begin(int64_t key, const ItemView& item);
  int64_t free_key();
  void end(Block& block, const ItemView& item);
  void end_call(Block& block, const ItemView& item);
  void end_message(Block& block, const ItemView& item);
  void end_reasoning(Block& block, const ItemView& item);
  void tell_plain_input(Block& block, std::string_view piece, std::string_view closing);
  ToolCall make_call(const Block& block) const;
  ToolCall& call_of(const Block& block);
  std::string parameter_of(const Block& block) const;

  Reply& reply_;
  const TextTools text_tools_;
  std::map<int64_t, Block> blocks_;  // by output index, or a free number
  int64_t next_key_ = 0;
};

}  // namespace corvid::openai
