/*
 * Turns what a script says into the nested events of a run: turns within the run, messages within
 * a turn, blocks within a reply. Methods open what they need and close what is in the way, so
 * write can be called at any point and begins the run, turn and reply by itself. Finished messages
 * pass through finish, which stores them in the session and collects them for the last event. The
 * state is not locked here, so one thread at a time has to drive a run.
 */
#include "support/engine/run.h"

namespace corvid::test {
namespace {

// Each reply reports these same numbers; the total is 100 + 10 + 20 + 0 = 130, and the costs add
// up to 0.003 likewise.
const Json usage =
    parse_json(R"({"input": 100, "output": 10, "cacheRead": 20, "cacheWrite": 0, "totalTokens": 130,
    "cost": {"input": 0.001, "output": 0.002, "cacheRead": 0, "cacheWrite": 0, "total": 0.003}})")
        .value();

Json text_block(std::string_view text) {
  return {{"type", "text"}, {"text", text}};
}

Json user_message(std::string_view text) {
  return {{"role", "user"}, {"content", JsonArray{text_block(text)}}, {"timestamp", now_ms()}};
}

}  // namespace

void EngineRun::begin_turn() {
  // Later calls within a turn do nothing, and a later turn sends only turn_start. The first call
  // sends agent_start, turn_start and then the question, in that order.
  const bool first = !std::exchange(begun_, true);
  if (first) {
    session_.streaming = true;
    send_({{"type", "agent_start"}});
  }
  if (!std::exchange(in_turn_, true)) send_({{"type", "turn_start"}});
  if (first) add(user_message(question_));
}

void EngineRun::ask(std::string_view text) {
  if (in_turn_) end_turn();
  // If nothing has been written yet, this adds the run's own question first, so the new text comes
  // second.
  begin_turn();
  add(user_message(text));
}

void EngineRun::begin_reply() {
  begin_turn();
  // A reply that is not empty is still open and is carried on; end_reply empties it.
  if (!reply_.empty()) return;
  const Json model = session_.model();
  reply_ = {{"role", "assistant"},     {"content", JsonArray()},
            {"api", "scripted"},       {"provider", model.at("provider")},
            {"model", model.at("id")}, {"usage", usage},
            {"stopReason", "stop"},    {"timestamp", now_ms()}};
  send_({{"type", "message_start"}, {"message", reply_}});
}

void EngineRun::update(std::string_view event, const Json& members) {
  JsonObject step{{"type", event}};
  for (const auto& member : members.as_object()) step.insert(member);
  // Carries the whole reply so far besides the step, so callers change the content first if the
  // message is to show it.
  send_({{"type", "message_update"}, {"message", reply_}, {"assistantMessageEvent", step}});
}

void EngineRun::write(std::string_view kind, std::string_view text) {
  begin_reply();
  end_block();
  block_ = kind;
  // The kind names both the type and the member with the text, as in {"type": "thinking",
  // "thinking": ""}; write_more and end_block find the text by it.
  content().push_back({{"type", kind}, {kind, ""}});
  update(block_ + "_start", {{"contentIndex", content().size() - 1}});
  write_more(text);
}

void EngineRun::write_more(std::string_view text) {
  // write sets block_ before it comes back here, so this does not go round in circles.
  if (block_.empty()) return write("text", text);
  while (!text.empty()) {
    // Cuts after each space: "You said: hi" goes out as "You ", "said: " and "hi". Without a
    // space, find gives npos, and the minimum makes the piece the whole rest.
    const std::string_view piece = text.substr(0, std::min(text.find(' '), text.size() - 1) + 1);
    text.remove_prefix(piece.size());
    content().back().at(block_).as_string().append(piece);
    update(block_ + "_delta", {{"contentIndex", content().size() - 1}, {"delta", piece}});
  }
}

void EngineRun::end_block() {
  if (block_.empty()) return;
  // Emptied here, so a second call does nothing and the next write_more opens a new block.
  const std::string kind = std::exchange(block_, {});
  update(kind + "_end", {{"contentIndex", content().size() - 1}, {"content", content().back().at(kind)}});
}

