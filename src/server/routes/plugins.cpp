// Packages: what they bring, and installing, updating, switching and removing them.
#include "core/agent/live_sessions.h"
#include "core/resources/package_list.h"
#include "core/resources/package_updates.h"
#include "core/settings/trust.h"
#include "http/body.h"
#include "http/query.h"
#include "server/routes/routes.h"

namespace corvid::server {
namespace {

constexpr std::string_view untrusted = "Project resources must be trusted before modifying project plugins";

// The cwd must be present and lie within the allowed roots before anything is listed. Listing gets
// the request's token, so it can stop once the client has gone.
http::Response get_plugins(AppState& state, http::Request& request) {
  const auto query = TRY_OR_ANSWER(http::read_query<ProjectQuery>(request));
  if (!query.cwd) return json_error_response(400, "cwd required");
  if (!path_str_within_allowed_roots(state.workspace_roots, *query.cwd)) return access_denied();
  return json_response(list_packages(state.paths, query.cwd, request.gone));
}

struct PackageToggle {
  std::string source;
  std::string scope;
  static const FieldList fields;
};
// The order counts as well as the names: an entry may also come as an array such as
// ["./a","user"], which is read by position, source first.
constexpr Field package_toggle_fields[]{
    field<&PackageToggle::source>("source"),
    field<&PackageToggle::scope>("scope"),
};
constexpr FieldList PackageToggle::fields = package_toggle_fields;

// Only the exact word "project" selects the project. "global", "user", an empty text and a
// misspelling all mean the user's scope.
ResourceScope read_scope(std::string_view text) {
  return text == "project" ? ResourceScope::project : ResourceScope::user;
}

/// What a request wants done.
struct Order {
  std::string action;
  // Empty when the request had no cwd. The package's own project member is then an empty text, so
  // ask this one whether there is a project.
  std::optional<std::string> project;
  PackageChoice package;  // without a source: all
};

/// Whether the order may change what it is about, or what to answer.
Result<void, http::Response> check_project(const AppState& state, const Order& order) {
  // Orders for the user's scope pass without a cwd or trust. For the project's scope the checks go
  // from cwd to trust to expect_project, and the first to fail decides the answer.
  if (order.package.scope != ResourceScope::project) return {};
  if (!order.project)
    return std::unexpected(json_error_response(400, "cwd is required for a project package"));
  if (!load_trust(state.paths, *order.project).trusted)
    return std::unexpected(json_error_response(403, untrusted));
  return expect_project(*order.project);
}

/// The new list, with what it took to get there.
http::Response answer_change(AppState& state, const Order& order, JsonObject further = {}) {
  // Comes after the change and before the new list is built. A switch of several packages gets
  // here even when some of its entries failed, because others may have succeeded.
  state.model_lists.invalidate();
  state.sessions->equipment_news().look();
  JsonObject list = list_packages(state.paths, order.project);
  // The additions follow the list's own members, so results stands at the end of the answer.
  list.insert(further.begin(), further.end());
  return json_response(list);
}

// The status applies to failure only: callers pass 500 for installing, updating and removing, and
// 400 for enabling and disabling. A failed change returns its message without a list.
http::Response answer_change(AppState& state, const Order& order, const Result<>& changed, int status) {
  if (!changed) return json_error_response(status, changed.error().message);
  return answer_change(state, order);
}

/// The first that fails ends it.
Result<> update_all(AppState& state, const Order& order, const CancelToken& cancel) {
  if (!order.project) return {};
  // The configured packages of both scopes come back together, so those of the other scope are
  // skipped. With ./a for the user and ./own for the project, an order for the user's scope
  // updates ./a alone. Packages updated before a failure stay updated.
  for (const ConfiguredPackage& package : load_configured_packages(state.paths, *order.project))
    if (package.scope == order.package.scope)
      TRY(update_package(state.paths,
                         {.source = package.source, .scope = package.scope, .project = *order.project},
                         cancel));
  return {};
}

http::Response bring(AppState& state, const Order& order, const CancelToken& gone) {
  // Runs before the source is looked at, so a project install with neither cwd nor source is told
  // about the cwd.
  TRY_OR_ANSWER(check_project(state, order));
  if (order.action == "install" && order.package.source.empty())
    return json_error_response(400, "source is required");
  // An empty source can only mean an update by now, since an install without one was turned away
  // above. It stands for all packages of the scope.
  const auto changed = order.package.source.empty() ? update_all(state, order, gone)
                       : order.action == "install"  ? install_package(state.paths, order.package, gone)
                                                    : update_package(state.paths, order.package, gone);
  return answer_change(state, order, changed, 500);
}

/// Each is answered for itself.
http::Response switch_several(AppState& state, const Order& order, const Json& packages) {
  // Any action other than install and update comes here once the body has a packages member, so
  // "remove" has to be turned away.
  if (order.action != "enable" && order.action != "disable")
    return json_error_response(400, "packages is only supported by enable and disable");
  const auto toggles = from_json<std::vector<PackageToggle>>(packages);
  if (!toggles) return json_error_response(400, "packages must be a list of { source, scope }");
  // Worked out once and kept as text instead of being returned, because entries of the user's
  // scope can still be changed. Empty means that project entries may be changed too. A missing cwd
  // gets the same text as an untrusted project.
  std::string refusal;  // to change those of the project
  if (!order.project || !load_trust(state.paths, *order.project).trusted)
    refusal = untrusted;
  else if (const auto there = expect_project(*order.project); !there)
    refusal = there.error().reason;
  std::set<std::pair<ResourceScope, std::string>> done;
  JsonArray results;
  for (const PackageToggle& toggle : *toggles) {
    const ResourceScope scope = read_scope(toggle.scope);
    // Duplicates are found by the scope as read, not as written: ./a with "user" and ./a with
    // "global" are one package, so the second is skipped and gets no result.
    if (!done.emplace(scope, toggle.source).second) continue;
    const PackageChoice package{
        .source = toggle.source, .scope = scope, .project = order.project.value_or("")};
    const auto changed = scope == ResourceScope::project && !refusal.empty()
                             ? Result<>(fail("{}", refusal))
                             : set_package_enabled(state.paths, package, order.action == "enable");
    // The scope is given in its standard wording, so an entry sent with "user" comes back as
    // "global". An error member appears only on entries that failed, while the answer as a whole
    // still succeeds.
    JsonObject result{{"source", toggle.source}, {"scope", scope_text(scope)}};
    if (!changed) result["error"] = changed.error().message;
    results.push_back(std::move(result));
  }
  return answer_change(state, order, {{"results", std::move(results)}});
}

http::Response change_one(AppState& state, const Order& order, const CancelToken& gone) {
  // Checked before the action, so an unknown action without a source is told about the source.
  // "Invalid action" needs a source and a passed project check.
  if (order.package.source.empty()) return json_error_response(400, "source is required");
  TRY_OR_ANSWER(check_project(state, order));
  if (order.action == "remove")
    return answer_change(state, order, remove_package(state.paths, order.package, gone), 500);
  if (order.action != "enable" && order.action != "disable")
    return json_error_response(400, "Invalid action");
  return answer_change(state, order,
                       set_package_enabled(state.paths, order.package, order.action == "enable"), 400);
}

http::Response post_plugins(AppState& state, http::Request& request) {
  // Any JSON is accepted here. For a body such as [1] the members read as absent, the action
  // becomes empty, and change_one answers that the source is required.
  const auto body = TRY_OR_ANSWER(http::read_body<Json>(request));
  const auto project = text_member(body, "cwd");
  const Order order{.action = text_member(body, "action").value_or(""),
                    .project = project,
                    .package = {.source = text_member(body, "source").value_or(""),
                                .scope = read_scope(string_member(body, "scope").value_or("")),
                                .project = project.value_or("")}};
  // Must come before the look at packages: install and update handle one source or a whole scope
  // and ignore a packages member.
  if (order.action == "install" || order.action == "update") return bring(state, order, request.gone);
  if (const Json* packages = find_member(body, "packages")) return switch_several(state, order, *packages);
  return change_one(state, order, request.gone);
}

http::Response check_plugins(AppState& state, http::Request& request) {
  const auto body = TRY_OR_ANSWER(http::read_body<Json>(request));
  const auto project = text_member(body, "cwd");
  if (!project) return json_error_response(400, "cwd required");
  if (!path_str_within_allowed_roots(state.workspace_roots, *project)) return access_denied();
  const auto source = text_member(body, "source"), scope = text_member(body, "scope");
  std::vector<PackageChoice> packages;
  // A single package is checked only if source and scope are both given. With just one of them,
  // all configured packages of both scopes are checked.
  if (source && scope)
    packages = {{.source = *source, .scope = read_scope(*scope), .project = *project}};
  else
    for (const ConfiguredPackage& package : load_configured_packages(state.paths, *project))
      packages.push_back({.source = package.source, .scope = package.scope, .project = *project});
  JsonArray updates = check_package_updates(state.paths, packages, request.gone);
  if (source && scope)
    for (Json& update : updates) update.get_object()["scope"] = *scope;  // in the words of the request
  // No updates is an error only when a source was named. Without one, an empty list is a normal
  // answer with status 200.
  if (source && updates.empty()) return json_error_response(404, "Configured package not found");
  return json_response({{"updates", std::move(updates)}});
}

constexpr Route rows[] = {
    {"GET", "/api/plugins", get_plugins},
    {"POST", "/api/plugins", post_plugins},
    {"POST", "/api/plugins/check", check_plugins},
};

}  // namespace

// A view of the table above, not a copy. It stays valid because rows lives as long as the program.
const std::span<const Route> plugins_routes = rows;

}  // namespace corvid::server
