// The scripted provider: it calls no service and streams the replies that it was given beforehand.
#pragma once

#include <chrono>
#include <deque>
#include <functional>
#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "ai/provider.h"
#include "base/guarded.h"

namespace corvid {

struct ScriptedProviderConfig {
  double tokens_per_second = 0;  // a token is four bytes; 0: as fast as the reader takes them
  uint64_t min_chunk_tokens = 3;
  uint64_t max_chunk_tokens = 5;
  /// Cancels the request's own token when a reply has run this long.
  std::optional<std::chrono::nanoseconds> abort_after;
};

/// A reply, or a function that makes one of what the model was asked. It runs on the stream's task.
using ScriptedResponse =
    std::variant<AssistantMessage, std::function<AssistantMessage(const ProviderContext& context)>>;

/// What asking for a deferred reply gives: the reply, a new handle to ask with, or a failure.
using DeferredPollScript = std::variant<AssistantMessage, DeferredHandle, std::string>;

/// Gives its replies in the order in which they were added, one to each request. Their model is the
/// one asked for, their usage an estimate; without a stop reason they end as an error.
class ScriptedProvider final : public ModelProvider, public DeferredPoller {
 public:
  explicit ScriptedProvider(std::vector<Model> models = {}, ScriptedProviderConfig config = {})
      : models_(std::move(models)), config_(config) {}

  void add_response(ScriptedResponse response);
  void add_deferred_poll(DeferredPollScript poll);

  uint64_t calls() const;
  /// Of each request so far.
  std::vector<std::optional<std::string>> cache_keys() const;
  std::vector<std::optional<uint64_t>> output_limits() const;

  const std::string& name() const override { return name_; }
  const std::vector<Model>& models() const override { return models_; }
  AssistantEventStream stream(const Model& model, const ProviderContext& context,
                              const StreamOptions& options) override;
  DeferredPoller* deferred_poller() override { return this; }
  AssistantEventStream poll_deferred(const DeferredHandle& handle, const StreamOptions& options) override;

 private:
  struct Script {
    std::deque<ScriptedResponse> responses;
    std::deque<DeferredPollScript> deferred_polls;
    std::vector<std::optional<std::string>> cache_keys;
    std::vector<std::optional<uint64_t>> output_limits;
  };

  const std::string name_ = "faux";
  const std::vector<Model> models_;
  const ScriptedProviderConfig config_;
  Guarded<Script> script_;
};

}  // namespace corvid
