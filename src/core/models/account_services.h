// Where accounts are signed in to, and as whom we ask. Variables can change both; no client id is built in.
#pragma once

#include <string>
#include <string_view>

namespace corvid {

enum class Service : uint8_t { anthropic_login, anthropic_console, github, github_api };

std::string service_url(Service service, std::string_view path);

/// The variable that holds the id for this service, and what it holds; may be empty.
std::string_view client_id_variable(Service service);
std::string client_id(Service service);

}  // namespace corvid
