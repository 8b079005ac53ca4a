#include "server/stream/terminal_source.h"

namespace corvid::server {
namespace {

constexpr size_t longest_input = 65'536;
constexpr uint16_t largest_size = 1000;

constexpr Field terminal_command_fields[]{
    field<&TerminalCommand::type>("type"), field<&TerminalCommand::data>("data"),
    field<&TerminalCommand::cols>("cols"), field<&TerminalCommand::rows>("rows")};

}  // namespace

constexpr FieldList TerminalCommand::fields = terminal_command_fields;

Result<> run_terminal_command(const TerminalRegistry& terminals, const std::string& id,
                              const TerminalCommand& command) {
  const bool types = command.type == "input" && command.data && command.data->size() <= longest_input;
  if (!types && command.type != "resize") return fail(ErrorKind::invalid, "Invalid terminal command");
  const auto terminal = terminals.find(id);
  const TerminalSize usual;
  const TerminalSize size{.columns = std::min(command.cols.value_or(usual.columns), largest_size),
                          .rows = std::min(command.rows.value_or(usual.rows), largest_size)};
  if (!terminal || !(types ? terminal->write(*command.data) : terminal->resize(size)))
    return fail(ErrorKind::not_found, "Terminal not found");
  return {};
}

}  // namespace corvid::server
