/*
 * Turns a scripted answer into the steps of a server's reply. The request's path picks a Speaker
 * for the protocol, and the Teller visits the parts in order, asking that Speaker for the bytes
 * and passing gates, pauses and cuts through as steps of their own. Before an answer is taken, the
 * request is checked for faults and refused with 400 if it has one, unless faults are allowed.
 * Copies of a script share one state, so answers are used up across them.
 */
#include "support/model_script.h"

#include <algorithm>
#include <mutex>

#include "base/guarded.h"
#include "base/ids.h"
#include "support/model_protocol.h"

namespace corvid::test {
namespace {

std::unique_ptr<Speaker> find_speaker(const RecordedRequest& request) {
  // A body that can't be parsed becomes null, which isn't an object, so such a request finds no
  // speaker.
  const Json body = parse_json(request.body).value_or(nullptr);
  if (!body.is_object()) return nullptr;
  if (request.target.ends_with("/v1/messages")) return new_anthropic_speaker(body);
  if (request.target.ends_with("/chat/completions")) return new_completions_speaker(body, request.target);
  if (request.target.ends_with("/responses")) return new_responses_speaker(body);
  return nullptr;
}

Reply refuse(int status, std::string_view message) {
  return {.status = status,
          .headers = {{"Content-Type", "application/json"}},
          .steps = {write_json({{"error", {{"type", "invalid_request_error"}, {"message", message}}}})}};
}

// Searches the schema to its depth, through objects and arrays alike. A property {"type": "array"}
// inside "properties" is found even when the outer schema is an object.
bool lacks_items(const Json& schema) {
  if (schema.is_array()) return std::ranges::any_of(schema.get_array(), lacks_items);
  if (!schema.is_object()) return false;
  if (string_member(schema, "type") == "array" && !find_member(schema, "items")) return true;
  return std::ranges::any_of(schema.get_object(),
                             [](const auto& member) { return lacks_items(member.value()); });
}

/// Why the services refuse a request for one of its tools; empty when they don't.
std::string find_faulty_tool(const Json& request) {
  for (const Json& tool : list_member(request, "tools")) {
    const Json* own = find_member(tool, "input_schema");  // which is not as strict
    const Json* function = find_member(tool, "function");
    // The schema is the tool's own "input_schema", or "parameters" within "function", or
    // "parameters" directly on the tool, looked for in this order.
    const Json& schema = own ? *own : member_or_null(function ? *function : tool, "parameters");
    if (schema.is_null()) continue;
    for (const char* key : {"anyOf", "oneOf", "allOf", "enum", "not"})
      if (find_member(schema, key)) return fmt::format("schema does not support {} at the top level", key);
    if (!own && lacks_items(schema)) return "Invalid schema for function: array schema missing items";
  }
  return "";
}

/// Turns the parts into the steps of the server.
class Teller {
 public:
  // The opening bytes of the reply become the first step, ahead of whatever the parts hold.
  explicit Teller(Speaker& speaker) : speaker_(speaker) { steps_.push_back(speaker.begin()); }

  // Neither this nor a gate or pause touches the open block, so More can go on with it afterwards.
  void operator()(const Raw& raw) { steps_.push_back(raw.bytes); }
  void operator()(const More& more) { add_pieces(more.text, more.piece); }
  void operator()(const Say& block) {
    begin(block);
    add_pieces(block.text, block.piece);
  }
  void operator()(const Think& block) {
    begin(block);
    add_pieces(block.text, block.piece);
  }
  // Taken by value, because a missing id is filled in here while the script's own part stays
  // unchanged.
  void operator()(Call block) {
    ++calls_;
    if (block.id.empty()) block.id = new_id("call");
    begin(block);
    add_pieces(block.arguments, block.piece);
  }
  void operator()(const auto& control) { steps_.push_back(control); }

