// The tool that runs a shell command.
#include "base/json.h"
#include "base/text.h"
#include "os/env_text.h"
#include "tools/builtin_tool.h"
#include "tools/shell.h"
#include "tools/shell_output.h"

namespace corvid {
namespace {

using Clock = std::chrono::steady_clock;
constexpr std::chrono::seconds between_updates{2};

struct BashToolDetails {
  std::optional<TruncationResult> truncation;
  std::optional<std::string> full_output_path;
  static const FieldList fields;
};
constexpr Field bash_tool_details_fields[]{
    field<&BashToolDetails::truncation>("truncation"),
    field<&BashToolDetails::full_output_path>("full_output_path"),
};
constexpr FieldList BashToolDetails::fields = bash_tool_details_fields;

BashToolDetails details_of(const ShellOutput& output, const TruncationResult& tail) {
  BashToolDetails details;
  if (tail.truncated) details.truncation = tail;
  if (!output.full_output_path().empty()) details.full_output_path = output.full_output_path();
  return details;
}

// Shows the output while the command runs, but not each piece of it.
class Progress {
 public:
  Progress(const ShellOutput& output, const ToolUpdateSink& on_update)
      : output_(output), on_update_(on_update) {
    show();
  }

  void show() {
    const TruncationResult tail = output_.tail();
    const Json details = to_json(details_of(output_, tail));
    on_update_(text_result(tail.content, details.get_object().empty() ? Json() : details));
    shown_ = Clock::now();
    pending_ = false;
  }
  void output_came() { pending_ = true; }

  /// Shows what is due, and tells when the next may be.
  Clock::time_point check() {
    if (pending_ && Clock::now() >= shown_ + between_updates) show();
    return pending_ ? shown_ + between_updates : Clock::time_point::max();
  }

 private:
  const ShellOutput& output_;
  const ToolUpdateSink& on_update_;
  Clock::time_point shown_;
  bool pending_ = false;
};

// "120", "2.5"
std::string format_seconds(double seconds) {
  std::string text = write_json(seconds);
  if (text.ends_with(".0")) text.resize(text.size() - 2);
  return text;
}

// What the model reads below an output that isn't whole.
std::string notice(const ShellOutput& output, const TruncationResult& tail) {
  std::string file = output.full_output_path().empty() ? "?" : output.full_output_path();
  if (!output.missing().empty()) file += " (" + output.missing() + ")";
  if (tail.last_line_partial)
    return fmt::format("\n\n[Showing last {} of line {} (line is {}). Full output: {}]",
                       format_size(tail.output_bytes), tail.total_lines,
                       format_size(output.last_line_bytes()), file);
  const std::string reason =
      tail.truncated_by == TruncatedBy::lines ? "" : fmt::format(" ({} limit)", format_size(tail.max_bytes));
  return fmt::format("\n\n[Showing lines {}-{} of {}{}. Full output: {}]",
                     tail.total_lines - tail.output_lines + 1, tail.total_lines, tail.total_lines, reason,
                     file);
}

AgentToolOutcome finish(const Result<ShellCommandOutput, ExecError>& run, const ShellOutput& output,
                        double timeout) {
  const TruncationResult tail = output.tail();
  const std::string text = tail.truncated ? tail.content + notice(output, tail) : tail.content;
  const auto fail_below_output = [&](const std::string& message) {
    return tool_failure(text.empty() ? message : text + "\n\n" + message);
  };
  if (!run) {
    switch (run.error().kind) {
      case ExecErrorKind::aborted:
        return fail_below_output("Command aborted");
      case ExecErrorKind::timeout:
        return fail_below_output(fmt::format("Command timed out after {}s", format_seconds(timeout)));
      case ExecErrorKind::unstoppable:
        return fail_below_output("Command aborted, but it can't be ended and still runs");
      case ExecErrorKind::shell_unavailable:
      case ExecErrorKind::spawn_error:
        return tool_failure(run.error().text());
    }
  }
  if (run->exit_code != 0)
    return fail_below_output(fmt::format("Command exited with code {}", run->exit_code));
  return text_result(text.empty() ? "(no output)" : text, to_json(details_of(output, tail)));
}

/// Nobody could close an editor that git opens, so none does, whatever the person's settings name. Only what
/// the command itself names counts.
std::string editor_for_git() {
  constexpr std::string_view script = R"(edit() {
  editor=:
  [ "$EDITOR" = '{editor}' ] || editor=$EDITOR
  [ "$VISUAL" = '{visual}' ] || editor=$VISUAL
  case $GIT_CONFIG_PARAMETERS in *core.editor*) editor=$(git config core.editor) ;; esac
  eval "${editor:-:} \"\$@\""
}; edit)";
  const auto quoted = [](const char* name) {
    return replace_all(env_text(name).value_or(""), "'", R"('\'')");
  };
  return replace_all(replace_all(std::string(script), "{visual}", quoted("VISUAL")), "{editor}",
                     quoted("EDITOR"));
}

