// What the desktop window asks: whether a page in it still lives, and what runs when somebody wants to quit.
#include "base/text.h"
#include "core/agent/live_sessions.h"
#include "http/query.h"
#include "server/responses.h"
#include "server/routes/routes.h"

namespace corvid::server {
namespace {

constexpr size_t most_pages = 16;

struct DesktopPageQuery {
  std::optional<std::string> client;  // the page, by the window's name for it
  std::optional<std::string> lang;    // that it is shown in
  static const FieldList fields;
};
constexpr Field desktop_page_fields[]{field<&DesktopPageQuery::client>("client"),
                                      field<&DesktopPageQuery::lang>("lang")};
constexpr FieldList DesktopPageQuery::fields = desktop_page_fields;

constexpr const char* main_page = "main";

/// Nothing when it can't be one.
std::optional<std::string> page_name(const DesktopPageQuery& query) {
  const std::string name(trim(query.client.value_or(main_page)));
  const size_t length = count_chars(name);
  return length >= 1 && length <= 64 ? std::optional(name) : std::nullopt;
}

http::Response refuse_name() {
  return json_error_response(400, "client must be 1-64 characters");
}

std::optional<std::string> language(const std::optional<std::string>& lang) {
  const std::string_view tag = lang ? trim(*lang) : "";
  const bool sound = !tag.empty() && tag.size() <= 35 && std::ranges::all_of(tag, [](char c) {
    return std::isalnum(static_cast<unsigned char>(c)) || c == '-' || c == '_';
  });
  return sound ? std::optional<std::string>(tag) : std::nullopt;
}

http::Response post_alive(AppState& state, http::Request& request) {
  const auto query = TRY_OR_ANSWER(http::read_query<DesktopPageQuery>(request));
  const auto name = page_name(query);
  if (!name) return refuse_name();
  state.desktop_pages.with([&](DesktopPages& pages) {
    // Pages that have gone say nothing any more: those that live are soon back.
    if (pages.size() >= most_pages && !pages.contains(*name)) pages.clear();
    pages[*name] = {.language = language(query.lang), .seen_at = std::chrono::steady_clock::now()};
  });
  return json_response(Json{{"ok", true}});
}

http::Response get_alive(AppState& state, http::Request& request) {
  const auto query = TRY_OR_ANSWER(http::read_query<DesktopPageQuery>(request));
  const auto name = page_name(query);
  if (!name) return refuse_name();
  const auto age = state.desktop_pages.with([&](const DesktopPages& pages) -> std::optional<int64_t> {
    const auto found = pages.find(*name);
    if (found == pages.end()) return std::nullopt;
    const auto silence = std::chrono::steady_clock::now() - found->second.seen_at;
    return std::chrono::duration_cast<std::chrono::milliseconds>(silence).count();
  });
  return json_response(Json{{"client", *name}, {"alive", age.has_value()}, {"ageMs", to_json(age)}});
}

http::Response get_running(AppState& state, http::Request&) {
  std::vector<std::string> ids = state.sessions->running_ids();
  std::ranges::sort(ids);
  ids.erase(std::ranges::unique(ids).begin(), ids.end());
  const auto lang = state.desktop_pages.with([](const DesktopPages& pages) {
    const auto found = pages.find(main_page);
    return found == pages.end() ? std::nullopt : found->second.language;
  });
  return json_response(Json{{"sessions", to_json(ids)}, {"lang", to_json(lang)}});
}

http::Response get_terminals(AppState& state, http::Request&) {
  const auto terminals = state.terminals.list();
  const auto busy =
      std::ranges::count_if(terminals, [](const auto& terminal) { return terminal->is_busy(); });
  return json_response(Json{{"busy", busy}});
}

constexpr Route rows[] = {
    {"GET", "/api/desktop/alive", get_alive, Waits::never},
    {"POST", "/api/desktop/alive", post_alive, Waits::never},
    {"GET", "/api/desktop/running", get_running, Waits::never},
    {"GET", "/api/desktop/terminals", get_terminals},
};

}  // namespace

const std::span<const Route> desktop_routes = rows;

}  // namespace corvid::server
