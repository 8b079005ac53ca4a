#include "ai/providers/openai/call.h"

#include <algorithm>
#include <cstdlib>

#include "ai/providers/adaptable_request.h"
#include "ai/providers/tool_schema.h"

namespace corvid::openai {
namespace {

std::optional<std::string> find_key(const HttpProviderSettings& settings, const StreamOptions& options) {
  if (options.api_key) return options.api_key;
  if (settings.api_key || settings.name != "openai") return settings.api_key;
  const char* key = std::getenv("OPENAI_API_KEY");
  return key && *key ? std::optional<std::string>(key) : std::nullopt;
}

std::string base36(uint32_t number) {
  std::string digits;
  do digits.insert(digits.begin(), "0123456789abcdefghijklmnopqrstuvwxyz"[number % 36]);
  while ((number /= 36) > 0);
  return digits;
}

// Of valid UTF-8.
std::u16string utf16_units(std::string_view text) {
  std::u16string units;
  for (size_t i = 0; i < text.size();) {
    const auto byte = [&] { return static_cast<unsigned char>(text[i++]); };
    const uint32_t lead = byte();
    const int more = lead < 0x80 ? 0 : lead < 0xE0 ? 1 : lead < 0xF0 ? 2 : 3;
    uint32_t point = more == 0 ? lead : lead & (0x3F >> more);
    for (int n = 0; n < more && i < text.size(); ++n) point = point << 6 | (byte() & 0x3F);
    if (point >= 0x10000) units += static_cast<char16_t>(0xD7C0 + (point >> 10));
    units += static_cast<char16_t>(point >= 0x10000 ? 0xDC00 | (point & 0x3FF) : point);
  }
  return units;
}

}  // namespace

std::optional<http::Headers> make_headers(const HttpProviderSettings& settings, const Model& model,
                                          const StreamOptions& options) {
  http::Headers headers;
  add_configured_headers(headers, model, options);
  if (const auto key = find_key(settings, options)) headers.set("authorization", "Bearer " + *key);
  if (!headers.has("authorization") && !headers.has("x-api-key")) return std::nullopt;
  return headers;
}

void add_copilot_headers(http::ClientRequest& request, const Model& model, const ProviderContext& context,
                         const StreamOptions& options) {
  if (model.provider != "github-copilot") return;
  const bool asked = !options.asked_by_program && !context.messages.empty() &&
                     std::holds_alternative<UserMessage>(*context.messages.back());
  const auto add = [&](const char* name, const char* value) {
    if (!request.headers.has(name)) request.headers.add(name, value);
  };
  add("X-Initiator", asked ? "user" : "agent");
  // In a text the quotes would have backslashes.
  for (const std::string_view picture : {R"("type":"image_url")", R"("type":"input_image")"})
    if (request.body->contains(picture)) add("Copilot-Vision-Request", "true");
}

AssistantEventStream start_call(Protocol protocol, const HttpProviderSettings& settings, const Model& model,
                                const ProviderContext& context, const StreamOptions& options) {
  const auto write = [write = protocol.write, settings](const Inquiry& inquiry) {
    return write(settings, inquiry.model, inquiry.context, inquiry.options);
  };
  auto receive = [model, protocol = std::move(protocol),
                  request = AdaptableRequest({model, context, options}, write, send_options(options))](
                     AssistantEventSender& sender) mutable {
    Reply reply(sender, model, protocol.api);
    if (!request.written()) return reply.fail(request.written().error());
    reply.hide_credentials_of(request.written()->headers);
    auto response = request.send(sender.token());
    if (!response && response.error().kind == ErrorKind::invalid)
      return reply.fail({"failed to encode request: " + response.error().message});
    if (!response) return reply.fail(response.error(), response.error().asked_wait);
    reply.start();
    SseReader events(request, *std::move(response), reply, sender.token());
    protocol.read(reply, model, events);
  };
  return start_assistant_event_stream("openai reply", options.cancel, std::move(receive));
}

bool BodyWriter::begin(std::string_view key) {
  json_.key(key);
  const Json* own = own_.if_contains(key);
  if (!own) return true;
  json_.value(*own);
  replaced_.push_back(key);
  return false;
}

void BodyWriter::finish() {
  for (const auto& parameter : own_)
    if (std::ranges::find(replaced_, std::string_view(parameter.key())) == replaced_.end())
      json_.member(parameter.key(), parameter.value());
}

void write_parameters(JsonWriter& json, const Json& original) {
  Json renewed, flat, with_lists;
  const Json& schema = with_items(without_alternatives(in_newest_words(original, renewed), flat), with_lists);
  if (string_member(schema, "type") == "object" && find_member(schema, "properties"))
    return json.member("parameters", schema);
  JsonObject complete = schema.is_object() ? schema.get_object() : JsonObject();
  complete["type"] = "object";
  complete.emplace("properties", JsonObject());
  json.member("parameters", complete);
}

std::string short_text_hash(std::string_view text) {
  uint32_t h1 = 0xdeadbeef, h2 = 0x41c6ce57;
  for (const char16_t unit : utf16_units(text)) {
    h1 = (h1 ^ unit) * 0x9e3779b1;
    h2 = (h2 ^ unit) * 0x5f356495;
  }
  h1 = ((h1 ^ (h1 >> 16)) * 0x85ebca6b) ^ ((h2 ^ (h2 >> 13)) * 0xc2b2ae35);
  h2 = ((h2 ^ (h2 >> 16)) * 0x85ebca6b) ^ ((h1 ^ (h1 >> 13)) * 0xc2b2ae35);
  return base36(h2) + base36(h1);
}

}  // namespace corvid::openai
