/*
 * Keeps the arrangement of sessions and projects in one JSON document and changes it by named
 * actions. SessionUiStore::apply finds the action's function in a table, takes the locks, reads
 * the document, lets the function change the state in memory and writes the whole document back
 * with a higher revision. An action that fails thus leaves the file as it was. What is read is
 * tidied first, so the functions start from a state without empty keys in its order or families
 * that hold nothing. load takes no lock and falls back to the default state.
 */
#include "core/sessions/ui_state.h"

#include <cmath>

#include "base/log.h"
#include "base/text.h"
#include "base/time.h"
#include "os/file.h"
#include "os/file_lock.h"

namespace corvid {

using Family = SessionUiState::Family;
using Project = SessionUiState::Project;

constexpr Field family_fields[]{
    field<&Family::pinned_at>("pinnedAt"),
    field<&Family::archived_at>("archivedAt"),
};
constexpr FieldList Family::fields = family_fields;
constexpr Field project_fields[]{
    field<&Project::pinned_at>("pinnedAt"),
    field<&Project::root>("root"),
};
constexpr FieldList Project::fields = project_fields;
// Members that no other field names are gathered in `others` and written back, so a change made
// here keeps them.
constexpr Field session_ui_state_fields[]{
    field<&SessionUiState::version>("version"),
    field<&SessionUiState::revision>("revision"),
    field<&SessionUiState::sessions>("sessions", Presence::defaulted),
    field<&SessionUiState::projects>("projects", Presence::defaulted),
    field<&SessionUiState::project_order>("projectOrder", Presence::skip_if_empty),
    field<&SessionUiState::project_names>("projectNames", Presence::skip_if_empty),
    rest_field<&SessionUiState::others>(),
};
constexpr FieldList SessionUiState::fields = session_ui_state_fields;

namespace {

constexpr size_t size_limit = 4 << 20;
// Counted in characters, not bytes. Renaming cuts to this length and reading drops what is longer,
// so both must use the same limit, or a name just saved could vanish at the next read.
constexpr size_t name_limit = 80;
constexpr const char* log_target = "corvid_core::ui_state";

// In JavaScript, `__proto__` on an object reaches its prototype and not an ordinary member.
bool is_key(std::string_view key) {
  return !key.empty() && key != "__proto__";
}

// Keeps the first of equal keys and the order of the rest: x, y, x becomes x, y. The search goes
// through `unique`, since keys already moved out of the old list can't be compared any more.
void drop_duplicates(std::vector<std::string>& keys) {
  std::vector<std::string> unique;
  for (std::string& key : keys)
    if (std::ranges::find(unique, key) == unique.end()) unique.push_back(std::move(key));
  keys = std::move(unique);
}

// Entries that break a rule are dropped one by one, and the rest of the document stays in use.
void sanitize(SessionUiState& state) {
  std::erase_if(state.sessions, [](const auto& item) {
    return item.first.empty() || (!item.second.pinned_at && !item.second.archived_at);
  });
  std::erase_if(state.projects,
                [](const auto& item) { return item.first.empty() || !std::isfinite(item.second.pinned_at); });
  std::erase_if(state.project_order, [](const std::string& key) { return !is_key(key); });
  drop_duplicates(state.project_order);
  // A name that is too long is dropped here, not shortened as in rename_project.
  std::erase_if(state.project_names, [](const auto& item) {
    return !is_key(item.first) || trim(item.second).empty() || count_chars(item.second) > name_limit;
  });
}

// The pointer leads into `action`, so it holds no longer than that does.
Result<const JsonArray*> required_list(const Json& action, std::string_view key) {
  const Json* list = find_member(action, key);
  if (!list || !list->is_array()) return fail("{} must be an array", key);
  return &list->get_array();
}

Result<std::string> required_text(const Json& action, std::string_view key) {
  const auto text = string_member(action, key);
  if (!text) return fail("{} is required", key);
  return std::string(*text);
}

/// The texts of a list that aren't among the keys, each once.
std::vector<std::string> new_keys(const JsonArray& list, const std::vector<std::string>& known) {
  std::vector<std::string> keys;
  for (const Json& key : list)
    if (key.is_string() && key.get_string() != "__proto__" &&
        std::ranges::find(known, std::string_view(key.get_string())) == known.end())
      keys.emplace_back(key.get_string());
  // The search above covers just `known`, so a key that the list itself repeats is still there
  // twice.
  drop_duplicates(keys);
  return keys;
}

// A flag that isn't given leaves its time alone, so pinning doesn't touch `archived_at`. All
// sessions of one action get the same time.
Result<> set_sessions(SessionUiState& state, const Json& action) {
  const JsonArray* ids = TRY(required_list(action, "ids"));
  const auto pinned = flag_member(action, "pinned"), archived = flag_member(action, "archived");
  if (!pinned && !archived) return fail("pinned or archived is required");
  const auto now = static_cast<double>(now_ms());
  for (const Json& id : *ids) {
    // An unusable id is passed over without failing the action: of "a" and "b/c", "a" is still
    // set.
    if (!id.is_string() || id.get_string().empty() ||
        id.get_string().find_first_of("/\\") != id.get_string().npos)
      continue;
    // This makes an entry for a session that had none, even when the action merely unpins it. The
    // erase after the loop removes such empty ones.
    Family& family = state.sessions[std::string(id.get_string())];
    if (pinned) family.pinned_at = *pinned ? std::optional(now) : std::nullopt;
    if (archived) family.archived_at = *archived ? std::optional(now) : std::nullopt;
  }
  std::erase_if(state.sessions,
                [](const auto& item) { return !item.second.pinned_at && !item.second.archived_at; });
  return {};
}

// Puts back times given by the caller instead of taking the present one. An entry replaces both
// times: with `pinnedAt` alone, a session that was archived no longer is. With neither, the
// session is forgotten.
Result<> restore_sessions(SessionUiState& state, const Json& action) {
  const JsonArray* entries = TRY(required_list(action, "entries"));
  for (const Json& entry : *entries) {
    const auto id = string_member(entry, "id");
    if (!id) continue;
    const Family family{number_member(entry, "pinnedAt"), number_member(entry, "archivedAt")};
    if (family.pinned_at || family.archived_at)
      state.sessions.insert_or_assign(std::string(*id), family);
    else
      state.sessions.erase(std::string(*id));
  }
  return {};
}

// A missing `pinned` counts as false and unpins. `root` is required in that case too. Pinning
// again renews the time and the root.
Result<> pin_project(SessionUiState& state, const Json& action) {
  const std::string key = TRY(required_text(action, "projectKey"));
  const std::string root = TRY(required_text(action, "root"));
  if (flag_member(action, "pinned").value_or(false))
    state.projects.insert_or_assign(key, Project{static_cast<double>(now_ms()), root});
  else
    state.projects.erase(key);
  return {};
}

// New keys go to the front in the order given, and known ones keep their places: c, a, d added to
// a, b gives c, d, a, b.
Result<> add_projects_to_order(SessionUiState& state, const Json& action) {
  const JsonArray* keys = TRY(required_list(action, "keys"));
  const auto added = new_keys(*keys, state.project_order);
  state.project_order.insert(state.project_order.begin(), added.begin(), added.end());
  return {};
}

Result<> move_project(SessionUiState& state, const Json& action) {
  const std::string key = TRY(required_text(action, "projectKey"));
  const std::string anchor = TRY(required_text(action, "anchorKey"));
  auto& order = state.project_order;
  // Added before the move, so that the anchor may be one of the new keys.
  if (const Json* list = find_member(action, "add"); list && list->is_array())
    for (std::string& added : new_keys(list->get_array(), order)) order.push_back(std::move(added));
  // The key has to go before the anchor is looked up, because erasing shifts the elements and
  // would spoil the iterator. Moving c after a in a, b, c leaves a, b, finds a, steps on to b and
  // inserts there: a, c, b.
  std::erase(order, key);
  auto place = std::ranges::find(order, anchor);
  // An anchor that isn't in the list, or is the moved key itself, gives the end, which must not be
  // stepped past. The key is then appended. Any position other than "after" means before.
  if (place != order.end() && string_member(action, "position") == "after") ++place;
  order.insert(place, key);
  return {};
}

// A missing or blank name takes the given name away. `name` is a view into the action, and is
// copied when stored.
Result<> rename_project(SessionUiState& state, const Json& action) {
  const std::string key = TRY(required_text(action, "projectKey"));
  const std::string_view name = trim(string_member(action, "name").value_or(""));
  if (name.empty())
    state.project_names.erase(key);
  else
    state.project_names.insert_or_assign(key, std::string(first_chars(name, name_limit)));
  return {};
}

struct Action {
  std::string_view name;
  Result<> (*apply)(SessionUiState& state, const Json& action);
};
// Names are matched exactly, case included. A function reports bad input by failing, and apply
// then drops the state it was working on.
constexpr Action actions[] = {
    {"set", set_sessions},          {"restore", restore_sessions},
    {"pin-project", pin_project},   {"add-projects", add_projects_to_order},
    {"move-project", move_project}, {"rename-project", rename_project},
};

}  // namespace

// The kind of error decides what apply does: `invalid` means that the content is unusable and may
// be replaced, while other kinds leave the file in place. A missing file is no error but the
// default state.
Result<SessionUiState> SessionUiStore::read() const {
  const auto text = read_file(session_state_json_path(paths_), size_limit);
  if (!text && text.error().kind == ErrorKind::not_found) return SessionUiState();
  if (!text && text.error().kind == ErrorKind::too_large)
    return fail(ErrorKind::invalid, "session UI state is too large");
  if (!text) return fail("open session UI state: {}", text.error().message);
  const auto json = parse_json(*text);
  if (!json) return fail(ErrorKind::invalid, "parse session UI state: {}", json.error().message);
  auto state = from_json<SessionUiState>(*json);
  if (!state) return fail(ErrorKind::invalid, "read session UI state: {}", state.error().message);
  if (state->version != 1)
    return fail(ErrorKind::invalid, "session UI state has version {}, which this program doesn't know",
                state->version);
  sanitize(*state);
  return state;
}

SessionUiState SessionUiStore::load() const {
  auto state = read();
  if (state) return *std::move(state);
  log_warn(log_target, "could not read session UI state", {{"error", state.error().message}});
  return {};
}

// Renames the document so that its content is kept. The suffix replaces the extension: "x.json" at
// time 5 becomes "x.corrupt-5", or "x.corrupt-6" if that is taken. Any other failure ends the loop
// and is returned.
Result<> SessionUiStore::set_damaged_aside(const Error& fault) const {
  log_warn(log_target, "setting corrupt UI state aside", {{"error", fault.message}});
  const std::string path = session_state_json_path(paths_);
  // Another may have been set aside in the same moment.
  for (int64_t time = now_ms();; ++time) {
    const auto renamed =
        rename_to_free_name(path, fmt::format("{}.corrupt-{}", path.substr(0, path.rfind('.')), time));
    if (renamed || renamed.error().kind != ErrorKind::exists) return renamed;
  }
}

Result<SessionUiState> SessionUiStore::apply(const Json& action) {
  const auto name = string_member(action, "action");
  if (!name) return fail("action is required");
  const auto known = std::ranges::find(actions, *name, &Action::name);
  if (known == std::end(actions)) return fail("unknown action: {}", *name);

  // Keeps apart the threads that share this store. Both locks are held until the return, so nobody
  // who takes them can write between the reading and the writing here.
  const std::lock_guard lock(changing_);
  // For other programs: the lock has no order among those who wait.
  const FileLockGuard guard = TRY(acquire_file_lock(session_state_json_path(paths_)));
  auto read_state = read();
  const bool damaged = !read_state && read_state.error().kind == ErrorKind::invalid;
  if (!read_state && !damaged) return read_state;
  // A damaged document is replaced from the default state, so its first saved revision is 1.
  SessionUiState state = damaged ? SessionUiState() : *read_state;
  // Runs before the damaged document is moved, so a faulty action leaves even that one in place.
  TRY(known->apply(state, action));
  // With no projects to put in order nothing is written: the revision stays, and a damaged
  // document isn't set aside.
  if (*name == "add-projects" && state.project_order.empty()) return state;
  if (damaged) TRY(set_damaged_aside(read_state.error()));
  // Stays at the highest value, since going on would wrap round to 0 and look older.
  if (state.revision < UINT64_MAX) state.revision++;
  TRY(write_file(session_state_json_path(paths_), write_json_pretty(to_json(state)) + "\n", secret_mode));
  return state;
}

}  // namespace corvid
