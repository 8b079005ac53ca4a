// A conversation as services take it, whoever wrote its replies.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "ai/message.h"
#include "ai/model.h"

namespace corvid {

/// The conversation as services insist on it, for each request: exactly one result for each tool call, right
/// behind the reply that made it. Which calls were interrupted, `repair_orphaned_tool_calls` has said before.
/// Missing ones are made up; those that answer no call are left out, as are all that answer a failed
/// reply. Its calls must not be sent either.
///
/// Models also call tools by names that no service takes, and some services forget the id or use one again:
/// such calls get names and ids that pass. Messages are shared, not copied, unless that changes them.
std::vector<SharedMessage> pair_tool_results(const std::vector<SharedMessage>& messages);

bool reply_failed(const AssistantMessage& reply);
/// Whether this very model wrote the reply, and can read what only it understands.
bool is_own_reply(const AssistantMessage& reply, const Model& model);

/// The id of a call that another model made, as every service takes it: up to 64 ASCII letters, digits,
/// "-" and "_".
std::string sanitize_call_id(std::string_view id);

/// The call's arguments. Models also write lists and texts, for which services refuse the whole conversation:
/// nothing stands in their place.
const Json& object_arguments(const ToolCall& call);

/// How many of a reply's blocks come up to its last word or call. Services refuse signed thinking that
/// nothing follows, as when a reply was cut off meanwhile.
size_t size_with_answer(const std::vector<Content>& reply);

bool reads_images(const Model& model);

/// What stands for an image that the model can't read: in what the user said, and in a tool's result.
inline constexpr std::string_view omitted_image = "(image omitted: model does not support images)";
inline constexpr std::string_view omitted_tool_image = "(tool image omitted: model does not support images)";

/// The content as the model can read it: if need be a copy, made in `replaced`, with one note for each run
/// of images.
const std::vector<Content>& readable_content(const Model& model, const std::vector<Content>& content,
                                             std::string_view note, std::vector<Content>& replaced);

/// An empty text beside other content, as when somebody sends a picture without a word. Some services refuse
/// it.
bool is_needless(const Content& block, const std::vector<Content>& content);

/// All text in the content, with line feeds between the blocks. `joined` holds it if there are several.
std::string_view text_of(const std::vector<Content>& content, std::string& joined);

bool is_blank(std::string_view text);

}  // namespace corvid
