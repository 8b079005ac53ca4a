/*
 * Exercises the way from a model's arguments to a tool's, and the schema code around it. The
 * argument tests go through validate, which returns either the accepted arguments or the error
 * message as one string, so a single comparison covers both outcomes. The validator is then tested
 * directly, keyword by keyword, with schemas that must not compile and with ones built to cost
 * endless time or stack. The last tests cover strict schemas and the lookup of the parameter that
 * a grammar fills.
 */
#include "ai/schema.h"

#include <gmock/gmock.h>

#include "ai/json_schema.h"
#include "ai/strict_schema.h"

namespace corvid {
namespace {

Json json(std::string_view text) {
  return parse_json(text).value();
}

// What a tool gets, or what the model reads.
std::string validate(std::string_view schema, std::string_view arguments) {
  const auto result = validate_tool_arguments({.name = "t", .parameters = json(schema)}, json(arguments));
  return result ? write_json(*result) : result.error().message;
}

// For a tool with one optional parameter n.
std::string validate_n(std::string_view schema, std::string_view value) {
  // Doubled braces are literal ones for fmt. No `required` list names `n`, so a null that its
  // schema rejects is dropped.
  return validate(fmt::format(R"({{"type":"object","properties":{{"n":{}}}}})", schema),
                  fmt::format(R"({{"n":{}}})", value));
}

TEST(ToolArguments, AreBentTowardsTheirSchema) {
  // The order of types matters only when the value has none of them: "5" stays a text for integer
  // or string, while "" becomes null for null or integer. An integer accepts " 7.0 " because
  // blanks are trimmed and the number is whole. The null for a plain integer disappears, but stays
  // where the type list allows it. A `type` of 3 does not compile, and then everything is
  // accepted.
  const struct {
    const char *schema, *value, *expected;
  } cases[] = {
      {R"({"type":"integer"})", R"("42")", R"({"n":42})"},
      {R"({"type":"integer"})", R"(" 7.0 ")", R"({"n":7})"},
      {R"({"type":"number"})", R"("7.5")", R"({"n":7.5})"},
      {R"({"type":"integer"})", "null", "{}"},
      {R"({"type":["string","null"]})", "null", R"({"n":null})"},
      {R"({"type":["integer","string"]})", R"("5")", R"({"n":"5"})"},
      {R"({"type":["integer","null"]})", R"("5")", R"({"n":5})"},
      {R"({"type":["null","integer"]})", R"("")", R"({"n":null})"},
      {R"({"type":["integer","string"]})", "2.5", R"({"n":"2.5"})"},
      {R"({"type":"boolean"})", "1", R"({"n":true})"},
      {R"({"type":"string"})", "12", R"({"n":"12"})"},
      {R"({"type":"array","items":{"type":"integer"}})", R"(["1",2])", R"({"n":[1,2]})"},
      {R"({"type":"object","additionalProperties":{"type":"integer"}})", R"({"a":"1"})", R"({"n":{"a":1}})"},
      {R"({"anyOf":[{"type":"integer"},{"type":"boolean"}]})", R"("true")", R"({"n":true})"},
      {R"({"anyOf":[{"type":"integer"},{"type":"string"}]})", R"("1")", R"({"n":"1"})"},
      {R"({"type":3})", R"("anything")", R"({"n":"anything"})"},
  };
  for (const auto& row : cases) EXPECT_EQ(validate_n(row.schema, row.value), row.expected) << row.schema;
  // A required null cannot be dropped, so coercion turns it into 0, unlike the optional one in the
  // table.
  EXPECT_EQ(validate(R"({"type":"object","required":["n"],"properties":{"n":{"type":"integer"}}})",
                     R"({"n":null})"),
            R"({"n":0})");
}

TEST(ToolArguments, ErrorsTellTheModelWhatIsWrong) {
  // "1" was converted before the check and is not reported, while "7.5" is no whole number and
  // stays a text. The received arguments still show both as they were sent. Locations join names
  // and indexes with dots, and `root` stands for the arguments as a whole.
  EXPECT_EQ(validate(R"({"type":"object","properties":{"list":{"type":"array","items":{"type":"integer"}}},)"
                     R"("required":["path"],"additionalProperties":false})",
                     R"({"list":["1","7.5"],"x":{}})"),
            R"(schema error: Validation failed for tool "t":
  - list.1: "7.5" is not of type "integer"
  - root: "path" is a required property
  - root: Additional properties are not allowed ('x' was unexpected)

Received arguments:
{
  "list": [
    "1",
    "7.5"
  ],
  "x": {}
})");
}

TEST(ToolArguments, ErrorsBringLittleOfALongCallBack) {
  // The text has 300000 letters and two quotes, hence 300002 bytes. It turns up twice, in the
  // violation and among the received arguments, so both places have to shorten it to stay under
  // the limit. The second violation must still follow the shortened one.
  const std::string error =
      validate(R"({"type":"object","properties":{"text":{"type":"array"}},"required":["path"]})",
               R"({"text":")" + std::string(300'000, 'x') + R"("})");
  EXPECT_LT(error.size(), 10'000u);
  EXPECT_THAT(error, testing::HasSubstr(
                         "x\u2026 [300002 bytes in all] is not of type \"array\"\n  - root: \"path\" is"));
}

TEST(JsonSchema, ChecksEachKeyword) {
  // Each row has a value that passes, one that breaks exactly one rule, and the message for it.
  // Some pairs mark fine borders: 3.0 is an integer, but 2.0 is none under draft 4, which does not
  // know `const` either. 0.3 is a multiple of 0.1 although dividing the doubles gives slightly
  // less than 3. "ä" is one character in two bytes. `$` does not match before a final line break.
  // A reference that leads nowhere compiles and fails only when a value reaches it.
  const struct {
    const char *schema, *valid, *invalid, *message;
  } cases[] = {
      {R"({"type":["integer","null"]})", "3.0", "true", R"(true is not of types "integer", "null")"},
      {R"({"enum":[1,{"a":1,"b":2}]})", R"({"b":2,"a":1.0})", "2", R"(2 is not one of [1,{"a":1,"b":2}])"},
      {R"({"const":"a"})", R"("a")", R"("b")", R"("a" was expected)"},
      {R"({"multipleOf":0.1})", "0.3", "0.35", "0.35 is not a multiple of 0.1"},
      {R"({"minimum":2})", "2", "1", "1 is less than the minimum of 2"},
      {R"({"exclusiveMaximum":2})", "1.9", "2", "2 is greater than or equal to the maximum of 2"},
      {R"({"$schema":"http://json-schema.org/draft-04/schema#","minimum":2,"exclusiveMinimum":true})", "3",
       "2", "2 is less than or equal to the minimum of 2"},
      {R"({"$schema":"http://json-schema.org/draft-04/schema#","const":1,"type":"integer"})", "2", "2.0",
       R"(2.0 is not of type "integer")"},
      {R"({"maxLength":1})", R"("ä")", R"("ab")", R"("ab" is longer than 1 character)"},
      {R"({"pattern":"^\\d+$"})", R"("12")", R"("12\n")", R"("12\n" does not match "^\d+$")"},
      {R"({"format":"date-time"})", R"("2026-02-03T04:05:06Z")", R"("yesterday")",
       R"("yesterday" is not a "date-time")"},
      {R"({"format":"ipv4"})", R"("127.0.0.1")", R"("127.0.0.1.")", R"("127.0.0.1." is not a "ipv4")"},
      {R"({"contentEncoding":"base64","contentMediaType":"application/json"})", R"("e30=")", R"("e30")",
       R"("e30" is not compliant with "base64" content encoding)"},
      {R"({"items":[{"type":"null"}],"additionalItems":false})", "[null]", "[null,1,2]",
       "Additional items are not allowed (1, 2 were unexpected)"},
      {R"({"minItems":2})", "[1,2]", "[1]", "[1] has less than 2 items"},
      {R"({"uniqueItems":true})", "[1,2]", "[1,1.0]", "[1,1.0] has non-unique elements"},
      {R"({"contains":{"type":"null"}})", "[1,null]", "[1]", "None of [1] are valid under the given schema"},
      {R"({"patternProperties":{"^x":false},"additionalProperties":{"type":"null"}})", R"({"a":null})",
       R"({"x":1})", "False schema does not allow 1"},
      {R"({"propertyNames":{"maxLength":1}})", R"({"a":1})", R"({"ab":1})",
       R"("ab" is longer than 1 character)"},
      {R"({"maxProperties":1})", R"({"a":1})", R"({"a":1,"b":2})",
       R"({"a":1,"b":2} has more than 1 property)"},
      {R"({"dependencies":{"a":["b"],"c":{"minProperties":1}}})", R"({"a":1,"b":1,"c":1})", R"({"a":1})",
       R"("b" is a required property)"},
      {R"({"if":{"type":"integer"},"then":{"minimum":1},"else":{"type":"null"}})", "null", "0",
       "0 is less than the minimum of 1"},
      {R"({"anyOf":[{"minimum":2},{"type":"null"}]})", "null", "1",
       "1 is not valid under any of the schemas listed in the 'anyOf' keyword"},
      {R"({"oneOf":[{"minimum":2},{"type":"number"}]})", "1", "2",
       "2 is valid under more than one of the schemas listed in the 'oneOf' keyword"},
      {R"({"not":{"type":"null"}})", "1", "null", R"({"type":"null"} is not allowed for null)"},
      {R"({"$ref":"#/$defs/a%20b","$defs":{"a b":{"type":"null"}}})", "null", "1",
       R"(1 is not of type "null")"},
      {R"({"allOf":[{"$ref":"#name"}],"x":{"$id":"#name","type":"null"}})", "null", "1",
       R"(1 is not of type "null")"},
      {R"({"$id":"s","allOf":[{"$ref":"#name"}],"$defs":{"x":{"$anchor":"name","type":"null"}}})", "null",
       "1", R"(1 is not of type "null")"},
      {R"({"$id":"http://h/a/root","allOf":[{"$ref":"item"},{"$ref":"/b#/x"}],"x":[{"$id":"item","type":"null"},)"
       R"({"$id":"http://h/b","x":{"$ref":"#y"},"y":{"$id":"#y"}}]})",
       "null", "[]", "[] is not of type \"null\""},
      {R"({"anyOf":[true,{"$ref":"#/x"}],"not":{"const":1}})", "2", "1",
       R"({"const":1} is not allowed for 1)"},
      {R"({"properties":{"a":{"$ref":"file:///etc/passwd"}}})", "1", R"({"a":1})", "Unknown scheme: file"},
      {R"({"properties":{"a":{"$ref":"#/x"}}})", "1", R"({"a":1})", "Invalid reference: #/x"},
  };
  for (const auto& row : cases) {
    const auto schema = JsonSchema::compile(json(row.schema)).value();
    EXPECT_TRUE(schema.accepts(json(row.valid))) << row.schema;
    EXPECT_FALSE(schema.accepts(json(row.invalid))) << row.schema;
    const auto violations = schema.find_violations(json(row.invalid));
    // This has to stop the test, because the next line reads the first violation. A second one
    // would mean that the row breaks more than the rule it is about.
    ASSERT_EQ(violations.size(), 1u) << row.schema;
    EXPECT_EQ(violations[0].message, row.message);
  }
}

TEST(JsonSchema, RefusesWhatMakesNoSense) {
  // Without `$schema` the newer rules hold, so a `required` of true is refused. The last row has
  // its mistake in `x`, which is no keyword and becomes a schema only through the `$ref`.
  for (const char* schema : {"3", R"({"type":"text"})", R"({"multipleOf":0})", R"({"pattern":"("})",
                             R"({"items":{"required":true}})", R"({"$ref":"#/x","x":{"minLength":-1}})"})
    EXPECT_FALSE(JsonSchema::compile(json(schema))) << schema;
}

TEST(JsonSchema, HostileSchemasComeToAnEnd) {
  const auto accepts = [](std::string_view schema, std::string_view value) {
    return JsonSchema::compile(json(schema)).value().accepts(json(value));
  };
  // The schema asks only that it be fulfilled itself. Coming back to the same place with the same
  // value adds no demand, so the value passes.
  EXPECT_TRUE(accepts(R"({"allOf":[{"$ref":"#"}]})", "1"));
  // The letters can be split between the two plus signs in a number of ways that doubles with each
  // letter, and the final "!" makes every split fail. A matcher that tries them all would not
  // finish.
  EXPECT_FALSE(accepts(R"({"pattern":"^(a+)+$"})", '"' + std::string(1000, 'a') + "!\""));
  // Each level doubles what the one below it has to do.
  std::string levels = R"("l0":{"type":"null"})";
  // Each level refers twice to the one below, so following every reference anew would check `l0`
  // 2^60 times.
  for (int i = 1; i <= 60; ++i)
    levels += fmt::format(R"(,"l{0}":{{"allOf":[{{"$ref":"#/l{1}"}},{{"$ref":"#/l{1}"}}]}})", i, i - 1);
  EXPECT_FALSE(accepts(R"({"allOf":[{"$ref":"#/l60"}],)" + levels + "}", "1"));
  // With 1 the first branch already fails and can end the search. With null both branches hold at
  // each level, so no early failure shortens the work.
  EXPECT_TRUE(accepts(R"({"allOf":[{"$ref":"#/l60"}],)" + levels + "}", "null"));
  // Followed one inside the other, so many references would need more than a thread's stack.
  std::string chain = R"({"$ref":"#/c0")";
  for (int i = 0; i < 30'000; ++i)
    chain += fmt::format(R"(,"c{}":{{"allOf":[{{"$ref":"#/c{}"}}]}})", i, i + 1);
  // The chain ends in a schema that accepts everything, yet the value is refused: beyond a certain
  // depth the validator gives up, and what it could not check does not count as accepted.
  EXPECT_FALSE(accepts(chain + R"(,"c30000":{}})", "1"));
}

TEST(StrictSchema, RequiresEveryPropertyAndLetsOptionalOnesBeNull) {
  // In the long row `z` leaves the list because no property has that name, and `b` was optional,
  // so it is now required but may be null. `c` was optional too, but its `enum` already holds null
  // and it stays as it is. The object inside `items` is closed like the outer one. The rows with
  // "nothing" cannot be made strict, among them a reference, an empty `anyOf`, an object open to
  // additional properties and a top level that is no object.
  const std::pair<const char*, const char*> cases[] = {
      {R"({"type":"object"})", R"({"type":"object","required":[],"additionalProperties":false})"},
      {R"({"type":"object","required":["a","z"],"properties":{"a":{"type":"array","items":{"type":"object"}},)"
       R"("b":{"type":"string"},"c":{"enum":[1,null]}}})",
       R"({"type":"object","required":["a","b","c"],"properties":{"a":{"type":"array","items":)"
       R"({"type":"object","required":[],"additionalProperties":false}},)"
       R"("b":{"anyOf":[{"type":"string"},{"type":"null"}]},"c":{"enum":[1,null]}},"additionalProperties":false})"},
      {R"({"type":"object","properties":{"a":{"type":"object"}}})", "nothing"},
      {R"({"type":"object","properties":{"a":{"anyOf":[]}}})", "nothing"},
      {R"({"type":"object","properties":{"a":{"$ref":"#"}},"required":["a"]})", "nothing"},
      {R"({"type":"object","additionalProperties":true})", "nothing"},
      {R"({"type":["object"]})", "nothing"},
      {R"({"type":"string"})", "nothing"},
  };
  for (const auto& [schema, expected] : cases) {
    const auto strict = to_strict_schema(json(schema));
    // Comparing written text also fixes the order of members: `required` keeps its place and
    // `additionalProperties` comes last. No JSON text reads nothing without quotes, so the word
    // cannot be mistaken for a schema.
    EXPECT_EQ(strict ? write_json(*strict) : "nothing", expected) << schema;
  }
}

TEST(StrictSchema, FindsTheTextThatAGrammarHolds) {
  Tool tool{
      .name = "t",
      .parameters = json(R"({"type":"object","required":["code"],"properties":{"code":{"type":"string"}}})"),
      .constrained_sampling = GrammarSampling{{{GrammarSyntax::openai_lark, "start: x"}}}};
  // Copied from the first tool, so that the name and the grammar are the only differences. A
  // grammar of blanks counts as none, and the tool is missing from the result.
  Tool blank = tool;
  blank.name = "blank";
  blank.constrained_sampling = GrammarSampling{{{GrammarSyntax::openai_lark, " "}}};
  EXPECT_THAT(map_grammar_tool_inputs({tool, blank}), testing::ElementsAre(testing::Pair("t", "code")));
}

}  // namespace
}  // namespace corvid
