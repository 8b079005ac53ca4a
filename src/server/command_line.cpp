/*
 * Turns the arguments and the environment into a Cli with the help of CLI11. The options are bound
 * to the fields of a local Cli, so what neither source names keeps the default from the struct.
 * Requests for help or the version and wrong options leave the parser as exceptions, and the
 * handlers print the answer and return an exit status instead. The password is no option: it is
 * read from the environment once parsing has succeeded.
 */
#include "server/command_line.h"

#include <CLI/CLI.hpp>

#include "base/version.h"
#include "os/env_text.h"

namespace corvid::server {
namespace {

constexpr const char* variables = R"(Variables:
  NIMBO_WEB_PASSWORD          asks for this password
  NIMBO_WEB_ALLOWED_HOSTS     names under which it is reached, separated by commas
  CORVID_LOG                  what the log tells, such as corvid=info,http=debug
  CORVID_AGENT_EXTENSION      lets the engine nimbo change its tools and go back
  CORVID_UPDATE_URL           a feed that tells of new releases
  CORVID_ANTHROPIC_CLIENT_ID, CORVID_GITHUB_CLIENT_ID
                              your ids there, to sign in to Anthropic or GitHub Copilot
  GITHUB_SERVER_URL, GITHUB_API_URL, SKILLS_API_URL
                              where skills and packages come from
)";

}  // namespace

std::variant<Cli, int> parse_cli_options(int argument_count, const char* const* arguments) {
  Cli cli;
  bool no_open = false;  // accepted for those who still pass it
  CLI::App app("The web interface of the nimbo coding agent", "corvid");
  // Two separate flags, because CLI11 throws a different type for each: CallForHelp for -h and
  // CallForAllHelp for --help, which adds more text below.
  app.set_help_flag("-h", "Print a short help");
  app.set_help_all_flag("--help", "Print the whole help");
  app.set_version_flag("-V,--version", std::string("corvid ") + version, "Print the version");

  // The command line wins: CLI11 looks at the variable only when the option isn't given. The field
  // has 16 bits, so 70000 is a wrong option and not a port cut short.
  app.add_option("-p,--port", cli.port, "Port to listen on (`PORT`, default 30151)")
      ->envname("PORT")
      ->type_name("PORT");
  app.add_option("-H,--hostname", cli.hostname, "Hostname to bind (`NIMBO_WEB_HOSTNAME`, default 127.0.0.1)")
      ->envname("NIMBO_WEB_HOSTNAME")
      ->type_name("HOSTNAME");
  // A flag's value from the environment could take other spellings of yes and no, and the check
  // narrows them to these two. Its empty description keeps the list out of the help.
  app.add_flag("--open", cli.open, "Open the URL in the default browser after startup")
      ->envname("CORVID_OPEN_BROWSER")
      ->check(CLI::IsMember({"true", "false"}).description(""));
  // The empty group hides it from the help.
  app.add_flag("--no-open", no_open, "Deprecated: the browser is no longer opened by default")->group("");
  CLI::Option* ui_dir = app.add_option("--ui-dir", cli.ui_dir, "Directory containing index.html and assets")
                            ->envname("CORVID_UI_DIR")
                            ->type_name("UI_DIR");
  app.add_flag("--exit-on-stdin-eof", cli.exit_on_stdin_eof,
               "Exit gracefully when stdin reaches EOF (used by the desktop shell)");
  app.add_option("--agent-dir", cli.agent_dir,
                 "nimbo agent directory (default $NIMBO_CODING_AGENT_DIR or ~/.nimbo/agent)")
      ->type_name("AGENT_DIR");

  try {
    app.parse(argument_count, arguments);
  } catch (const CLI::CallForAllHelp&) {
    // CallForAllHelp derives from ParseError, so it has to be caught first. The longer text must
    // be in place before exit() prints the help.
    ui_dir->description(
        "Directory containing index.html and assets.\n"
        "Omit it to use embedded assets. Supplying it forces disk assets in every profile.");
    app.footer(variables);
    return app.exit(CLI::CallForHelp());
  } catch (const CLI::ParseError& error) {
    // Help and the version arrive here too, with status 0. CLI11 has a code of its own for each
    // kind of error, and all of them become 2.
    return app.exit(error) == 0 ? 0 : 2;
  }
  // Taken as it is: a password in another encoding must not leave the server open.
  cli.password = take_env_secret("NIMBO_WEB_PASSWORD");
  return cli;
}

}  // namespace corvid::server
