#include "harness/compaction/summary.h"

#include <algorithm>

#include "base/ids.h"
#include "base/text.h"
#include "base/time.h"
#include "harness/compaction/conversation_text.h"
#include "harness/compaction/summary_prompts.h"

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
                        .cancel = context.cancel};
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
    if (!options.cancel.sleep_for(retry.begin_retry())) {
      reply.stop_reason = StopReason::aborted;
      reply.error_message.reset();
      return reply;
    }
  }
}

// `what` names the summary in errors.
Result<Summary> request_summary(const std::string& prompt, double share_of_reserve, std::string_view what,
                                const SummarizerContext& context) {
  const ProviderContext request{
      .system_prompt = summary_system_prompt,
      .messages = {std::make_shared<const AgentMessage>(
          UserMessage{.content = std::vector<Content>{TextContent{.text = prompt}}, .timestamp = now_ms()})}};
  const AssistantMessage reply =
      stream_summary_with_retry(request, summary_stream_options(context, share_of_reserve), context);
  if (reply.stop_reason == StopReason::error)
    return fail("{} failed: {}", what, reply.error_message.value_or("Unknown error"));
  if (reply.stop_reason == StopReason::aborted)
    return fail(ErrorKind::cancelled, "{}", reply.error_message.value_or(fmt::format("{} aborted", what)));
  Summary summary{join_text_parts(reply.content, "\n"), reply.usage};
  // It would take the place of the conversation all the same.
  if (trim(summary.text).empty()) return fail("{} failed: The model wrote no summary", what);
  return summary;
}

std::string conversation_block(const std::vector<SharedMessage>& messages) {
  return "<conversation>\n" + serialize_conversation_for_summary(messages) + "\n</conversation>\n\n";
}

Result<Summary> summarize_history(const PreparedCompaction& prepared, const SummarizerContext& context) {
  std::string prompt = conversation_block(prepared.messages_to_summarize);
  if (const auto& previous = prepared.previous_summary)
    prompt += fmt::format("<previous-summary>\n{}\n</previous-summary>\n\n", previous->view());
  prompt += prepared.previous_summary ? update_summary_instructions : initial_summary_instructions;
  if (context.instructions) prompt += "\n\nAdditional focus: " + *context.instructions;
  return request_summary(prompt, 0.8, "Summarization", context);
}

// For when only the first part of a turn is to be summarised.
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
  if (!prepared.messages_to_summarize.empty()) summary = TRY(summarize_history(prepared, context));
  if (!prepared.turn_prefix_messages.empty()) {
    const Summary prefix = TRY(request_summary(
        conversation_block(prepared.turn_prefix_messages) + std::string(turn_prefix_instructions), 0.5,
        "Turn prefix summarization", context));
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
