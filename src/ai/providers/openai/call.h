// What the two OpenAI protocols share.
#pragma once

#include <functional>
#include <string>
#include <string_view>

#include "ai/providers/http_provider.h"
#include "ai/providers/json_writer.h"
#include "ai/providers/reply.h"
#include "ai/providers/sse_reader.h"

namespace corvid::openai {

/// The configured headers with the key as the bearer's token; nothing when neither names a credential. The
/// provider named "openai" also takes the key of OPENAI_API_KEY.
std::optional<http::Headers> make_headers(const HttpProviderSettings& settings, const Model& model,
                                          const StreamOptions& options);

/// Sends the request, which may be the reason why there is none, and has its accepted reply read.
AssistantEventStream start_call(
    std::string_view api, const Model& model, const StreamOptions& options,
    Result<http::ClientRequest> request,
    std::function<void(Reply& reply, const Model& model, SseReader& events)> read);

/// The members of a request's body. The model's own sampling parameters replace those of the same name, and
/// the others follow at the end.
class BodyWriter {
 public:
  BodyWriter(JsonWriter& json, const JsonObject& sampling_params) : json_(json), own_(sampling_params) {}

  void add(std::string_view key, const auto& value) {
    if (begin(key)) json_.value(value);
  }
  /// True when the caller has to write the value.
  bool begin(std::string_view key);
  void finish();

 private:
  JsonWriter& json_;
  const JsonObject& own_;
  std::vector<std::string_view> replaced_;
};

/// Writes what a tool takes. The services refuse a schema that lists no properties, as those of tools without
/// arguments may do, and with it the whole request.
void write_parameters(JsonWriter& json, const Json& schema);

/// The same short text for the same long one.
std::string short_text_hash(std::string_view text);

}  // namespace corvid::openai
