/*
 * Searches an entry for numbers that are infinite or NaN. Overloads of is_finite follow the
 * structure downwards: the entry's kind, then the message's kind, then its blocks, usage and free
 * JSON. check_durable_payload starts this and turns a find into an error.
 */
#include "harness/session/durable_payload.h"

#include <cmath>

namespace corvid {
namespace {

// Descends into arrays and objects, one call deep for each level of nesting. Strings, integers,
// booleans and null pass.
bool is_finite(const Json& value) {
  if (const double* number = value.if_double()) return std::isfinite(*number);
  if (const JsonArray* array = value.if_array())
    return std::ranges::all_of(*array, [](const Json& item) { return is_finite(item); });
  if (const JsonObject* object = value.if_object())
    return std::ranges::all_of(*object, [](const auto& member) { return is_finite(member.value()); });
  return true;
}

bool is_finite(const SharedJson& value) {
  return is_finite(*value);
}

bool is_finite(const Usage& usage) {
  // One sum tests five numbers, as an infinite or NaN term can't be added away: infinity plus
  // minus infinity is NaN.
  const UsageCost& cost = usage.cost;
  return std::isfinite(cost.input + cost.output + cost.cache_read + cost.cache_write + cost.total);
}

// An absent value passes. The overloads for the held types must be declared above: they sit in an
// unnamed namespace, where argument-dependent lookup from the template doesn't find later ones.
template <class T>
bool is_finite(const std::optional<T>& value) {
  return !value || is_finite(*value);
}

bool is_finite(const std::vector<Content>& blocks) {
  return std::ranges::all_of(blocks, [](const Content& block) {
    // Of the blocks, just tool calls are looked into, for their arguments.
    const auto* call = std::get_if<ToolCall>(&block);
    return !call || is_finite(call->arguments.value());
  });
}

bool is_finite(const UserMessage& message) {
  const auto* blocks = std::get_if<std::vector<Content>>(&message.content);
  return !blocks || is_finite(*blocks);
}
bool is_finite(const AssistantMessage& message) {
  return is_finite(message.content) && is_finite(message.usage) &&
         (!message.deferred || is_finite(message.deferred->data));
}
bool is_finite(const ToolResultMessage& message) {
  return is_finite(message.content) && is_finite(message.details) && is_finite(message.usage);
}
bool is_finite(const CustomMessage& message) {
  return is_finite(message.content) && is_finite(message.data);
}

bool is_finite(const MessageEntry& entry) {
  // The message pointer is followed unchecked, so it must not be null.
  return std::visit([](const auto& message) { return is_finite(message); }, *entry.message);
}
// Holds nothing but strings; the overload is there because std::visit below needs one for this
// kind too.
bool is_finite(const ModelChangeEntry&) {
  return true;
}
bool is_finite(const ThinkingLevelEntry&) {
  return true;
}
bool is_finite(const ActiveToolsEntry&) {
  return true;
}
bool is_finite(const CompactionEntry& entry) {
  return is_finite(entry.details) && is_finite(entry.usage) && is_finite(entry.system_message);
}
bool is_finite(const BranchSummaryEntry& entry) {
  return is_finite(entry.details) && is_finite(entry.usage);
}
bool is_finite(const CustomEntry& entry) {
  return is_finite(entry.data);
}
bool is_finite(const RawEntry& entry) {
  return is_finite(entry.value);
}

}  // namespace

Result<> check_durable_payload(const EntryContent& content) {
  if (std::visit([](const auto& entry) { return is_finite(entry); }, content)) return {};
  return fail(ErrorKind::invalid, "Durable payload contains a non-finite number");
}

}  // namespace corvid
