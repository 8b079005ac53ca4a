#include "core/models/account_services.h"

#include "base/text.h"
#include "os/env_text.h"

namespace corvid {
namespace {

struct Row {
  const char* url_variable;
  std::string_view usual_url;
  const char* client_id_variable = nullptr;
};
// In the order of the services.
constexpr Row rows[] = {
    {"CORVID_ANTHROPIC_LOGIN_URL", "https://claude.ai", "CORVID_ANTHROPIC_CLIENT_ID"},
    {"CORVID_ANTHROPIC_CONSOLE_URL", "https://console.anthropic.com"},
    {"CORVID_GITHUB_URL", "https://github.com", "CORVID_GITHUB_CLIENT_ID"},
    {"CORVID_GITHUB_API_URL", "https://api.github.com"},
};

const Row& row_of(Service service) {
  return rows[static_cast<size_t>(service)];
}

std::string trimmed_variable(const char* name) {
  return std::string(trim(env_text(name).value_or("")));
}

}  // namespace

std::string service_url(Service service, std::string_view path) {
  const Row& row = row_of(service);
  const std::string own = trimmed_variable(row.url_variable);
  const std::string_view base = own.empty() ? row.usual_url : std::string_view(own);
  return fmt::format("{}{}", base.substr(0, base.find_last_not_of('/') + 1), path);
}

std::string_view client_id_variable(Service service) {
  return row_of(service).client_id_variable;
}

std::string client_id(Service service) {
  return trimmed_variable(row_of(service).client_id_variable);
}

}  // namespace corvid
