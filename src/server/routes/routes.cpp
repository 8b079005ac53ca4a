#include "server/routes/routes.h"

namespace corvid::server {

constexpr Field project_query_fields[]{field<&ProjectQuery::cwd>("cwd")};
constexpr FieldList ProjectQuery::fields = project_query_fields;

constexpr Field name_body_fields[]{field<&NameBody::name>("name")};
constexpr FieldList NameBody::fields = name_body_fields;

std::vector<Route> all_routes() {
  std::vector<Route> all;
  for (const auto family :
       {agent_routes, app_routes, desktop_routes, files_routes, folders_routes, git_routes, health_routes,
        mcp_routes, models_routes, plugins_routes, provider_login_routes, sessions_routes, settings_routes,
        skills_routes, stream_routes, subagents_routes, terminal_routes, web_auth_routes, worktrees_routes})
    all.insert(all.end(), family.begin(), family.end());
  return all;
}

}  // namespace corvid::server