/// The same for the list of commits of a rebase, for which people can name another one.
constexpr const char* editor_for_git_lists = R"(edit_list() {
  editor=$GIT_EDITOR
  case $GIT_CONFIG_PARAMETERS in *sequence.editor*) editor=$(git config sequence.editor) ;; esac
  eval "$editor \"\$@\""
}; edit_list)";

Environment command_variables(const ExecutionToolContext& context) {
  Environment variables = context.session_variables ? context.session_variables() : Environment();
  variables["GIT_EDITOR"] = editor_for_git();
  variables["GIT_SEQUENCE_EDITOR"] = editor_for_git_lists;
  return variables;
}

AgentToolOutcome run_bash(const ExecutionToolContext& context, const Json& arguments,
                          const CancelToken& cancel, const ToolUpdateSink& on_update) {
  const BashInput input = TRY(decode_tool_input<BashInput>("bash", arguments));
  const double timeout = input.timeout.value_or(context.timeout_seconds);
  if (const auto valid = check_shell_timeout(timeout); !valid) return tool_failure(valid.error().message);

  ShellOutput output(*context.env);
  Progress progress(output, on_update);
  const auto run = run_shell_command(input.command,
                                     {
                                         .directory = context.env->base_dir(),
                                         .timeout_seconds = timeout,
                                         .env = command_variables(context),
                                         .on_stdout =
                                             [&](std::string_view bytes) {
                                               output.add_output(bytes);
                                               progress.output_came();
                                             },
                                         .on_stderr =
                                             [&](std::string_view bytes) {
                                               output.add_errors(bytes);
                                               progress.output_came();
                                             },
                                         .on_round = [&] { return progress.check(); },
                                     },
                                     cancel);
  output.finish();
  progress.show();
  return finish(run, output, timeout);
}

void tell_timeout(Tool& definition, const ExecutionToolContext& context) {
  const std::string seconds = format_seconds(context.timeout_seconds);
  definition.description +=
      fmt::format(" Defaults to a {}-second timeout; provide timeout in seconds to override it.", seconds);
  Json parameters = *definition.parameters;
  parameters.at_pointer("/properties/timeout/description") =
      fmt::format("Timeout in seconds (optional, defaults to {} seconds).", seconds);
  definition.parameters = std::move(parameters);
}

constexpr std::string_view guidelines[] = {
    "You can inspect NIMBO_* environment variables for current model and session details."};

}  // namespace

const BuiltinTool bash_tool{
    .name = "bash",
    .description =
        "Execute a Bash command in the current working directory using Bash/POSIX syntax, even on Windows. "
        "PowerShell cmdlets (Get-ChildItem, Select-Object, Select-String) are not valid here; use ls, find, "
        "rg, and POSIX pipelines instead. Returns stdout and stderr. Output is truncated to last 2000 lines "
        "or 50KB (whichever is hit first). If truncated, full output is saved to a temp file.",
    .parameters = tool_input_schema<BashInput>,
    .reach = ToolReach::Kind::runs_command,
    .constrained = true,
    .adapt = tell_timeout,
    .summary = "Execute bash commands (ls, grep, find, etc.)",
    .guidelines = guidelines,
    .run = run_bash,
};

}  // namespace corvid
