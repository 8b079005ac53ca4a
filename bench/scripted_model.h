// A model in a process of its own, so that its work isn't counted, and curl as the peer of all who listen to
// it.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "ai/model.h"
#include "base/json.h"
#include "base/task.h"
#include "bench/measurement.h"
#include "os/process.h"

namespace corvid::bench {

class ScriptedModel {
 public:
  ScriptedModel();

  const std::string& url() const { return url_; }
  void say_next(const Json& part) const;

 private:
  std::optional<ChildProcess> process_;
  std::string url_;
  TaskGroup tasks_;
};

/// So many pieces of five bytes.
Json text_of_pieces(size_t count);

struct Protocol {
  std::string_view api;
  std::string_view path;
  std::string_view conversation;  // the key that holds it
};
constexpr Protocol anthropic{model_api::anthropic_messages, "/v1/messages", "messages"};
constexpr Protocol completions{model_api::openai_completions, "/v1/chat/completions", "messages"};
constexpr Protocol responses{model_api::openai_responses, "/v1/responses", "input"};

// Processor time in milliseconds.

double own_cpu_milliseconds();
double receive_with_curl(const ScriptedModel& server, const Protocol& protocol, const Json& part);

}  // namespace corvid::bench