  std::vector<Step> finish(const ModelReply& reply) {
    if (open_) steps_.push_back(speaker_.end_block());
    // An ending given in the reply wins. Otherwise one call or more gives "tool_use", and none
    // gives "stop".
    const std::string usual = calls_ > 0 ? "tool_use" : "stop";
    steps_.push_back(speaker_.end(reply.ending.empty() ? usual : reply.ending, reply.tokens));
    // The steps are moved out, so a Teller is good for one reply.
    return std::move(steps_);
  }

 private:
  void begin(const auto& block) {
    // Closes the block before, if there is one, and marks the new one as open in the same step.
    if (std::exchange(open_, true)) steps_.push_back(speaker_.end_block());
    steps_.push_back(speaker_.begin_block(block));
  }
  void add_pieces(std::string_view text, size_t size) {
    // "hello" in pieces of 2 gives "he", "ll" and "o". Empty text gives no piece, and the default
    // size sends everything in one. The size must be at least 1, or the text would never get
    // shorter.
    for (; !text.empty(); text.remove_prefix(std::min(size, text.size())))
      steps_.push_back(speaker_.piece(text.substr(0, size)));
  }

  Speaker& speaker_;
  std::vector<Step> steps_;
  bool open_ = false;
  int calls_ = 0;
};

}  // namespace

struct ModelScript::State {
  struct Answers {
    std::deque<Answer> next;
    // Given when the queue is empty, and copied rather than moved, so it serves any number of
    // requests.
    Answer last = refuse(500, "the script has no answer left");
  };
  Guarded<Answers> answers;
  // Atomic because it is read and set outside the guard of the answers.
  std::atomic<bool> faults_allowed = false;
};

ModelScript::ModelScript(std::vector<Answer> answers) : state_(std::make_shared<State>()) {
  for (Answer& answer : answers) add(std::move(answer));
}

void ModelScript::add(Answer answer) const {
  state_->answers.with([&](auto& answers) { answers.next.push_back(std::move(answer)); });
}

void ModelScript::set_last_answer(Answer answer) const {
  state_->answers.with([&](auto& answers) { answers.last = std::move(answer); });
}

void ModelScript::allow_faults() const {
  state_->faults_allowed = true;
}

Reply ModelScript::operator()(const RecordedRequest& request) const {
  // A refused request returns before the queue is touched, so the next good one still gets the
  // answer meant for it. Without a speaker there is no check, and a bare Reply can still answer.
  if (const auto speaker = find_speaker(request); speaker && !state_->faults_allowed)
    for (const std::string& fault :
         {speaker->find_fault(), find_faulty_tool(parse_json(request.body).value_or(nullptr))})
      if (!fault.empty()) return refuse(400, fault);
  const Answer answer = state_->answers.with([](auto& answers) {
    if (answers.next.empty()) return answers.last;
    Answer first = std::move(answers.next.front());
    answers.next.pop_front();
    return first;
  });
  if (const auto* reply = std::get_if<ModelReply>(&answer)) return tell(*reply, request);
  return std::get<Reply>(answer);
}

Reply tell(const ModelReply& reply, const RecordedRequest& request) {
  // A fresh speaker for this reply, apart from the one that served the check.
  const auto speaker = find_speaker(request);
  if (!speaker) return refuse(404, "no model speaks this protocol");
  Teller teller(*speaker);
  for (const Part& part : reply.parts) std::visit(teller, part);
  return {.headers = {{"Content-Type", "text/event-stream"}}, .steps = teller.finish(reply)};
}

std::string sse_event(std::string_view name, const Json& data) {
  std::string event;
  if (!name.empty()) event = fmt::format("event: {}\n", name);
  // The empty line ends the event; without it a reader would go on collecting.
  return event + "data: " + write_json(data) + "\n\n";
}

std::string new_id(std::string_view prefix) {
  return fmt::format("{}_{}", prefix, random_hex(16));
}

bool is_plain_id(std::string_view id) {
  // "call_1f" passes, while "a.b" and an empty id don't. The unsigned type matters, since isalnum
  // is undefined for negative values.
  return !id.empty() && id.size() <= 64 &&
         std::ranges::all_of(id, [](unsigned char c) { return std::isalnum(c) || c == '-' || c == '_'; });
}

}  // namespace corvid::test
