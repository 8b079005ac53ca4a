#include "core/resources/install.h"

#include "base/text.h"
#include "core/resources/install_fixture.h"
#include "core/resources/npm_registry_fixture.h"
#include "core/resources/package_list.h"
#include "core/resources/package_updates.h"
#include "core/settings/json_file.h"

namespace corvid {
namespace {

using testing::HasSubstr;

const CancelToken& none = CancelToken::none();

class PackageInstallTest : public InstallTest {
 protected:
  PackageInstallTest() { registry.serve(home); }
  std::string install(const std::string& source) const {
    return text(install_package(paths, {source}, none));
  }
  std::string remove(const std::string& source) const { return text(remove_package(paths, {source}, none)); }
  static std::string text(const Result<>& result) { return result ? "done" : result.error().message; }

  std::string version(const std::string& name) const {
    const auto manifest =
        read_json_object_file(folder / ("agent/npm/node_modules/" + name + "/package.json"));
    return text_member(manifest.value_or(Json()), "version").value_or("none");
  }
  std::string listed() const {
    const auto settings = read_json_object_file(settings_json_path(paths));
    return write_json(member_or_null(settings.value_or(Json()), "packages"));
  }
  std::string check(const std::string& source) const {
    const JsonArray updates = check_package_updates(paths, {{source}}, none);
    return std::string(string_member(updates.at(0), "state").value()) + ' ' +
           text_member(updates.at(0), "message").value_or("");
  }

