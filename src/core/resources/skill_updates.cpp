/*
 * Compares the hash noted for each installed skill with the one its source has now.
 * check_skill_updates walks the skills in order and hands those that can be checked to one
 * VersionFinder, which asks the git host, the skills service or a fresh clone. The finder keeps
 * answers and clones for the length of one call, so skills that share a repository share the
 * request. Failures become the state of a single skill and don't end the walk.
 */
#include "core/resources/skill_updates.h"

#include "base/text.h"
#include "core/resources/services.h"
#include "core/resources/skill_install.h"
#include "os/env_text.h"
#include "os/path.h"

namespace corvid {

constexpr Field skill_update_fields[]{
    field<&SkillUpdate::package>("package"),
    field<&SkillUpdate::scope>("scope"),
    field<&SkillUpdate::state>("state"),
    field<&SkillUpdate::current_version>("currentVersion", Presence::or_null),
    field<&SkillUpdate::latest_version>("latestVersion"),
    field<&SkillUpdate::message>("message"),
};
constexpr FieldList SkillUpdate::fields = skill_update_fields;

namespace {

using namespace std::chrono_literals;

/// The name as it stands in addresses of the skills service.
std::string slug(std::string_view name) {
  // Runs of blanks, hyphens and underscores shrink to one hyphen, and other characters vanish: "My
  // Skill_v2!" gives "my-skill-v2". A name without ASCII letters or digits gives "".
  std::string text;
  for (const char letter : to_lower_ascii(name)) {
    if ((letter >= 'a' && letter <= 'z') || (letter >= '0' && letter <= '9'))
      text += letter;
    else if (std::string_view(" \t\r\n\f\v-_").contains(letter) && !text.empty() && !text.ends_with('-'))
      text += '-';
  }
  if (text.ends_with('-')) text.pop_back();
  return text;
}

// GITHUB_TOKEN goes before GH_TOKEN; with neither, the request is sent without authorization.
http::Headers git_host_headers() {
  http::Headers headers{{"Accept", "application/vnd.github.v3+json"}, {"User-Agent", "corvid"}};
  auto token = env_text("GITHUB_TOKEN");
  if (!token) token = env_text("GH_TOKEN");
  if (token) headers.add("Authorization", "Bearer " + *token);
  return headers;
}

/// The newest version of one skill after the other. Remembers what repositories have answered.
class VersionFinder {
 public:
  explicit VersionFinder(const CancelToken& cancel) : cancel_(cancel) {}

  // The way chosen must yield the same kind of hash as version_hash holds, or equal skills would
  // look different: the files' SHA-256 for a project, git's folder id otherwise. A clone can give
  // both.
  Result<std::string> find(const SkillOrigin& skill) {
    if (is_address(skill.source)) return in_clone(skill);
    return skill.scope == "project" ? at_skills_service(skill) : at_git_host(skill);
  }

 private:
  static Result<std::string> found(std::optional<std::string> version) {
    if (!version) return fail("Remote skill path was not found.");
    return *std::move(version);
  }

  Result<std::string> at_git_host(const SkillOrigin& skill) {
    const std::string url =
        fmt::format("{}/repos/{}/git/trees/{}?recursive=1", git_host_api_address(),
                    percent_encode(skill.source, "/"), percent_encode(skill.revision.value_or("HEAD")));
    // Failures are kept as well, so a host that doesn't answer costs its 15 seconds once per URL.
    // The revision is part of the URL, so another one is asked for separately.
    auto known = trees_.find(url);
    if (known == trees_.end())
      known = trees_.emplace(url, ask_service(url, git_host_headers(), 15s, cancel_)).first;
    if (!known->second) return std::unexpected(known->second.error());
    const std::string folder = skill.folder();
    // The tree lists what is below the top folder but not that folder itself, whose id is the
    // answer's own "sha".
    if (folder.empty()) return found(text_member(*known->second, "sha"));
    for (const Json& entry : list_member(*known->second, "tree"))
      if (string_member(entry, "type") == "tree" && string_member(entry, "path") == folder)
        return found(text_member(entry, "sha"));
    return found(std::nullopt);
  }

  Result<std::string> at_skills_service(const SkillOrigin& skill) {
    const auto parts = split(skill.source, '/');
    if (parts.size() != 2) return fail("Invalid skill source");
    // Relies on the package being "source@name", as SkillLock::find builds it: for "o/r@tidy" the
    // source has 3 characters, and the name starts at 4.
    const std::string_view name = std::string_view(skill.package).substr(skill.source.size() + 1);
    const std::string url = fmt::format("{}/api/download/{}/{}/{}", skills_service_address(),
                                        percent_encode(parts[0]), percent_encode(parts[1]), slug(name));
    const Json answer = TRY(ask_service(url, {}, 15s, cancel_));
    return found(text_member(answer, "hash"));
  }

  Result<std::string> in_clone(const SkillOrigin& skill) {
    // Keyed by the address as it was given, not by the shortened source, because that is what gets
    // fetched.
    auto known = clones_.find(skill.address);
    if (known == clones_.end())
      known =
          clones_
              .emplace(skill.address, SkillRepository::fetch(skill.address, temporary_directory(), cancel_))
              .first;
    if (!known->second) return std::unexpected(known->second.error());
    const auto version = known->second->version(skill.folder(), cancel_);
    // Whatever went wrong inside the clone is reported as a path that wasn't found.
    if (!version) return found(std::nullopt);
    return skill.scope == "project" ? version->computed_hash : version->folder_hash;
  }

  // Only a reference, so the token must outlive the finder.
  const CancelToken& cancel_;
  std::map<std::string, Result<Json>> trees_;
  std::map<std::string, Result<SkillRepository>> clones_;
};

}  // namespace

std::vector<SkillUpdate> check_skill_updates(const std::vector<SkillOrigin>& skills,
                                             const CancelToken& cancel) {
  VersionFinder finder(cancel);
  std::vector<SkillUpdate> updates;
  for (const SkillOrigin& skill : skills) {
    // After cancelling, the result is shorter than the list of skills; those not reached have no
    // entry.
    if (cancel.cancelled()) break;
    SkillUpdate& update = updates.emplace_back();
    update.package = skill.package;
    update.scope = skill.scope;
    update.current_version = skill.version_hash;
    // This test also guards the dereference of version_hash below: SkillLock::find sets can_check
    // only when there is a hash.
    if (!skill.can_check) {
      update.state = "unsupported";
      update.message = "This lock entry cannot be checked automatically.";
    } else if (auto latest = finder.find(skill); latest) {
      update.state = *latest == *skill.version_hash ? "up-to-date" : "update-available";
      update.latest_version = *std::move(latest);
    } else {
      update.state = "error";
      update.message = latest.error().message;
    }
  }
  return updates;
}

}  // namespace corvid
