/*
 * Writes a conversation straight into the JSON text of a request, noting offsets into that text on
 * the way. A message either leaves text behind or is taken back to where it began. Blocks note the
 * place before their closing brace, so that the cache point can be inserted once it is known which
 * message is the last. The offsets hold only while nothing before them changes, so the insertion
 * has to come after all messages.
 */
#include "ai/providers/anthropic/messages.h"

#include "ai/providers/history.h"

namespace corvid::anthropic {
namespace {

// Serves a single list: the offsets and the set of tools still to be loaded are used up by writing
// it.
class MessagesWriter {
 public:
  MessagesWriter(JsonWriter& json, const Model& model, std::set<std::string_view> deferred_tools)
      : json_(json), model_(model), deferred_tools_(std::move(deferred_tools)) {}

  WrittenMessages write(const std::vector<SharedMessage>& messages) {
    for (size_t i = 0; i < messages.size(); ++i) {
      const AgentMessage& message = *messages[i];
      if (const auto* user = std::get_if<UserMessage>(&message)) write_user(*user);
      if (const auto* reply = std::get_if<AssistantMessage>(&message); reply && !reply_failed(*reply))
        write_reply(*reply);
      if (!std::holds_alternative<ToolResultMessage>(message)) continue;
      // All results of a reply stand in one message.
      std::vector<const ToolResultMessage*> results;
      for (; i < messages.size() && std::holds_alternative<ToolResultMessage>(*messages[i]); ++i)
        results.push_back(&std::get<ToolResultMessage>(*messages[i]));
      // The inner loop stops one past the last result and the outer one steps on by itself, so
      // without this the message after the results would be skipped.
      --i;
      write_results(results);
    }
    return written_;
  }

  void add_cache_point(const Json& cache_control) {
    if (cache_point_ == 0) return;
    std::string& text = json_.text();
    // The later place comes first: an insertion at plain_text_ would shift cache_point_.
    text.insert(cache_point_, ",\"cache_control\":" + write_json(cache_control));
    if (plain_text_ == 0) return;
    // Only a block can carry it.
    text.insert(plain_text_, R"([{"type":"text","text":)");
    // The last character is the brace that closes the message, so block and list are closed before
    // it. "content":"hi" has then become
    // "content":[{"type":"text","text":"hi","cache_control":{...}}].
    text.insert(text.size() - 1, "}]");
  }

 private:
  // A message in which nothing gets written is taken back.
  void write_message(std::string_view role, const auto& write_content) {
    std::string& text = json_.text();
    const size_t begin = text.size();
    // Both marks start at zero, so that afterwards they speak of this message alone. If it proves
    // empty they are put back, and still fit because the text before it is unchanged.
    const size_t cache_point = std::exchange(cache_point_, 0);
    const size_t plain_text = std::exchange(plain_text_, 0);
    bool empty = false;
    json_.object([&] {
      json_.member("role", role);
      json_.array("content", [&] {
        const size_t content_begin = text.size();
        write_content();
        empty = text.size() == content_begin;
      });
    });
    if (empty) {
      text.resize(begin);
      cache_point_ = cache_point;
      plain_text_ = plain_text;
    } else {
      ++written_.count;
      written_.end_with_results = false;
      // The mark is dropped rather than put back, so a user message before the reply isn't marked
      // in its stead.
      if (role != "user") cache_point_ = 0;
    }
  }

  // Parts go through write_message. Plain text is written as a bare string, and plain_text_
  // remembers where it begins in case add_cache_point has to make a block of it.
  void write_user(const UserMessage& message) {
    if (const auto* blocks = std::get_if<std::vector<Content>>(&message.content)) {
      std::vector<Content> replaced;
      return write_message("user",
                           [&] { write_parts(readable_content(model_, *blocks, omitted_image, replaced)); });
    }
    const auto& text = std::get<SharedText>(message.content);
    // Leaves before anything is written, so the marks of the message before stay valid.
    if (is_blank(text)) return;
    json_.object([&] {
      json_.member("role", "user");
      json_.key("content");
      plain_text_ = json_.text().size();
      json_.value(text);
      cache_point_ = json_.text().size();
    });
    ++written_.count;
    written_.end_with_results = false;
  }

  // A thought counts as the model's own only if the whole reply does and the block stands before
  // answer_end. Other thoughts are handed on as foreign ones.
  void write_reply(const AssistantMessage& reply) {
    const bool own = is_own_reply(reply, model_);
    const Content* const answer_end = reply.content.data() + size_with_answer(reply.content);
    write_message("assistant", [&] {
      for (const Content& block : reply.content) {
        if (const auto* text = std::get_if<TextContent>(&block)) write_text(text->text);
        if (const auto* thinking = std::get_if<ThinkingContent>(&block))
          write_thinking(*thinking, own && &block < answer_end);
        if (const auto* call = std::get_if<ToolCall>(&block)) write_call(*call);
      }
    });
  }

