/*
 * Runs the tools' input records through schema creation and decoding and compares the outcome as
 * text. Decoded records are written back to JSON, so one comparison shows both the values and
 * which fields were left out. The expected strings pin wording, member order and number format.
 */
#include "tools/inputs.h"

#include <gmock/gmock.h>

namespace corvid {
namespace {

// Only decoding errors come back as text; `text` itself has to be valid JSON.
template <class Input>
std::string decode(std::string_view text) {
  const auto input = decode_tool_input<Input>("x", parse_json(text).value());
  return input ? write_json(to_json(*input)) : input.error().text();
}

TEST(ToolInput, SchemaDescribesEachField) {
  const Json schema = tool_input_schema<EditInput>();
  const auto& members = schema.get_object();
  std::vector<std::string> keys;
  for (const auto& member : members) keys.emplace_back(member.key());
  EXPECT_THAT(keys, testing::ElementsAre("$schema", "title", "description", "type", "required", "properties",
                                         "definitions"));
  EXPECT_EQ(members.at("title"), "EditInput");
  // Sorted by name, not in the record's order, where `path` stands first.
  EXPECT_EQ(write_json(members.at("required")), R"(["edits","path"])");
  EXPECT_EQ(write_json(schema.at_pointer("/properties/edits")),
            R"({"description":"One or more targeted replacements.","type":"array",)"
            R"("items":{"$ref":"#/definitions/ReplaceEditJson"}})");
  EXPECT_EQ(write_json(schema.at_pointer("/definitions/ReplaceEditJson/required")),
            R"(["newText","oldText"])");

  const Json ls = tool_input_schema<LsInput>();
  // With nothing but optional fields the member is left out, rather than given as an empty list.
  EXPECT_FALSE(ls.get_object().contains("required"));
  EXPECT_EQ(write_json(ls.at_pointer("/properties/limit")),
            R"({"description":"Maximum number of entries to return (default 500).","default":null,)"
            R"("type":["integer","null"],"format":"uint32","minimum":0.0})");
}

TEST(ToolInput, ErrorsGiveTheReasonAlone) {
  // A null reads like an absent field, and an unknown member is ignored.
  EXPECT_EQ(decode<LsInput>(R"({"path":null,"other":[1]})"), "{}");
  // An array fills the fields by position.
  EXPECT_EQ(decode<WriteInput>(R"(["a","b"])"), R"({"path":"a","content":"b"})");
  EXPECT_EQ(decode<BashInput>(R"({"command":"a","timeout":30})"), R"({"command":"a","timeout":30.0})");

  const std::string prefix = "validation error: x input invalid: ";
  EXPECT_EQ(decode<FindInput>("{}"), prefix + "missing field `pattern`");
  EXPECT_EQ(decode<GrepInput>(R"({"pattern":"a","limit":-1})"),
            prefix + "invalid value: integer `-1`, expected u32");
  // The value looks like an error message itself, but the reason has to name the field that is
  // really missing.
  EXPECT_EQ(decode<EditInput>(R"({"path":"a","edits":[{"oldText":"missing field `x`"}]})"),
            prefix + "missing field `newText`");
  EXPECT_EQ(decode<ReadInput>(R"(["a",null,5,6])"),
            prefix + "invalid length 4, expected fewer elements in array");
  EXPECT_EQ(decode<ReadInput>("7"), prefix + "invalid type: integer `7`, expected struct ReadInput");
}

}  // namespace
}  // namespace corvid
