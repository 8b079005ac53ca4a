#include "harness/compaction/summary.h"

#include <algorithm>

#include "ai/http_failure.h"
#include "base/ids.h"
#include "base/text.h"
#include "base/time.h"
#include "harness/compaction/conversation_text.h"
#include "harness/compaction/summary_prompts.h"
#include "harness/compaction/window.h"

namespace corvid {
namespace {

struct Summary {
  std::string text;
  Usage usage;
};

StreamOptions summary_stream_options(const SummarizerContext& context, double share_of_reserve) {
  const auto budget = static_cast<uint64_t>(
      static_cast<double>(std::max<int64_t>(context.reserve_tokens, 0)) * share_of_reserve);
  const uint64_t most = context.model.max_tokens;
  StreamOptions options{.max_tokens = most != 0 ? std::min(budget, most) : budget,
                        .cache_key = time_uuid(),  // has nothing in common with the session's requests
                        .cancel = context.cancel,
                        .asked_by_program = true};
  if (context.model.reasoning && context.thinking_level != ThinkingLevel::off)
    options.reasoning = context.thinking_level;
  return merge_stream_options(context.stream, std::move(options));
}

// The last reply, however it ended. After a passing failure the model is asked again.
AssistantMessage stream_summary_with_retry(const ProviderContext& request, const StreamOptions& options,
                                           const SummarizerContext& context) {
  RetryBudget retry(context.retry);
  while (true) {
    AssistantEventStream stream = context.provider->stream(context.model, request, options);
    const auto finished = stream.final_message();
    AssistantMessage reply =
        finished ? *finished
                 : new_failed_assistant_message(context.model.api, context.provider->name(), context.model.id,
                                                StopReason::error,
                                                "Summarization stream ended without a terminal event", 0);
    if (!retry.will_retry(reply)) return reply;
    if (!options.cancel.sleep_for(retry.begin_retry(reply.asked_wait))) {
      reply.stop_reason = StopReason::aborted;
      reply.error_message.reset();
      return reply;
    }
  }
}

// Although nothing went wrong.
bool wrote_nothing(const AssistantMessage& reply) {
  return reply.stop_reason != StopReason::error && reply.stop_reason != StopReason::aborted &&
         trim(join_text_parts(reply.content, "\n")).empty();
}

// For what it says, and not for who has sent it.
bool has_refused_request(const AssistantMessage& reply) {
  const auto failure = read_http_failure(reply.error_kind + reply.error_message.value_or(""));
  return failure && (failure->status == 400 || failure->status == 422);
}

// What is to be summarised, and how.
struct Task {
  std::vector<std::string> texts;
  std::string_view instructions;  // for the beginning; what follows brings the summary up to date
  double share_of_reserve;
  std::string_view what;  // names the summary in errors
  std::optional<std::string> focus = {};
};

// Kind too_large: the request was too long for the model.
Result<Summary> request_summary(const std::string& prompt, const Task& task,
                                const SummarizerContext& context) {
  const ProviderContext request{
      .system_prompt = summary_system_prompt,
      .messages = {std::make_shared<const AgentMessage>(
          UserMessage{.content = std::vector<Content>{TextContent{.text = prompt}}, .timestamp = now_ms()})}};
  StreamOptions options = summary_stream_options(context, task.share_of_reserve);
  AssistantMessage reply = stream_summary_with_retry(request, options, context);
  // Where nobody has entered how much the model can write, this may have been more.
  if (context.model.max_tokens == 0 && has_refused_request(reply)) {
    options.max_tokens.reset();
    reply = stream_summary_with_retry(request, options, context);
  }
  // Its thoughts may have used up what it was allowed to write.
  if (options.reasoning && (reply.stop_reason == StopReason::length || wrote_nothing(reply))) {
    options.reasoning.reset();
    reply = stream_summary_with_retry(request, options, context);
  }
  if (reply.stop_reason == StopReason::error)
    return fail(was_too_long(reply) ? ErrorKind::too_large : ErrorKind::other, "{} failed: {}", task.what,
                reply.error_message.value_or("Unknown error"));
  if (reply.stop_reason == StopReason::aborted)
    return fail(ErrorKind::cancelled, "{}",
                reply.error_message.value_or(fmt::format("{} aborted", task.what)));
  // It would take the place of the conversation all the same.
  if (wrote_nothing(reply)) return fail("{} failed: The model wrote no summary", task.what);
  return Summary{join_text_parts(reply.content, "\n"), reply.usage};
}

// How many bytes of the conversation fit into a request, beside the summary so far and the answer.
size_t room_for_texts(const Task& task, const SummarizerContext& context, size_t previous_summary) {
  if (context.window == 0) return SIZE_MAX;
  constexpr uint64_t bytes_per_token = 3;  // more are usual, but not in logs and in most languages
  constexpr uint64_t instructions = 1000;
  const uint64_t others = summary_stream_options(context, task.share_of_reserve).max_tokens.value_or(0) +
                          instructions + previous_summary / bytes_per_token;
  return std::max(context.window - std::min(others, context.window), context.window / 8) * bytes_per_token;
}

// As many of the texts as fit into so many bytes, but one at least.
std::string take_texts(const std::vector<std::string>& texts, size_t& next, size_t bytes) {
  if (next == texts.size()) return "";
  std::string taken = leave_out_middle(texts[next++], bytes);
  for (; next < texts.size() && texts[next].size() + 2 <= bytes - std::min(taken.size(), bytes); ++next)
    taken += "\n\n" + texts[next];
  return taken;
}

// `summary` is what is known so far.
Result<Summary> summarize(const Task& task, std::optional<std::string> summary,
                          const SummarizerContext& context) {
  Usage usage;
  size_t next = 0, limit = SIZE_MAX;
  do {
    const size_t begin = next;
    const std::string texts = take_texts(
        task.texts, next, std::min(limit, room_for_texts(task, context, summary ? summary->size() : 0)));
    std::string prompt = "<conversation>\n" + texts + "\n</conversation>\n\n";
    if (summary) prompt += fmt::format("<previous-summary>\n{}\n</previous-summary>\n\n", *summary);
    prompt += summary ? update_summary_instructions : task.instructions;
    if (task.focus) prompt += "\n\nAdditional focus: " + *task.focus;

    auto part = request_summary(prompt, task, context);
    constexpr size_t least = 4000;
    if (!part && part.error().kind == ErrorKind::too_large && texts.size() > least) {
      limit = texts.size() / 2;
      next = begin;
      continue;
    }
    if (!part) return part;
    summary = std::move(part->text);
    add_usage(usage, part->usage);
  } while (next < task.texts.size());
  return Summary{*std::move(summary), usage};
}

Result<Summary> summarize_history(std::vector<std::string> texts, const std::optional<SharedText>& previous,
                                  const SummarizerContext& context) {
  return summarize({.texts = std::move(texts),
                    .instructions = initial_summary_instructions,
                    .share_of_reserve = 0.8,
                    .what = "Summarization",
                    .focus = context.instructions},
                   previous ? std::optional(previous->str()) : std::nullopt, context);
}

Result<Summary> summarize_turn_prefix(std::vector<std::string> texts, const SummarizerContext& context) {
  return summarize({.texts = std::move(texts),
                    .instructions = turn_prefix_instructions,
                    .share_of_reserve = 0.5,
                    .what = "Turn prefix summarization"},
                   std::nullopt, context);
}

// For when only the first part of a turn is to be summarised, or nothing that has a text.
Summary unchanged_history(const PreparedCompaction& prepared) {
  return {.text = prepared.previous_summary ? prepared.previous_summary->str() : "No prior history."};
}

JsonArray paths_json(const auto& paths) {
  JsonArray array;
  for (const std::string& path : paths) array.emplace_back(path);
  return array;
}

}  // namespace

Result<CompactionEntry> summarize_compaction(const PreparedCompaction& prepared,
                                             const SummarizerContext& context) {
  Summary summary = unchanged_history(prepared);
  // Pictures have no text, for instance. A model that gets none makes a history up.
  auto history = serialize_conversation_for_summary(prepared.messages_to_summarize);
  auto turn_prefix = serialize_conversation_for_summary(prepared.turn_prefix_messages);
  if (!history.empty())
    summary = TRY(summarize_history(std::move(history), prepared.previous_summary, context));
  if (!turn_prefix.empty()) {
    const Summary prefix = TRY(summarize_turn_prefix(std::move(turn_prefix), context));
    summary.text += "\n\n---\n\n**Turn Context (split turn):**\n\n" + prefix.text;
    add_usage(summary.usage, prefix.usage);
  }
  const FileOperations& files = prepared.file_operations;
  summary.text += format_file_operation_lists(files);
  return CompactionEntry{.summary = summary.text,
                         .first_kept_entry_id = prepared.first_kept_entry_id,
                         .tokens_before = prepared.tokens_before,
                         .details = Json(JsonObject{{"readFiles", paths_json(read_only_files(files))},
                                                    {"modifiedFiles", paths_json(files.modified)}}),
                         .usage = summary.usage};
}

}  // namespace corvid