  // An own thought stays one if its signature isn't blank, or if the model allows that and the
  // thought itself has text. Otherwise it is written as plain text. A redacted thought that isn't
  // own leaves nothing behind.
  void write_thinking(const ThinkingContent& block, bool own) {
    const std::string_view signature = block.thinking_signature ? block.thinking_signature->view() : "";
    const bool unsigned_allowed =
        compat_of<AnthropicMessagesCompat>(model_).allow_empty_signature.value_or(false);
    if (block.redacted) {
      if (own) write_block("redacted_thinking", [&] { json_.member("data", signature); });
    } else if (own && (!is_blank(signature) || (unsigned_allowed && !is_blank(block.thinking)))) {
      write_block("thinking", [&] {
        json_.member("thinking", block.thinking);
        json_.member("signature", is_blank(signature) ? "" : signature);
      });
    } else {
      write_text(block.thinking);
    }
  }

  // The id takes the same way through sanitize_call_id as in write_result. Changing one alone
  // would part calls from their results.
  void write_call(const ToolCall& call) {
    write_block("tool_use", [&] {
      json_.member("id", sanitize_call_id(call.id));
      json_.member("name", call.name);
      json_.member("input", object_arguments(call));
    });
  }

  // Works in two passes: all tool_result blocks first, then the content of those that loaded
  // tools. If B of the results A, B and C loads a tool, the message holds A, B, C and then the
  // content of B.
  void write_results(const std::vector<const ToolResultMessage*>& results) {
    write_message("user", [&] {
      std::vector<const ToolResultMessage*> apart;
      for (const ToolResultMessage* result : results)
        if (!write_result(*result)) apart.push_back(result);
      cache_point_ = 0;  // a result can't take it
      std::vector<Content> replaced;
      std::string joined;
      for (const ToolResultMessage* result : apart) {
        const auto& content = readable_content(model_, result->content, omitted_tool_image, replaced);
        if (has_images(content))
          write_parts(content);
        else
          write_text(text_of(content, joined));
      }
    });
    // Content written apart has set the mark again through write_block; zero means that there was
    // none. This has to follow write_message, which clears the flag.
    written_.end_with_results = cache_point_ == 0;
  }

  // A result that loads tools can hold nothing else: false when its content has to follow apart.
  bool write_result(const ToolResultMessage& result) {
    std::vector<std::string_view> loaded;
    // Erasing the name makes the first result that has it the one that loads the tool. A later
    // result with the same name keeps its content in place.
    for (const std::string& name : result.added_tool_names)
      if (deferred_tools_.erase(name) > 0) loaded.push_back(name);
    std::vector<Content> replaced;
    std::string joined;
    const auto& content = readable_content(model_, result.content, omitted_tool_image, replaced);
    write_block("tool_result", [&] {
      json_.member("tool_use_id", sanitize_call_id(result.tool_call_id));
      json_.key("content");
      if (!loaded.empty())
        json_.array([&] {
          for (const std::string_view name : loaded)
            write_block("tool_reference", [&] { json_.member("tool_name", name); });
        });
      else if (has_images(content))
        json_.array([&] { write_parts(content); });
      else
        json_.value(text_of(content, joined));
      json_.member("is_error", result.is_error);
    });
    return loaded.empty();
  }

  // Content that is neither text nor image is passed over.
  void write_parts(const std::vector<Content>& content) {
    for (const Content& block : content) {
      if (const auto* text = std::get_if<TextContent>(&block)) write_text(text->text);
      if (const auto* image = std::get_if<ImageContent>(&block)) write_image(*image);
    }
  }

  // The service refuses blank texts.
  void write_text(std::string_view text) {
    if (!is_blank(text)) write_block("text", [&] { json_.member("text", text); });
  }

  void write_image(const ImageContent& image) {
    write_block("image", [&] {
      json_.object("source", [&] {
        json_.member("type", "base64");
        json_.member("media_type", image.mime_type);
        json_.member("data", image.data);
      });
    });
  }

  void write_block(std::string_view type, const auto& write_members) {
    json_.object([&] {
      json_.member("type", type);
      write_members();
      // Taken after the members and before the closing brace. A block inside another sets it first
      // and the outer one then overwrites it, so a tool_reference never keeps the mark.
      cache_point_ = json_.text().size();
    });
  }

  JsonWriter& json_;
  const Model& model_;
  // Those not loaded so far. The views point to names that others own and that must outlive the
  // writer.
  std::set<std::string_view> deferred_tools_;
  WrittenMessages written_;
  // Where the last message takes the cache point, and where its text begins if it is a plain one; or zero.
  size_t cache_point_ = 0;
  size_t plain_text_ = 0;
};

}  // namespace

WrittenMessages write_messages(JsonWriter& json, const Model& model,
                               const std::vector<SharedMessage>& messages, const Json& cache_control,
                               std::set<std::string_view> deferred_tools) {
  MessagesWriter writer(json, model, std::move(deferred_tools));
  WrittenMessages written;
  json.array([&] {
    written = writer.write(messages);
    // Has to happen while the list is open: add_cache_point counts on the text ending with the
    // brace of the last message, not with the bracket of the list.
    if (!cache_control.is_null()) writer.add_cache_point(cache_control);
  });
  return written;
}

}  // namespace corvid::anthropic
