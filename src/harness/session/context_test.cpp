/*
 * Checks how build_session_context turns a branch, given as a list of entries, into the messages
 * and settings for a model. Small builders make the entries, mostly with a text equal to the id,
 * and texts_of flattens the resulting messages to strings, so an expected list reads like a list
 * of ids. Order in the vector is what places an entry here, as the builders set no parent.
 */
#include "harness/session/context.h"

#include <gmock/gmock.h>

#include "harness/session/messages.h"

namespace corvid {
namespace {

using testing::ElementsAre;

// The id is taken by value and moved in. Callers that also use it as text pass a copy, so they
// still hold theirs.
SharedEntry entry(std::string id, EntryContent content) {
  return std::make_shared<const SessionEntry>(
      SessionEntry{.id = std::move(id), .content = std::move(content), .timestamp = 5});
}
SharedEntry user(std::string id) {
  return entry(id, MessageEntry{std::make_shared<const AgentMessage>(UserMessage{SharedText(id)})});
}
// Provider "p" and model "m" are fixed, so that a test can tell a model taken from a reply from
// one set by a model change.
SharedEntry reply(std::string id, StopReason stop_reason = StopReason::stop) {
  return entry(
      id, MessageEntry{std::make_shared<const AgentMessage>(AssistantMessage{
              .content = {TextContent{id}}, .provider = "p", .model = "m", .stop_reason = stop_reason})});
}
// Goes around the reader of session files: a "message" given here stays a RawEntry instead of
// becoming a MessageEntry.
SharedEntry raw(std::string id, std::string_view json) {
  return entry(std::move(id), RawEntry{parse_json(json).value()});
}
SharedEntry compaction(std::string id, std::string first_kept) {
  return entry(id, CompactionEntry{.summary = id, .first_kept_entry_id = std::move(first_kept)});
}

// The text of each message; of a summary "<" and what it says.
std::vector<std::string> texts_of(const SessionContext& context) {
  std::vector<std::string> texts;
  for (const SharedMessage& message : context.messages) {
    // Order matters: a custom message with empty content is taken for a summary, whose words are
    // in its data. What is neither custom nor from the user must be a reply, as std::get throws
    // for another kind.
    const auto* custom = std::get_if<CustomMessage>(message.get());
    const auto* user = std::get_if<UserMessage>(message.get());
    if (custom && custom->content.empty())
      texts.push_back("<" + std::string(string_member(custom->data, "summary").value_or("?")));
    else if (user && std::holds_alternative<SharedText>(user->content))
      texts.push_back(std::get<SharedText>(user->content).str());
    else if (user)
      texts.push_back("blocks");
    else
      texts.push_back(
          join_text_parts(custom ? custom->content : std::get<AssistantMessage>(*message).content, "|"));
  }
  return texts;
}

TEST(SessionContext, TheNewestCompactionStandsForWhatCameBefore) {
  const auto system = raw("s", R"({"type":"message","message":{"role":"system","content":"sys"}})");
  const std::vector path{user("u1"), compaction("old", "u1"), system, user("u2"), system, reply("a2")};
  const auto with = [&](std::vector<SharedEntry> more) {
    std::vector<SharedEntry> whole = path;
    whole.insert(whole.end(), more.begin(), more.end());
    return texts_of(build_session_context(whole));
  };
  // The summary comes first, then what it kept from "u1" on, though "u1" stands before the
  // compaction in the path.
  EXPECT_THAT(with({}), ElementsAre("<old", "u1", "sys", "u2", "sys", "a2"));
  // Kept from "u2" on, yet the system message between "u2" and "a2" is gone. The one behind the
  // new compaction stays.
  EXPECT_THAT(with({compaction("new", "u2"), system, user("u3")}),
              ElementsAre("<new", "u2", "a2", "sys", "u3"));
  // A compaction that names itself as the first kept entry keeps nothing before it.
  EXPECT_THAT(with({compaction("new", "new"), user("u3")}), ElementsAre("<new", "u3"));
  // The kept part starts at the older compaction, which adds no second summary.
  EXPECT_THAT(with({compaction("new", "old")}), ElementsAre("<new", "u2", "a2"));
}

// Entry "5" keeps nothing before it, yet the settings of "1" to "4" still hold. Of two thinking
// levels the later counts.
TEST(SessionContext, SettingsComeFromTheWholeBranch) {
  std::vector path{entry("1", ThinkingLevelEntry{"high"}), entry("2", ThinkingLevelEntry{"low"}),
                   entry("3", ActiveToolsEntry{{"read"}}), entry("4", ModelChangeEntry{"q", "r"}),
                   compaction("5", "5")};
  SessionContext context = build_session_context(path);
  EXPECT_EQ(context.thinking_level, "low");
  EXPECT_EQ(context.model, (ContextModel{"q", "r"}));
  EXPECT_THAT(context.active_tool_names.value(), ElementsAre("read"));

  // A reply tells the model too: "p" and "m" replace the earlier change to "q" and "r".
  path.push_back(reply("6"));
  EXPECT_EQ(build_session_context(path).model, (ContextModel{"p", "m"}));

  context = build_session_context({});
  EXPECT_EQ(context.thinking_level, "off");
  EXPECT_FALSE(context.model || context.active_tool_names);
}

TEST(SessionContext, EntriesSpeakByTheirKind) {
  // Five of the eight add nothing: a deferred reply, an empty branch summary, a custom entry
  // without a converter, an unknown role and a label.
  const std::vector path{
      reply("later", StopReason::deferred),
      entry("b0", BranchSummaryEntry{.from_id = "x"}),
      entry("b1", BranchSummaryEntry{.from_id = "x", .summary = "left"}),
      entry("c", CustomEntry{"note", Json("hi")}),
      raw("r1", R"({"type":"custom_message","customType":"tip","content":"told","details":{"a":1}})"),
      raw("r2",
          R"({"type":"custom_message","content":[{"type":"text","text":"x"},{"type":"text","text":"y"}]})"),
      raw("r3", R"({"type":"message","message":{"role":"robot","content":"no"}})"),
      raw("r4", R"({"type":"label","label":"no"})"),
  };
  EXPECT_THAT(texts_of(build_session_context(path)), ElementsAre("<left", "told", "x|y"));

  ContextOptions options;
  // The index must fit the list that is handed over with it. Two messages come back for one entry,
  // and both must arrive.
  options.converters["note"] = [](const SessionEntry& entry, size_t index, const ContextEntries& all) {
    EXPECT_EQ(all.at(index).get(), &entry);
    return std::vector(2, std::make_shared<const AgentMessage>(UserMessage{"noted"}));
  };
  // Leaves just entry "c", at index 3 of the path, so the other texts vanish from the result.
  options.transformers.push_back([](const ContextEntries& entries) { return ContextEntries{entries[3]}; });
  EXPECT_THAT(texts_of(build_session_context(path, options)), ElementsAre("noted", "noted"));
}

TEST(SessionContext, TheLastEditOfAnEntryCounts) {
  // Both arguments are JSON text, hence the quotes within the targets; this lets the last edit
  // name a number as its target. Doubled braces are literal ones for fmt.
  const auto edit = [](std::string_view target, std::string_view replacement) {
    return raw(
        "e", fmt::format(R"({{"type":"context_edit","targetId":{},"replacement":{}}})", target, replacement));
  };
  // "u1" is edited before and after its place, and the later edit wins. Null removes "u2". Text or
  // blocks replace content, but the number 7 isn't content and leaves "u4" as it was, and a target
  // that is no string touches nothing.
  const std::vector path{edit("\"u1\"", R"({"content":"first"})"),
                         user("u1"),
                         user("u2"),
                         reply("a1"),
                         user("u3"),
                         user("u4"),
                         user("u5"),
                         edit("\"u1\"", R"({"content":"edited"})"),
                         edit("\"u2\"", "null"),
                         edit("\"a1\"", R"({"content":"said"})"),
                         edit("\"u3\"", R"({"content":[{"type":"text","text":"x"}]})"),
                         edit("\"u4\"", R"({"content":7})"),
                         edit("5", "null")};
  EXPECT_THAT(texts_of(build_session_context(path)), ElementsAre("edited", "said", "blocks", "u4", "u5"));
}

}  // namespace
}  // namespace corvid
