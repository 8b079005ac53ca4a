// What every model provider offers, and what a request says besides the conversation.
#pragma once

#include <chrono>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "ai/event_stream.h"
#include "ai/message.h"
#include "ai/model.h"
#include "ai/tool.h"
#include "base/cancel.h"
#include "http/message.h"

namespace corvid {

/// What a model reads.
struct ProviderContext {
  std::optional<SharedText> system_prompt;
  std::vector<SharedMessage> messages;  // oldest first, without custom messages
  std::vector<Tool> tools;
};

/// How long a service may keep what it has read, to read it again for less.
enum class CacheRetention : uint8_t { none, short_, long_ };

/// How many tokens a level of thinking may take.
using ThinkingBudgets = std::map<ThinkingLevel, uint64_t>;

struct StreamOptions {
  http::Headers headers;
  std::map<std::string, std::string> metadata;
  std::optional<uint64_t> max_tokens;
  std::optional<double> temperature;
  ThinkingBudgets thinking_budgets;      // a provider has its own for the levels left out
  std::optional<std::string> api_key;    // instead of the provider's own
  bool api_key_is_token = false;         // goes out as a bearer's, also where keys have their own header
  std::string refusal_advice;            // what a person can do when the service refuses the key
  std::optional<std::string> cache_key;  // requests with the same key share a cache
  std::optional<uint32_t> max_retries;
  std::chrono::milliseconds max_retry_delay = std::chrono::minutes(1);      // 0: any
  std::chrono::milliseconds request_timeout = std::chrono::minutes(10);     // until the reply begins
  std::chrono::milliseconds stream_idle_timeout = std::chrono::minutes(5);  // between pieces; 0: none
  CancelToken cancel;
  CacheRetention cache_retention = CacheRetention::short_;
  std::optional<ThinkingLevel> reasoning;  // lowered to what the model supports
  bool asked_by_program = false;           // its last message isn't what a person has said
  /// Newer models sign their thoughts over all that stood before them, and their service refuses a
  /// conversation that has changed there, be it by a summary or another tool. It leaves such thoughts out if
  /// told to.
  bool leave_out_moved_thoughts = false;
  bool has_less_room = false;  // for its answer than the length of the prompt tells
};

/// What the settings say about every request. What is absent stays as it was.
struct StreamSettings {
  std::optional<std::chrono::milliseconds> request_timeout;
  std::optional<std::chrono::milliseconds> stream_idle_timeout;
  std::optional<uint32_t> max_retries;
  std::optional<std::chrono::milliseconds> max_retry_delay;
  std::optional<CacheRetention> cache_retention;
  std::optional<ThinkingBudgets> thinking_budgets;  // replace all others
  http::Headers headers;                            // each replaces those of its name
  std::map<std::string, std::string> metadata;
};

StreamOptions merge_stream_options(const StreamSettings& settings, StreamOptions options);

/// Asks again for replies that a service delivers later.
class DeferredPoller {
 public:
  virtual ~DeferredPoller() = default;
  virtual AssistantEventStream poll_deferred(const DeferredHandle& handle, const StreamOptions& options) = 0;
};

/// Several requests may run at once. A stream owns what it needs: it outlives the provider if it must.
class ModelProvider {
 public:
  virtual ~ModelProvider() = default;
  /// A model's `provider` finds its provider by this.
  virtual const std::string& name() const = 0;
  virtual const std::vector<Model>& models() const = 0;
  /// Returns at once. Whatever fails, a missing key included, is the stream's terminal event.
  virtual AssistantEventStream stream(const Model& model, const ProviderContext& context,
                                      const StreamOptions& options) = 0;
  /// Null where a service has no such replies.
  virtual DeferredPoller* deferred_poller() { return nullptr; }
};

}  // namespace corvid
