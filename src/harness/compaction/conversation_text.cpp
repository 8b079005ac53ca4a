/*
 * Turns messages into labelled texts for the summarising model, and file operations into the
 * tagged lists that end a summary. Each message is sent by its type to an add_parts overload,
 * which appends nothing when there is nothing to tell. Orphaned tool calls are repaired before
 * that, so the overloads see a conversation already put in order.
 */
#include "harness/compaction/conversation_text.h"

#include <algorithm>
#include <iterator>

#include "base/text.h"
#include "harness/session/messages.h"

namespace corvid {
namespace {

constexpr size_t max_result_chars = 2000;

// Gives `path="a.txt", limit=5` for an object with these two members; arguments of another kind
// are written as they are.
std::string arguments_text(const Json& arguments) {
  if (!arguments.is_object()) return write_json(arguments);
  std::vector<std::string> members;
  for (const auto& [key, value] : arguments.get_object())
    members.push_back(fmt::format("{}={}", std::string_view(key), write_json(value)));
  return join(members, ", ");
}

// A message of pictures alone has no text and leaves no part.
void add_parts(std::vector<std::string>& parts, const UserMessage& message) {
  const auto* text = std::get_if<SharedText>(&message.content);
  const std::string said =
      text ? text->str() : join_text_parts(std::get<std::vector<Content>>(message.content), "");
  if (!said.empty()) parts.push_back("[User]: " + said);
}

// Thoughts, words and calls are gathered by kind, so the parts come in this order however the
// blocks were mixed.
void add_parts(std::vector<std::string>& parts, const AssistantMessage& message) {
  std::vector<std::string> thoughts, calls;
  for (const Content& block : message.content) {
    if (const auto* thinking = std::get_if<ThinkingContent>(&block))
      thoughts.push_back(thinking->thinking.str());
    if (const auto* call = std::get_if<ToolCall>(&block))
      calls.push_back(fmt::format("{}({})", call->name, arguments_text(call->arguments)));
  }
  if (!thoughts.empty()) parts.push_back("[Assistant thinking]: " + join(thoughts, "\n"));
  if (!collect_text_parts(message.content).empty())
    parts.push_back("[Assistant]: " + join_text_parts(message.content, "\n"));
  if (!calls.empty()) parts.push_back("[Assistant tool calls]: " + join(calls, "; "));
}

void add_parts(std::vector<std::string>& parts, const ToolResultMessage& message) {
  std::string text = join_text_parts(message.content, "");
  if (text.empty()) return;
  // `kept` is a length in bytes although the limit is in characters. Of 2500 characters 2000 stay,
  // and the note tells of 500 more.
  const size_t kept = first_chars(text, max_result_chars).size();
  if (kept < text.size()) {
    // Counted before the resize, which drops the rest.
    const size_t left_out = count_chars(std::string_view(text).substr(kept));
    text.resize(kept);
    text += fmt::format("\n\n[... {} more characters truncated]", left_out);
  }
  parts.push_back("[Tool result]: " + text);
}

void add_parts(std::vector<std::string>& /*parts*/, const CustomMessage& /*repaired away*/) {}

// Begins with a blank line, so that it can be put right behind a summary.
std::string tagged(std::string_view tag, const std::vector<std::string>& paths) {
  return paths.empty() ? "" : fmt::format("\n\n<{0}>\n{1}\n</{0}>", tag, join(paths, "\n"));
}

}  // namespace

std::vector<std::string> serialize_conversation_for_summary(std::vector<SharedMessage> messages) {
  std::vector<std::string> parts;
  for (const SharedMessage& message : repair_orphaned_tool_calls(std::move(messages)))
    std::visit([&](const auto& held) { add_parts(parts, held); }, *message);
  return parts;
}

std::vector<std::string> read_only_files(const FileOperations& operations) {
  std::vector<std::string> files;
  // Needs both sides sorted in the same way. Reading a and b and modifying b and c leaves a.
  std::ranges::set_difference(operations.read, operations.modified, std::back_inserter(files));
  return files;
}

std::string format_file_operation_lists(const FileOperations& operations) {
  return tagged("read-files", read_only_files(operations)) +
         tagged("modified-files", {operations.modified.begin(), operations.modified.end()});
}

}  // namespace corvid