void EngineRun::call(std::string_view tool, const Json& arguments) {
  begin_reply();
  end_block();
  running_call_ = {
      {"type", "toolCall"}, {"id", "call_" + random_hex(8)}, {"name", tool}, {"arguments", arguments}};
  // Taken before the call is appended, so it is the position that the call is about to have.
  const Json index = content().size();
  update("toolcall_start", {{"contentIndex", index}});
  content().push_back(running_call_);
  update("toolcall_delta", {{"contentIndex", index}, {"delta", write_json(arguments)}});
  update("toolcall_end", {{"contentIndex", index}, {"toolCall", running_call_}});
  // The reply ends before the tool starts, so message_end comes ahead of tool_execution_start. The
  // turn stays open for the result.
  end_reply("toolUse");
  send_({{"type", "tool_execution_start"},
         {"toolCallId", running_call_.at("id")},
         {"toolName", tool},
         {"args", arguments}});
}

void EngineRun::finish_call(std::string_view result) {
  // Needs a call before it, which gives the id and name; taking it out tells end that no call is
  // left running.
  const JsonObject call = std::exchange(running_call_, {});
  const JsonArray content{text_block(result)};
  send_({{"type", "tool_execution_end"},
         {"toolCallId", call.at("id")},
         {"toolName", call.at("name")},
         {"result", {{"content", content}, {"details", nullptr}, {"usage", nullptr}, {"terminate", false}}},
         {"isError", false}});
  const Json message{{"role", "toolResult"},
                     {"toolCallId", call.at("id")},
                     {"toolName", call.at("name")},
                     {"content", content},
                     {"isError", false},
                     {"timestamp", now_ms()}};
  add(message);
  results_.push_back(message);
  // A result closes the turn, so whatever is written next begins a new one with a new reply.
  end_turn();
}

void EngineRun::end_reply(std::string_view reason) {
  end_block();
  reply_["stopReason"] = reason;
  if (reason == "aborted")
    update("error", {{"reason", reason}, {"error", reply_}});
  else
    update("done", {{"reason", reason}, {"message", reply_}});
  // Kept for turn_end, while the emptied reply_ lets begin_reply start afresh.
  turn_reply_ = std::exchange(reply_, {});
  finish(turn_reply_);
}

void EngineRun::end_turn() {
  // A reply that a call has ended is already in turn_reply_; one that is still open ends here as a
  // plain stop.
  if (!reply_.empty()) end_reply("stop");
  in_turn_ = false;
  send_({{"type", "turn_end"},
         {"message", std::exchange(turn_reply_, nullptr)},
         {"toolResults", std::exchange(results_, {})}});
}

void EngineRun::add(const Json& message) {
  send_({{"type", "message_start"}, {"message", message}});
  finish(message);
}

void EngineRun::finish(const Json& message) {
  // Stored before message_end is sent, so whoever hears the event finds the message in the
  // session.
  session_.add_message(message);
  messages_.push_back(message);
  send_({{"type", "message_end"}, {"message", message}});
}

void EngineRun::end(bool aborted) {
  // A prompt whose steps wrote nothing has sent no agent_start, and so gets no end either.
  if (!begun_) return;
  // A call without a result gets one first. After an abort that closes the turn, and the lines
  // below open another, whose empty reply ends as aborted.
  if (!running_call_.empty()) finish_call(aborted ? "aborted" : "done");
  if (aborted) {
    // Carries on the open reply, or opens an empty one, so that there is a message to bear the
    // aborted reason.
    begin_reply();
    end_reply("aborted");
  }
  if (in_turn_) end_turn();
  send_({{"type", "agent_end"}, {"messages", messages_}});
  // Whoever hears that it is over may ask at once.
  session_.streaming = false;
  send_({{"type", "agent_settled"}, {"aborted", aborted}});
}

}  // namespace corvid::test
