#include "os/environment.h"

#include <pwd.h>
#include <unistd.h>

#include "base/text.h"
#include "os/search_path.h"

namespace corvid {
namespace {

constexpr std::string_view scrubbed_names[] = {
    "NODE_ENV",           "PORT",
    "MYSQL_PWD",          "PGPASSWORD",
    "NIMBO_WEB_PASSWORD", "GOOGLE_APPLICATION_CREDENTIALS",
    "AWS_ACCESS_KEY_ID",  "AWS_SESSION_TOKEN",
    "GOOGLE_API_KEY",     "AWS_SECRET_ACCESS_KEY",
    "HF_TOKEN",           "HUGGING_FACE_HUB_TOKEN",
    "VAULT_TOKEN",        "NPM_TOKEN",
    "NODE_AUTH_TOKEN",    "GITHUB_TOKEN",
    "GH_TOKEN",           "GITLAB_TOKEN",
};
constexpr std::string_view scrubbed_endings[] = {"_API_KEY", "_TOKEN", "_SECRET", "_PASSWORD", "_ACCESS_KEY"};

constexpr std::string_view withheld_from_shells[] = {
    "CORVID_SESSION_ID",
    "LANGFUSE_NIMBO_PARENT_DEPTH",
    "LANGFUSE_NIMBO_PARENT_SPAN_ID",
    "LANGFUSE_NIMBO_PARENT_TRACE_ID",
    "LANGFUSE_NIMBO_PARENT_SESSION_ID",
};

}  // namespace

Environment current_environment() {
  Environment environment;
  for (char** entry = environ; *entry != nullptr; ++entry) {
    const std::string_view text = *entry;
    const size_t end = text.find('=');
    if (end != std::string_view::npos) environment.emplace(text.substr(0, end), text.substr(end + 1));
  }
  environment.erase("PATH");
  if (std::string path = search_path(); !path.empty()) environment["PATH"] = std::move(path);
  if (const auto libraries = environment.find("LD_LIBRARY_PATH"); libraries != environment.end()) {
    std::ranges::replace(libraries->second, ';', ':');  // both part its folders
    libraries->second = absolute_folders(libraries->second);
  }
  return environment;
}

bool is_scrubbed_env_name(std::string_view name) {
  const auto is_name = [&](std::string_view other) { return equals_ignoring_ascii_case(name, other); };
  const auto is_ending = [&](std::string_view ending) {
    return name.size() >= ending.size() &&
           equals_ignoring_ascii_case(name.substr(name.size() - ending.size()), ending);
  };
  return std::ranges::any_of(scrubbed_names, is_name) || std::ranges::any_of(scrubbed_endings, is_ending) ||
         equals_ignoring_ascii_case(name.substr(0, 5), "NEXT_");
}

Environment scrub_child_env(Environment environment) {
  std::erase_if(environment, [](const auto& variable) { return is_scrubbed_env_name(variable.first); });
  return environment;
}

Environment inherited_shell_env() {
  Environment environment = scrub_child_env(current_environment());
  for (const std::string_view name : withheld_from_shells) environment.erase(std::string(name));
  return environment;
}

std::optional<std::string> account_shell() {
  passwd account{}, *found = nullptr;
  char buffer[4096];
  if (getpwuid_r(geteuid(), &account, buffer, sizeof buffer, &found) != 0 || !found) return std::nullopt;
  return found->pw_shell;
}

}  // namespace corvid
