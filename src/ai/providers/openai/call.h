// What the two OpenAI protocols share.
#pragma once

#include <functional>
#include <string>
#include <string_view>

#include "ai/providers/http_provider.h"
#include "ai/providers/json_writer.h"
#include "ai/providers/reply.h"
#include "ai/providers/send.h"
#include "ai/providers/sse_reader.h"

namespace corvid::openai {

/// The configured headers with the key as the bearer's token; nothing when neither names a credential. The
/// provider named "openai" also takes the key of OPENAI_API_KEY.
std::optional<http::Headers> make_headers(const HttpProviderSettings& settings, const Model& model,
                                          const StreamOptions& options);

/// GitHub Copilot charges for what people ask, not for each step of a task, and reads pictures only when it
/// is told of them. Other services get nothing.
void add_copilot_headers(http::ClientRequest& request, const Model& model, const ProviderContext& context,
                         const StreamOptions& options);

struct Protocol {
  std::string_view api;
  Result<http::ClientRequest> (*write)(const HttpProviderSettings& settings, const Model& model,
                                       const ProviderContext& context, const StreamOptions& options);
  std::function<void(Reply& reply, const Model& model, SseReader& events)> read;
};
/// Sends a request and has its accepted reply read.
AssistantEventStream start_call(Protocol protocol, const HttpProviderSettings& settings, const Model& model,
                                const ProviderContext& context, const StreamOptions& options);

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

/// Writes what a tool takes, in a form that the services don't refuse. One without properties lists none.
void write_parameters(JsonWriter& json, const Json& schema);

/// The same short text for the same long one.
std::string short_text_hash(std::string_view text);

}  // namespace corvid::openai
