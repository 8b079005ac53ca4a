// Commands that start, feed and stop runs.
#include "core/agent/commands.h"

namespace corvid {
namespace {

// A text, or the text blocks of a list, one below the other.
std::string read_text(const Json& message) {
  if (message.is_string()) return std::string(message.get_string());
  std::string text;
  bool first = true;
  if (message.is_array())
    for (const Json& block : message.get_array()) {
      const auto part = string_member(block, "text");
      if (string_member(block, "type") != "text" || !part) continue;
      // The flag, not an empty text, tells which block is first: an empty first block still gets
      // its line break, so the blocks "" and "b" give "\nb".
      if (!std::exchange(first, false)) text += '\n';
      text += *part;
    }
  return text;
}

void add_image(std::vector<ImageContent>& images, const Json& source, std::string_view type_key) {
  // An image without its data or its type is dropped without an error, and the rest of the command
  // goes on.
  const auto data = string_member(source, "data"), type = string_member(source, type_key);
  if (data && type) images.push_back({.data = *data, .mime_type = std::string(*type)});
}

// Clients send images beside the text or among its blocks.
std::vector<ImageContent> read_images(const Json& command) {
  std::vector<ImageContent> images;
  // Those of the list come first, then those among the blocks. An image that is given in both
  // places is there twice.
  if (const Json* list = find_member(command, "images"); list && list->is_array())
    for (const Json& image : list->get_array()) add_image(images, image, "mimeType");
  if (const Json* blocks = find_member(command, "message"); blocks && blocks->is_array())
    for (const Json& block : blocks->get_array())
      if (const Json* source = find_member(block, "source");
          source && string_member(block, "type") == "image")
        add_image(images, *source, "media_type");
  return images;
}

Json queues_json(const QueuedTexts& queues) {
  return {{"steering", JsonArray(queues.steering.begin(), queues.steering.end())},
          {"followUp", JsonArray(queues.follow_up.begin(), queues.follow_up.end())}};
}

}  // namespace

Result<Json> prompt_agent(NativeBackend& backend, const Json& command) {
  // Without a message, or with one that is neither a text nor a list, the prompt gets an empty
  // text. Whatever streamingBehavior says other than "steer", or if it is missing, the text counts
  // as a follow-up.
  const Json* message = find_member(command, "message");
  const bool steers = string_member(command, "streamingBehavior") == "steer";
  const bool queued = TRY(backend.prompt(message ? read_text(*message) : "", read_images(command),
                                         steers ? QueueKind::steer : QueueKind::follow_up));
  return JsonObject{{"queued", queued}};
}

Result<Json> abort_run(NativeBackend& backend, const Json& /*command*/) {
  // If this fails, the error goes straight back and no queues are published.
  TRY(backend.abort());
  backend.publish_queues();
  return queues_json({});  // what is queued stays there
}

Result<Json> clear_queue(NativeBackend& backend, const Json& /*command*/) {
  // The queues are published after they have been emptied, so watchers see the new state. The
  // removed texts go back in the answer, and the key "images" is there only if images were queued
  // too.
  const QueuedTexts cleared = TRY(backend.harness().clear_queue());
  backend.publish_queues();
  Json answer = queues_json(cleared);
  if (!cleared.images.empty()) answer.get_object()["images"] = to_json(cleared.images);
  return answer;
}

}  // namespace corvid
