// What people and other programs leave in files.
#include "base/text.h"
#include "core/agent/fork.h"
#include "core/files/document.h"
#include "core/files/document_fixture.h"
#include "core/files/preview.h"
#include "core/files/text_file.h"
#include "core/mcp/config.h"
#include "core/models/registry.h"
#include "core/resources/packages.h"
#include "core/resources/skill_list.h"
#include "core/sessions/reference.h"
#include "core/sessions/search.h"
#include "core/sessions/ui_state.h"
#include "core/sessions/view.h"
#include "core/settings/settings.h"
#include "core/settings/trust.h"
#include "core/subagents/profiles.h"
#include "desktop/settings.h"
#include "harness/frontmatter.h"
#include "os/file.h"
#include "os/temporary_folder.h"
#include "readers/readers.h"

namespace corvid::test {
namespace {

// Writes arbitrary bytes into temporary folders, under the names that the loaders of documents,
// sessions, settings and profiles look for, and calls those loaders on them. Results are mostly
// dropped, since coming back is what counts. Where two results can be compared, a contradiction is
// thrown as std::logic_error. The table at the end makes the functions known to all_readers. Their
// folders are static, so files stay from one call to the next and calls of one function must not
// overlap.
void read_documents(std::string_view input) {
  static const TemporaryFolder folder;
  const std::string path = folder / "a.docx";
  // Bytes that begin like a ZIP archive go to disk as they are, so that a damaged container is
  // tried too; other input is handed to write_docx.
  if (input.starts_with("PK"))
    put_file(path, input);
  else
    write_docx(path, input);
  (void)render_docx_preview(path);
}

void read_texts(std::string_view input) {
  static const TemporaryFolder folder;
  const std::string path = folder / "a.txt";
  put_file(path, input);
  (void)read_text_preview(path, input.size() / 2);
  (void)read_text_for_edit(path);
}

void read_session_file(std::string_view input) {
  static const TemporaryFolder folder;
  const std::string path = folder / "session.jsonl", said = "a";
  std::string content =
      R"({"type":"session","version":3,"id":"s","timestamp":"2026-01-01T00:00:00.000Z","cwd":"/"})";
  // The header line is fixed, so what varies between inputs is the lines that follow it.
  content.append("\n").append(input);
  put_file(path, content);
  (void)read_branch_lines(path);
  (void)build_session_reference(path);
  if (const auto view = SessionView::read(path)) {
    (void)view->entry("a");
    (void)view->tree_json();
    (void)view->context_page({});
  }
  SaidTextCache cache;
  if (auto info = read_session_info(path, CancelToken::none()))
    (void)search_sessions({*std::move(info)}, said, cache, CancelToken::none());
  // A fork is compared with its source and then removed, since the static folder would otherwise
  // gather one for each input.
  if (const auto fork = fork_session_at_entry(folder / "sessions", path, {})) {
    const auto ids_shown = [](const std::string& file) {
      // Both value() calls throw on an error, so a fork that can't be read back is reported just
      // like one with other entries. The sets leave order and repetition out of the comparison.
      const auto ids = SessionView::read(file).value().context_page({.turns = 1000}).value().entry_ids;
      return std::set(ids.begin(), ids.end());
    };
    if (ids_shown(*fork) != ids_shown(path)) throw std::logic_error("a fork says something else");
    (void)remove_file(*fork);
  }
}

// The same text in the place of each file.
void read_settings(std::string_view input) {
  static const TemporaryFolder folder;
  const AgentPaths paths{folder / "agent", folder / "agent/sessions", {}};
  const std::string project = folder / "project";
  // put_file makes the missing folders and replaces what the call before left.
  for (const char* name :
       {"agent/settings.json", "agent/models.json", "agent/models-store.json", "agent/mcp.json",
        "agent/trust.json", "agent/corvid-session-state.json", "agent/agents/settings.json",
        "project/.nimbo/settings.json", "project/.nimbo/mcp.json", "project/skills-lock.json"})
    put_file(folder / name, input);
  (void)load_settings(paths, project);
  (void)load_agents_settings(paths);
  (void)load_available_models(paths);
  (void)load_mcp_server_configs(paths, project);
  (void)project_mcp_servers(project);
  (void)load_configured_packages(paths, project);
  (void)list_skills(paths, project);
  (void)load_trust(paths, project);
  (void)SessionUiStore(paths).load();
  (void)parse_package_source(input);
  (void)SkillLock({"project", project}).find("a");
}

// Takes a profile full circle: read, turned to JSON, checked as a request, rendered over the first
// file and read again. A refusal before the rendering ends the trial quietly; after it, a refusal
// is an error.
void read_profiles(std::string_view input) {
  static const TemporaryFolder folder;
  const std::string path = folder / "a.md";
  put_file(path, input);
  const auto profile = read_agent_profile(path, "global");
  const auto data = parse_frontmatter(input);
  // get_object below needs front matter that is an object, not a list or a bare value.
  if (!profile || !data || !data->data.is_object()) return;
  const auto request = check_profile_request(to_json(*profile));
  if (!request) return;
  put_file(path, render_profile_file(*request, data->data.get_object()));
  if (!read_agent_profile(path, "global")) throw std::logic_error("a written profile can't be read");
}

void read_desktop_settings(std::string_view input) {
  static const TemporaryFolder folder;
  put_file(folder / "desktop.toml", input);
  (void)desktop::read_desktop_config(folder.path());
}

// A name here also names the folder of kept inputs and is what the fuzz program takes as an
// argument, so a new name needs the folder renamed too.
constexpr Reader rows[] = {
    {"desktop-settings", read_desktop_settings}, {"documents", read_documents}, {"profiles", read_profiles},
    {"session-file", read_session_file},         {"settings", read_settings},   {"texts", read_texts},
};

}  // namespace

const std::span<const Reader> file_readers = rows;

}  // namespace corvid::test
