// What every request handler, stream and background task of the server shares.
#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "base/guarded.h"
#include "base/ids.h"
#include "base/turns.h"
#include "core/mcp/sign_in.h"
#include "core/models/external_catalog.h"
#include "core/sessions/index.h"
#include "core/sessions/recent_views.h"
#include "core/sessions/said_text.h"
#include "core/sessions/ui_state.h"
#include "core/settings/paths.h"
#include "core/sign_in/questions.h"
#include "core/terminals/registry.h"
#include "os/allowed_roots.h"
#include "server/first_answers.h"
#include "server/login_throttle.h"
#include "server/model_lists.h"
#include "server/stream/subscribers.h"
#include "server/web_assets.h"

namespace corvid {
class Subagents;     // core/subagents/runtime.h
class LiveSessions;  // core/agent/live_sessions.h
}  // namespace corvid

namespace corvid::server {

class StreamHub;  // server/stream/hub.h

/// What goes on to its end even when the page that asked for it has gone.
struct LastingChanges {
  Turns worktrees;  // of each repository, while git adds or removes one
  CancelToken end;  // fires when the program ends
};

/// The newest answer of the release feed.
struct UpdateCheck {
  Json answer;  // null: there is none
  std::chrono::steady_clock::time_point at;
};

/// A page in the desktop window, as it reported last.
struct DesktopPage {
  std::optional<std::string> language;
  std::chrono::steady_clock::time_point seen_at;
};
using DesktopPages = std::map<std::string, DesktopPage>;  // by the window's names for them

/// Filled by the steps of the start, then alive until the process ends. Members change afterwards
/// only when they have a lock of their own or are atomic.
struct AppState {
  AppState();
  ~AppState();

  std::chrono::milliseconds uptime() const;

  AgentPaths paths;
  /// The secret of the login cookie: it must stand in no log and in no answer's body.
  std::string instance_id = random_uuid();
  std::vector<std::string> allowed_hosts{"127.0.0.1", "localhost", "::1", "[::1]"};
  WebAssetSource asset_source;
  std::optional<std::string> password;
  Guarded<LoginThrottle> login_throttle;
  Guarded<LoginThrottle> header_throttle{19};  // for Basic credentials, which programs may have wrong a while
  Guarded<CancelToken> login_end;  // fires for streams that the cookie has opened, and is replaced
  Guarded<std::set<std::string>> refusals_told;  // hosts and origins
  std::chrono::steady_clock::time_point started_at;
  AllowedRoots workspace_roots;
  SessionIndex session_index{paths};
  SessionUiStore session_ui{paths};
  SaidTextCache said_text;
  RecentViews recent_views;
  ModelLists model_lists;
  ExternalCatalog external_catalog;
  SignInQuestions sign_in_questions;
  Guarded<UpdateCheck> update_check;
  int64_t started_at_ms = 0;
  std::chrono::milliseconds idle_timeout{0};  // 0: idle sessions stay open
  std::atomic<uint16_t> port = 0;             // the listening socket's, once it is bound
  bool reached_by_others = false;             // it takes connections from other machines
  std::unique_ptr<LiveSessions> sessions;     // those that somebody works on
  std::unique_ptr<Subagents> subagents;       // and those that work for others
  std::unique_ptr<StreamHub> streams;
  StreamSubscriberRegistry stream_subscribers;
  LastingChanges lasting_changes;
  FirstAnswers first_answers{lasting_changes.end};  // to changes that pages give a name
  McpSignIns mcp_sign_ins;
  TerminalRegistry terminals;
  Guarded<DesktopPages> desktop_pages;
};

}  // namespace corvid::server
