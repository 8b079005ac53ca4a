// The console as an app that a browser can install, and news of its releases.
#include <cstdlib>

#include "base/text.h"
#include "base/version.h"
#include "http/client.h"
#include "os/env_text.h"
#include "server/routes/routes.h"

namespace corvid::server {
namespace {

Json icon(std::string_view source, std::string_view sizes, std::string_view type) {
  return {{"src", source}, {"sizes", sizes}, {"type", type}, {"purpose", "any"}};
}

/// The first variable that is set decides, even when it is blank.
std::string app_name() {
  for (const char* variable : {"CORVID_APP_NAME", "NIMBO_WEB_APP_NAME"}) {
    const auto value = env_text(variable);
    // A blank value ends the search: if CORVID_APP_NAME is two spaces, the name is "Corvid",
    // whatever the second variable says.
    if (value) return trim(*value).empty() ? "Corvid" : std::string(trim(*value));
  }
  return "Corvid";
}

http::Response get_manifest(AppState&, http::Request&) {
  const std::string name = app_name();
  // Each request builds it anew from the environment, and the same name serves as the long and the
  // short one.
  const Json manifest{
      {"id", "/"},
      {"name", name},
      {"short_name", name},
      {"description", "Corvid, local web interface for the nimbo coding agent"},
      {"start_url", "/"},
      {"scope", "/"},
      {"display", "standalone"},
      {"background_color", "#ffffff"},
      {"theme_color", "#1a1a1a"},
      {"categories", {"developer", "productivity"}},
      {"lang", "en"},
      {"icons",
       {icon("/icons/corvid.svg", "any", "image/svg+xml"),
        icon("/icons/icon-192.png", "192x192", "image/png"),
        icon("/icons/icon-512.png", "512x512", "image/png")}},
  };
  return {.headers = {{"Content-Type", "application/manifest+json"}}, .body = write_json(manifest)};
}

bool is_update_check_off() {
  const auto is_one = [](const char* variable) { return env_text(variable) == "1"; };
  // NIMBO_OFFLINE counts as soon as it is set, even to "0"; the other two must be exactly "1".
  return std::getenv("NIMBO_OFFLINE") || is_one("CORVID_SKIP_VERSION_CHECK") ||
         is_one("NIMBO_WEB_SKIP_VERSION_CHECK");
}

// Unlike in app_name, a blank variable is passed over and the next one may decide. With neither
// set there is no feed, and get_app_update asks nobody.
std::optional<std::string> release_feed() {
  for (const char* variable : {"CORVID_UPDATE_URL", "NIMBO_WEB_UPDATE_URL"})
    if (const auto url = env_text(variable); url && !trim(*url).empty()) return *url;
  return std::nullopt;
}

// False when either version can't be parsed, so an odd tag never announces an update.
bool is_newer(std::string_view latest) {
  auto own = parse_version_numbers(version), other = parse_version_numbers(latest);
  if (!own || !other) return false;
  // The shorter list is filled up with zeros. Otherwise 1.2 would count as older than 1.2.0,
  // because a list that is the beginning of another compares as less.
  const size_t length = std::max(own->size(), other->size());
  own->resize(length);
  other->resize(length);
  return *own < *other;
}

Json update_answer(std::string_view latest, std::string_view release_url) {
  return {{"currentVersion", version},
          {"latestVersion", latest},
          {"updateAvailable", is_newer(latest)},
          {"releaseUrl", release_url}};
}

/// Nothing when the feed can't be reached.
std::optional<Json> ask_release_feed(const std::string& feed, const CancelToken& cancel) {
  // 1 << 20 is 1,048,576 bytes, the most that is read of the feed's answer.
  constexpr size_t limit = 1 << 20;
  auto response = http::send({.url = feed,
                              .headers = {{"Accept", "application/json"}, {"User-Agent", "corvid"}},
                              .total_timeout = std::chrono::seconds(5),
                              .follow_redirects = true},
                             cancel);
  if (!response || response->status() < 200 || response->status() > 299) return std::nullopt;
  const std::string body = response->read_all(limit).value_or("");
  // Whoever asked has left in the middle: that says nothing about the release.
  if (cancel.cancelled()) return std::nullopt;
  const Json release = parse_json(body).value_or(nullptr);
  // Looks for our own member name first and then for the one that GitHub's release API uses. The
  // result is a view into release, which must therefore outlive it.
  const auto text = [&](const char* own, const char* usual) {
    const auto value = string_member(release, own);
    return value ? value : string_member(release, usual);
  };
  // A release that names no version counts as the running one, so no update is reported.
  std::string_view latest = text("version", "tag_name").value_or(version);
  // Drops each leading v: "v1.4.0" becomes "1.4.0". If nothing but v is there, the search gives
  // npos, and min keeps the cut within the text.
  latest.remove_prefix(std::min(latest.find_first_not_of('v'), latest.size()));
  return update_answer(latest, text("releaseUrl", "html_url").value_or(""));
}

http::Response get_app_update(AppState& state, http::Request& request) {
  using Clock = std::chrono::steady_clock;
  const auto feed = is_update_check_off() ? std::nullopt : release_feed();
  // Comparing the running version with itself gives updateAvailable false, so a check that is off
  // looks like being up to date.
  if (!feed) return json_response(update_answer(version, ""));
  // Copied out, so that the slow request to the feed runs outside of with.
  const UpdateCheck known = state.update_check.with([](const UpdateCheck& check) { return check; });
  // A null answer means that nothing has been fetched yet. The steady clock keeps the 12 hours
  // right when the system's time is changed.
  if (!known.answer.is_null() && Clock::now() - known.at < std::chrono::hours(12))
    return json_response(known.answer);
  if (auto answer = ask_release_feed(*feed, request.gone)) {
    // Only a successful answer is stored, so after a failure the next request asks the feed again.
    state.update_check.with([&](UpdateCheck& check) { check = {*answer, Clock::now()}; });
    return json_response(*answer);
  }
  // An answer older than 12 hours is still better than an error; the 502 is left for when there
  // has never been one.
  if (!known.answer.is_null()) return json_response(known.answer);
  return json_error_response(502, "Could not query the release feed");
}

constexpr Route rows[] = {
    {"GET", "/manifest.webmanifest", get_manifest, Waits::never},
    {"GET", "/api/app-update", get_app_update},
};

}  // namespace

const std::span<const Route> app_routes = rows;

}  // namespace corvid::server
