/*
 * Runs read_body over three records and a plain Json and compares exact texts, positions included.
 * The helper read turns each outcome into one string, either the value written back as JSON or the
 * status with the reason, so that one table of bodies and wanted strings covers both. The records
 * differ in what the reader must tell apart: a required field, fields that may be missing, and a
 * rest field for unknown keys. The other tests cover content types, deep nesting and a route that
 * passes a refusal on.
 */
#include "http/body.h"

#include <gmock/gmock.h>

namespace corvid::http {
namespace {

struct MoveBody {
  std::string destination;
  static const FieldList fields;
};
constexpr Field move_body_fields[]{field<&MoveBody::destination>("destination")};
constexpr FieldList MoveBody::fields = move_body_fields;

// Neither field is required: a missing list reads as an empty one, and a `force` that is missing
// or null is left out when the record is written.
struct CheckBody {
  std::vector<std::string> fileNames;
  std::optional<bool> force;
  static const FieldList fields;
};
constexpr Field check_body_fields[]{field<&CheckBody::fileNames>("fileNames", Presence::defaulted),
                                    field<&CheckBody::force>("force", Presence::skip_if_empty)};
constexpr FieldList CheckBody::fields = check_body_fields;

struct NewBody {
  std::optional<std::string> cwd;
  JsonObject extra;
  static const FieldList fields;
};
constexpr Field new_body_fields[]{field<&NewBody::cwd>("cwd"), rest_field<&NewBody::extra>()};
constexpr FieldList NewBody::fields = new_body_fields;

Request json_request(std::string body) {
  Request request;
  // A lower-case name and a parameter after the semicolon, so the body tests also show that
  // neither hinders the reader.
  request.headers = {{"content-type", "application/json; charset=utf-8"}};
  request.body = std::move(body);
  return request;
}

// What was read, written again, or the status and the text without what all of that status share.
template <class T>
std::string read(std::string body) {
  const auto result = read_body<T>(json_request(std::move(body)));
  if (result) return write_json(to_json(*result));
  const std::string start = result.error().status == 400
                                ? "Failed to parse the request body as JSON: "
                                : "Failed to deserialize the JSON body into the target type: ";
  EXPECT_THAT(result.error().text, testing::StartsWith(start));
  return fmt::format("{} {}", result.error().status, result.error().text.substr(start.size()));
}

TEST(Body, FillsTheRecordOrSaysWhyNot) {
  // The column is that of the faulty part's last character: in `{"destination": 5}` the value is
  // at offset 16, thus column 17. When the whole body is at fault, it is that of the closing
  // bracket, thus 2 for `{}` and `[]`. Names match by case, so "Destination" is an unknown key,
  // and unknown keys may repeat.
  const std::pair<const char*, const char*> moves[] = {
      {"\n{\"Destination\":1, \"x\":1, \"x\":2, \"destination\":\"/a\"}\r\n\t ", R"({"destination":"/a"})"},
      {R"(["/a"])", R"({"destination":"/a"})"},
      {"{}", "422 missing field `destination` at line 1 column 2"},
      {R"({"destination": 5})",
       "422 destination: invalid type: integer `5`, expected a string at line 1 column 17"},
      {"{\"x\":[{}],\n\"destination\":null}",
       "422 destination: invalid type: null, expected a string at line 2 column 18"},
      {R"({"destination":"a","destination":"a"})", "422 duplicate field `destination` at line 1 column 32"},
      {"[]", "422 invalid length 0, expected struct MoveBody with 1 element at line 1 column 2"},
      {"[1]", "422 [0]: invalid type: integer `1`, expected a string at line 1 column 2"},
      {R"(["a", "b"])", "400 trailing characters at line 1 column 7"},
      {R"(["a",])", "400 trailing comma at line 1 column 6"},
      {R"("a")", R"(422 invalid type: string "a", expected struct MoveBody at line 1 column 3)"},
      {"{} x", "400 trailing characters at line 1 column 4"},
      {"", "400 EOF while parsing a value at line 1 column 0"},
  };
  for (const auto& [body, wanted] : moves) EXPECT_EQ(read<MoveBody>(body), wanted) << body;

  // A repeated field is refused even when its first value is null; column 21 is where the second
  // "force" ends. In `[["a",1.5]]` the place [0][1] leads through both arrays to 1.5, which ends
  // at column 9.
  const std::pair<const char*, const char*> checks[] = {
      {"[]", R"({"fileNames":[]})"},
      {R"({"force":null})", R"({"fileNames":[]})"},
      {R"({"force":null,"force":true})", "422 duplicate field `force` at line 1 column 21"},
      {R"({"fileNames":["a",{"b":1}],"force":true})",
       "422 fileNames[1]: invalid type: map, expected a string at line 1 column 25"},
      {R"([["a",1.5]])",
       "422 [0][1]: invalid type: floating point `1.5`, expected a string at line 1 column 9"},
  };
  for (const auto& [body, wanted] : checks) EXPECT_EQ(read<CheckBody>(body), wanted) << body;

  // x belongs to no field, so it may repeat, and its last value wins. The null cwd isn't written
  // back.
  EXPECT_EQ(read<NewBody>(R"({"x":1,"y":2,"cwd":null,"x":3})"), R"({"x":3,"y":2})");
  EXPECT_EQ(read<NewBody>("[]"), "422 invalid type: sequence, expected struct NewBody at line 1 column 2");
  // Json is no record, so read_body passes no fields, and neither repeated keys nor surplus
  // elements are looked for.
  EXPECT_EQ(read<Json>(R"([1,{"a":null}])"), R"([1,{"a":null}])");
}

TEST(Body, IsReadOnlyAsJson) {
  // The value with \x01 has a good type before its semicolon, which is_json_type alone would
  // accept, so it has to fail earlier, when the header is looked up.
  const std::pair<const char*, bool> types[] = {
      {"Application/JSON", true},
      {"application/problem+json ; charset=x", true},
      {"text/plain", false},
      {"text/plain; application/json", false},
      {"application/jsonp", false},
      {"application/json, text/plain", false},
      {"application/json;\x01", false},
      {"", false},
  };
  for (const auto& [type, good] : types) {
    Request request = json_request("{}");
    request.headers.set("Content-Type", type);
    // CheckBody can be read from `{}`, so a refusal here comes from the content type.
    const auto result = read_body<CheckBody>(request);
    EXPECT_EQ(result ? 200 : result.error().status, good ? 200 : 415) << type;
  }
}

TEST(Body, DeepNestingCostsNoStack) {
  // A reader that recursed for each bracket would overflow its stack; the refusal at the 129th
  // shows that parsing stops there.
  EXPECT_EQ(read<MoveBody>(std::string(100'000'000, '[')),
            "400 recursion limit exceeded at line 1 column 129");
}

TEST(Body, ARouteAnswersARefusalInOneLine) {
  const auto handle = [](const Request& request) -> Response {
    // On a refusal the macro leaves the handler with the finished response, so the line below runs
    // only with a body.
    const auto body = TRY_OR_ANSWER(read_body<MoveBody>(request));
    return text_response(200, body.destination);
  };
  EXPECT_EQ(std::get<std::string>(handle(json_request(R"(["a"])")).body), "a");
  const Response refused = handle(json_request("{}"));
  EXPECT_EQ(refused.status, 422);
  EXPECT_EQ(refused.headers.get("Content-Type"), "text/plain; charset=utf-8");
}

}  // namespace
}  // namespace corvid::http
