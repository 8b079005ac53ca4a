// What agents need to work: a project, an agent directory, and a scripted model.
#pragma once

#include "os/file.h"
#include "os/temporary_folder.h"
#include "support/model_script.h"
#include "support/program.h"

namespace corvid::test {

// Sets up a temporary folder with a project and an agent directory whose models.json points to a
// local scripted server, so a program started with program() talks to that server. The order of
// the members matters: the server is built from the script, and the constructor's body needs both
// the folder and the server's address. A workshop has to live as long as the programs that use its
// folder and server.
struct Workshop {
  TemporaryFolder folder;
  ModelScript script;
  ModelServer model{script};

  Workshop() {
    create_folders(folder / "project").value();
    create_folders(folder / "agent").value();
    // The address comes from the running server, so it is put in between two raw strings.
    write_file(folder / "agent/models.json", R"({"providers": {"scripted": {"baseUrl": ")" + model.url("") +
                                                 R"(", "api": "anthropic-messages", "apiKey": "a-key",
                   "models": [{"id": "a-model", "input": ["text", "image"], "contextWindow": 200000, "maxTokens": 8000}]}}})")
        .value();
    write_file(folder / "agent/settings.json", R"({"notices": {"cacheMisses": true}})").value();
  }

  ProgramOptions program() const { return {.agent_directory = folder / "agent"}; }
};

/// A new session without a prompt, with the scripted model.
inline std::string new_session(const Program& program, const Workshop& workshop,
                               std::string_view backend = "quick") {
  const Answer answer = program.post("/api/agent/new", {{"cwd", workshop.folder / "project"},
                                                        {"type", "ensure_session"},
                                                        {"backend", backend},
                                                        {"provider", "scripted"},
                                                        {"modelId", "a-model"}});
  // The program's output goes along, since the answer alone may not tell the cause.
  if (answer.status != 200) throw std::runtime_error(answer.body + program.output());
  return std::string(answer.json().at("sessionId").get_string());
}

// Without a behavior the field is still sent, as an empty string.
inline Json prompt(std::string_view text, std::string_view behavior = "") {
  return {{"type", "prompt"}, {"message", text}, {"streamingBehavior", behavior}};
}

}  // namespace corvid::test
