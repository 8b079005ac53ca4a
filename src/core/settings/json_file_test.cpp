#include "core/settings/json_file.h"

#include <gmock/gmock.h>

#include <filesystem>

#include "base/task.h"
#include "os/temporary_folder.h"

namespace corvid {
namespace {

Result<> set_b(JsonObject& object) {
  object["b"] = 2;
  return {};
}

TEST(JsonFile, ReadsWhatPeopleWrite) {
  const std::pair<const char*, const char*> cases[] = {
      {"\xEF\xBB\xBF{ // note\n \"a\": 1, /* more *//**/ }", R"({"a":1})"},
      {R"({"a": [1, 2, ], "b": {"c": 1 , }})", R"({"a":[1,2],"b":{"c":1}})"},
      {R"({"url": "http://x/*y*/", "text": "a, }\", ]", })", R"({"url":"http://x/*y*/","text":"a, }\", ]"})"},
      {"[1,2] // end", "[1,2]"},
  };
  for (const auto& [text, expected] : cases)
    EXPECT_EQ(write_json(parse_json_object_text(text).value()), expected);
  for (const char* text : {"", "{} {}", "{\"a\": \"\xFF\"}", "[1,,]", "{\"a\": 1 /"})
    EXPECT_FALSE(parse_json_object_text(text)) << text;
  EXPECT_THAT(parse_json_object_text("/* a\n */ {\n  \"a\": x}").error().message,
              testing::HasSubstr("line 3 column 8"));
}

TEST(JsonFile, AChangeKeepsTheOtherKeysInOrder) {
  const TemporaryFolder folder;
  const std::string path = folder / "agent/settings.json";
  ASSERT_TRUE(write_file(path, R"({"z": 1.0, "b": 1, "unknown": {"k": [null]}, })"));
  ASSERT_TRUE(change_json_file(path, set_b));
  EXPECT_EQ(read_file(path),
            "{\n  \"z\": 1.0,\n  \"b\": 2,\n  \"unknown\": {\n    \"k\": [\n      null\n    ]\n  }\n}\n");
  EXPECT_EQ(list_folder(folder / "agent")->size(), 1u);
}

TEST(JsonFile, OnlyAMissingFileIsEmpty) {
  const TemporaryFolder folder;
  const std::string path = folder / "new/auth.json";
  EXPECT_EQ(change_json_file(path, set_b), (JsonObject{{"b", 2}}));
  EXPECT_EQ(std::filesystem::status(path).permissions(), std::filesystem::perms(0600));

  const std::pair<const char*, std::string> cases[] = {
      {"", path + " is damaged: "},
      {"{\"key\": \"secret\"", path + " is damaged: "},
      {"[1]", "auth.json is not an object"},
  };
  for (const auto& [damaged, message] : cases) {
    ASSERT_TRUE(write_file(path, damaged));
    EXPECT_THAT(change_json_file(path, set_b).error().message, testing::StartsWith(message));
    EXPECT_EQ(read_file(path), damaged);
  }
  ASSERT_TRUE(remove_file(path));
  ASSERT_TRUE(create_folders(path));
  EXPECT_EQ(change_json_file(path, set_b).error().message, path + " can't be read: Is a directory");
}

TEST(JsonFile, NothingIsWrittenWithoutTheLockOrAChange) {
  const TemporaryFolder folder;
  const std::string path = folder / "settings.json", text = "{\"b\": 2} // mine";
  ASSERT_TRUE(write_file(path, text));
  ASSERT_TRUE(change_json_file(path, set_b));
  EXPECT_EQ(read_file(path), text);
  const auto refuse = [](JsonObject& object) -> Result<> {
    object.clear();
    return fail("no");
  };
  EXPECT_EQ(change_json_file(path, refuse).error().message, "no");
  ASSERT_TRUE(create_folders(path + ".lock"));  // another program's
  EXPECT_EQ(change_json_file(path, refuse, {.lock = {.timeout = {}}}).error().kind, ErrorKind::busy);
  EXPECT_EQ(read_file(path), text);
}

TEST(JsonFile, NoChangeOfThisProgramIsRefusedForAnother) {
  const TemporaryFolder folder;
  const std::string path = folder / "settings.json";
  const auto count = [](JsonObject& object) -> Result<> {
    Json& number = object["changes"];
    number = number.is_null() ? 1 : number.as_int64() + 1;
    return {};
  };
  TaskGroup tasks;
  for (int i = 0; i < 20; ++i)
    (void)tasks.start("change",
                      [&] { EXPECT_TRUE(change_json_file(path, count, {.lock = {.timeout = {}}})); });
  tasks.wait();
  EXPECT_EQ(read_json_object_file(path), (Json{{"changes", 20}}));
}

}  // namespace
}  // namespace corvid
