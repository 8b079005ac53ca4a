// What a scripted model says, told once for all protocols: the server answers in the one it is asked in.
#pragma once

#include <deque>
#include <memory>
#include <string>
#include <variant>
#include <vector>

#include "base/json.h"
#include "support/model_server.h"

namespace corvid::test {

// Each of these begins a block of the reply. Its text is sent in pieces of `piece` bytes.

struct Say {
  std::string text;
  size_t piece = SIZE_MAX;
};
struct Think {
  std::string text;
  size_t piece = SIZE_MAX;
  std::string signature = "signed";
};
struct Call {
  std::string name;
  std::string arguments;  // JSON, or the plain input of a tool that takes such
  size_t piece = SIZE_MAX;
  std::string id = "";  // made up when empty
};
/// More text of the block before it, for when something else comes in between.
struct More {
  std::string text;
  size_t piece = SIZE_MAX;
};
/// Bytes of the stream as they are, between two events.
struct Raw {
  std::string bytes;
};

using Part = std::variant<Say, Think, Call, More, Raw, Gate, std::chrono::milliseconds, Cut, Silence>;

struct TokenCounts {
  int64_t input = 100;  // what was read from the cache included
  int64_t cached = 20;
  int64_t output = 10;
};

struct ModelReply {
  std::vector<Part> parts;
  /// "stop", "length", "tool_use" or the protocol's own word. When empty, as the parts demand.
  std::string ending = "";
  TokenCounts tokens = {};
};

/// Answers one request after the other. Copies share the script. Like the real services it refuses a
/// tool call without its result and a result without its call, among other things.
class ModelScript {
 public:
  /// A bare Reply stands for anything that isn't a model's: a status, a silent server.
  using Answer = std::variant<ModelReply, Reply>;

  ModelScript(std::vector<Answer> answers = {});
  void add(Answer answer) const;
  /// From now on any conversation is taken.
  void allow_faults() const;

  /// For ModelServer. Without an answer left, the status is 500.
  Reply operator()(const RecordedRequest& request) const;

 private:
  struct State;
  std::shared_ptr<State> state_;
};

/// The reply to this request, in its protocol.
Reply tell(const ModelReply& reply, const RecordedRequest& request);

}  // namespace corvid::test