  NpmRegistry registry;
};

TEST_F(PackageInstallTest, WhatWorksStaysUntilItsSuccessorIsThere) {
  registry.publish("a", "1.0.0");
  registry.publish("b", "1.0.0");
  ASSERT_EQ(install("a"), "done");
  EXPECT_EQ(check("npm:a"), "up-to-date 1.0.0");
  registry.publish("a", "2.0.0");
  EXPECT_EQ(check("npm:a"), "update-available 2.0.0");
  ASSERT_EQ(text(update_package(paths, {"npm:a"}, none)), "done");
  EXPECT_EQ(version("a"), "2.0.0");
  EXPECT_EQ(check("npm:a@<3"), "up-to-date 2.0.0");

  ASSERT_EQ(install("b"), "done");
  EXPECT_EQ(listed(), R"(["npm:a","npm:b"])");
  ASSERT_EQ(remove("npm:a"), "done");
  ASSERT_EQ(text(update_package(paths, {"npm:b"}, none)), "done");
  EXPECT_EQ(version("a"), "none");
  EXPECT_EQ(listed(), R"(["npm:b"])");

  registry.publish("b", "1.1.0");
  registry.lose_files();
  EXPECT_THAT(text(update_package(paths, {"npm:b"}, none)), HasSubstr("404"));
  EXPECT_EQ(version("b"), "1.0.0");
  EXPECT_EQ(list_folder(paths.agent_dir)->size(), 2u);
}

TEST_F(PackageInstallTest, AFullDiskLeavesWhatWorksThoughNpmIsContent) {
  registry.publish("a", "1.0.0");
  ASSERT_EQ(install("a"), "done");
  const std::string list = folder / "agent/npm/node_modules/.package-lock.json";
  const std::string before = read_file(list).value();
  ASSERT_TRUE(write_file(folder / "bin/npm",
                         "#!/bin/sh\n"
                         "rm node_modules/a/package.json\n"
                         "echo damaged | tee package.json package-lock.json node_modules/.package-lock.json\n"
                         "echo 'npm warn tar TAR_ENTRY_ERROR ENOSPC: no space left on device, write' >&2\n",
                         0755));
  const std::string path = ::getenv("PATH");
  ::setenv("PATH", fmt::format("{}:{}", folder / "bin", path).c_str(), 1);
  EXPECT_THAT(install("a"), HasSubstr("no space left on device"));
  ::setenv("PATH", path.c_str(), 1);
  EXPECT_EQ(version("a"), "1.0.0");
  EXPECT_EQ(read_file(list), before);
}

TEST_F(PackageInstallTest, AnotherVersionTakesThePlaceInTheSettings) {
  registry.publish("a", "1.0.0");
  registry.publish("a", "2.0.0");
  ASSERT_TRUE(write_file(settings_json_path(paths),
                         R"({"packages": [{"source": "npm:a@1", "skills": ["x"]}, "./mine"], "other": 1})"));
  ASSERT_EQ(install("a@2"), "done");
  EXPECT_EQ(listed(), R"([{"source":"npm:a@2","skills":["x"]},"./mine"])");
  EXPECT_EQ(text(set_package_enabled(paths, {"./mine"}, /*enabled=*/false)), "done");
  EXPECT_THAT(listed(),
              HasSubstr(R"({"source":"./mine","extensions":[],"skills":[],"prompts":[],"themes":[]})"));
  EXPECT_EQ(text(set_package_enabled(paths, {"./mine"}, /*enabled=*/true)), "done");
  EXPECT_EQ(listed(), R"([{"source":"npm:a@2","skills":["x"]},"./mine"])");

  ASSERT_TRUE(write_file(folder / "agent/mine/package.json", "{}"));
  ASSERT_EQ(remove("./mine"), "done");
  EXPECT_TRUE(exists(folder / "agent/mine/package.json"));
}

TEST_F(PackageInstallTest, AProjectDoesNotSayWhereItsPackagesComeFrom) {
  registry.publish("a", "1.0.0");
  ASSERT_TRUE(write_file(project + "/package.json", R"({"workspaces": [".nimbo/.*/npm"]})"));
  ASSERT_TRUE(write_file(project + "/.npmrc", "registry=http://127.0.0.1:9/\nfetch-retries=0\n"));
  EXPECT_EQ(text(install_package(paths, {"a", ResourceScope::project, project}, none)), "done");
  EXPECT_TRUE(exists(project + "/.nimbo/npm/node_modules/a"));
}

TEST_F(PackageInstallTest, RefusesWhatTheSettingsWouldNotMean) {
  for (const char* source : {"-g", "owner/repo", "a@file:x", "a@../x", "a@x.tgz", "./nowhere"})
    EXPECT_NE(install(source), "done") << source;
  ASSERT_TRUE(write_file(settings_json_path(paths), "{damaged"));
  EXPECT_THAT(install("a"), HasSubstr("settings.json"));
  EXPECT_THAT(remove("a"), HasSubstr("settings.json"));
  EXPECT_FALSE(exists(folder / "agent/npm"));
}

TEST_F(PackageInstallTest, TheBranchTagOrCommitOfARepositoryComes) {
  ASSERT_TRUE(
      write_file(home + "/.gitconfig",
                 fmt::format("[url \"file://{}\"]\n  insteadOf = https://host.example/ann/repo\n", root)));
  write("skills/one/SKILL.md", "first");
  commit();
  const std::string first(trim(git({"rev-parse", "HEAD"})));
  git({"tag", "v1"});
  write("skills/one/SKILL.md", "---\ndescription: second\n---\n");
  commit();
  const std::string file = folder / "agent/git/host.example/ann/repo/skills/one/SKILL.md";
  const std::string source = "git:host.example/ann/repo";
  for (const auto& [revision, text] : std::initializer_list<std::pair<std::string, std::string>>{
           {"@v1", "first"},
           {"", "---\ndescription: second\n---\n"},
           {"@" + first, "first"},
           {"@main", "---\ndescription: second\n---\n"}}) {
    ASSERT_EQ(install(source + revision), "done") << revision;
    EXPECT_EQ(read_file(file), text) << revision;
  }
  EXPECT_EQ(listed(), fmt::format(R"(["{}@main"])", source));

  const JsonObject list = list_packages(paths, project);
  const Json& package = list.at("packages").at(0);
  EXPECT_EQ(string_member(package, "configuredVersion"), "main");
  EXPECT_EQ(string_member(package, "state"), "loaded");
  EXPECT_EQ(write_json(list.at("totals")), R"({"extensions":0,"skills":1,"prompts":0,"themes":0})");
  ASSERT_EQ(remove(source + "@main"), "done");
  EXPECT_FALSE(exists(parent_path(file)));
}

}  // namespace
}  // namespace corvid
