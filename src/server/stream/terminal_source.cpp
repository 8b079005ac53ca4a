#include "server/stream/terminal_source.h"

#include "server/agent_commands.h"

namespace corvid::server {
namespace {

constexpr size_t longest_input = 65'536;
constexpr size_t longest_page = 64;
constexpr uint16_t largest_size = 1000;

constexpr Field terminal_command_fields[]{
    field<&TerminalCommand::type>("type"), field<&TerminalCommand::data>("data"),
    field<&TerminalCommand::cols>("cols"), field<&TerminalCommand::rows>("rows")};

bool is_input(const TerminalCommand& command) {
  return command.type == "input" && command.data && command.data->size() <= longest_input;
}

std::string output_event(std::string_view text, uint64_t offset, bool reset) {
  std::string event = R"({"type":"output","data":)";
  append_json_string(event, text);
  fmt::format_to(std::back_inserter(event), R"(,"offset":{}{}}})", offset, reset ? R"(,"reset":true)" : "");
  return event;
}

std::string exit_event(int exit_code) {
  return fmt::format(R"({{"type":"exit","exitCode":{}}})", exit_code);
}

class TerminalEventSource final : public EventSource {
 public:
  enum class Audience : uint8_t { pages, one_client };

  TerminalEventSource(TerminalRegistry::SharedTerminal terminal, Audience audience)
      : terminal_(std::move(terminal)), audience_(audience) {
    const Terminal::Output now = terminal_->output(UINT64_MAX);
    told_ = now.end;
    exit_told_ = now.exit_code.has_value();
  }

  std::vector<Item> snapshot() override {
    // No more than those have who listen already: the rest comes to all.
    const Terminal::Output output = terminal_->output(0, told_);
    std::vector<Item> items;
    items.push_back({output_event(output.text, told_, audience_ == Audience::pages), told_});
    if (exit_told_) items.push_back({exit_event(output.exit_code.value_or(0)), told_});
    return items;
  }

  void run(EventSink& sink, const CancelToken& cancel) override {
    if (audience_ == Audience::pages)  // nobody waits for them, so a key's echo needn't change threads
      return terminal_->follow([&] { tell(sink, terminal_->output(told_)); }, cancel);
    while (!cancel.cancelled()) {
      const Terminal::Output output = terminal_->wait_for_output(told_, exit_told_, cancel);
      if (output.cut) return;
      const bool had_ended = exit_told_;
      tell(sink, output);
      if (output.closed) sink.publish(R"({"type":"closed"})");
      if (output.closed || exit_told_ != had_ended) return;
    }
  }

  bool outdated() const override { return terminal_->closed(); }

 private:
  void tell(EventSink& sink, const Terminal::Output& output) {
    if (output.end > told_)
      sink.publish(output_event(output.text, output.end, output.cut), output.end,
                   [&] { told_ = output.end; });
    if (output.exit_code && !exit_told_)
      sink.publish(exit_event(*output.exit_code), told_, [&] { exit_told_ = true; });
  }

  const TerminalRegistry::SharedTerminal terminal_;
  const Audience audience_;
  // What listeners have had. It changes in the moment in which they get it.
  uint64_t told_ = 0;
  bool exit_told_ = false;
};

}  // namespace

constexpr FieldList TerminalCommand::fields = terminal_command_fields;

OpenedSource open_terminal_source(AppState& state, const std::string& id) {
  auto terminal = state.terminals.find(id);
  if (!terminal) return std::unexpected(SubscribeError::unknown_channel());
  return std::make_unique<TerminalEventSource>(std::move(terminal), TerminalEventSource::Audience::pages);
}

std::unique_ptr<EventSource> follow_terminal(TerminalRegistry::SharedTerminal terminal) {
  return std::make_unique<TerminalEventSource>(std::move(terminal),
                                               TerminalEventSource::Audience::one_client);
}

Result<> run_terminal_command(const TerminalRegistry& terminals, const std::string& id,
                              const TerminalCommand& command) {
  const bool types = is_input(command);
  if (!types && command.type != "resize") return fail(ErrorKind::invalid, "Invalid terminal command");
  const auto terminal = terminals.find(id);
  const TerminalSize usual;
  const TerminalSize size{.columns = std::min(command.cols.value_or(usual.columns), largest_size),
                          .rows = std::min(command.rows.value_or(usual.rows), largest_size)};
  if (!terminal || !(types ? terminal->write(*command.data) : terminal->resize(size)))
    return fail(ErrorKind::not_found, "Terminal not found");
  return {};
}

std::optional<AgentAnswer> command_terminal(AppState& state, const std::string& id, const Json& payload) {
  const auto number = [&](std::string_view key) -> std::optional<uint16_t> {
    const auto size = whole_number(member_or_null(payload, key));
    return size ? std::optional<uint16_t>(std::min<uint64_t>(*size, largest_size)) : std::nullopt;
  };
  TerminalCommand command{.type = text_member(payload, "type").value_or(""),
                          .data = text_member(payload, "data"),
                          .cols = number("cols"),
                          .rows = number("rows")};
  auto page = text_member(payload, "page");
  const auto place = whole_number(member_or_null(payload, "number"));
  if (!page || page->size() > longest_page || !place || !is_input(command)) {
    (void)run_terminal_command(state.terminals, id, command);
    return std::nullopt;
  }
  Terminal::PageInput input{.page = *std::move(page), .number = *place, .text = *std::move(command.data)};
  input.browser = text_member(payload, "browser").value_or("").substr(0, longest_page);
  input.is_answer = flag_member(payload, "isAnswer").value_or(false);
  if (command.cols && command.rows) input.size = {.columns = *command.cols, .rows = *command.rows};
  const auto terminal = state.terminals.find(id);
  const auto taken = terminal ? terminal->write_once(input) : fail(ErrorKind::not_found, "");
  if (!taken) return AgentAnswer{404, {{"error", "Terminal not found"}}};
  return AgentAnswer{*taken > input.number ? 200 : 503, {{"taken", *taken}}};
}

}  // namespace corvid::server
