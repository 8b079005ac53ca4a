/*
 * Checks the schema rewrites against tables of JSON texts. A row's input is parsed and handed to
 * one rewrite together with an empty Json that may take the new schema, and the returned reference
 * is compared with the expected text. Rows without such a text demand that the input itself comes
 * back. A schema that refers to itself is tested apart, because only its collected properties are
 * compared.
 */
#include "ai/providers/tool_schema.h"

#include <gmock/gmock.h>

namespace corvid {
namespace {

struct Case {
  const char* schema;
  const char* sent;  // null: as it is
};

void expect_sent(const Case& test_case, const Json& (*change)(const Json&, Json&)) {
  const Json schema = parse_json(test_case.schema).value();
  Json changed;
  const Json& sent = change(schema, changed);
  if (!test_case.sent) {
    // Addresses are compared, so an equal copy fails too: a schema that needs no change has to
    // come back as the same object.
    EXPECT_EQ(&sent, &schema);
  }
  EXPECT_EQ(sent, parse_json(test_case.sent ? test_case.sent : test_case.schema).value()) << write_json(sent);
}

TEST(ToolSchema, PutsAlternativesTogether) {
  // Alternatives inside a property stay, those at the top are merged. Requiring ["a"] in one and
  // ["b"] in the other leaves nothing in common, hence the empty list; `kind` is in both lists and
  // stays required, while its two constants are joined by `anyOf`. In the row with `$ref`, the
  // definition's own `anyOf` leads back to it and adds nothing.
  const Case cases[] = {
      {R"({"type":"object","properties":{"a":{"anyOf":[{"type":"string"},{"type":"null"}]}}})", nullptr},
      {R"({"type":"object","properties":{"a":{},"b":{}},"anyOf":[{"required":["a"]},{"required":["b"]}]})",
       R"({"type":"object","properties":{"a":{},"b":{}},"required":[]})"},
      {R"({"oneOf":[{"type":"object","properties":{"kind":{"const":1},"a":{}},"required":["kind","a"]},)"
       R"({"type":"object","properties":{"kind":{"const":2},"b":{}},"required":["b","kind"]}],"title":"T"})",
       R"({"type":"object","properties":{"kind":{"anyOf":[{"const":1},{"const":2}]},"a":{},"b":{}},)"
       R"("required":["kind"],"title":"T"})"},
      {R"~({"$ref":"#/$defs/A","$defs":{"A":{"properties":{"a":{}},"required":["a"],"anyOf":[{"$ref":"#/$defs/A"}]}}})~",
       R"~({"type":"object","properties":{"a":{}},"required":["a"],)~"
       R"~("$defs":{"A":{"properties":{"a":{}},"required":["a"],"anyOf":[{"$ref":"#/$defs/A"}]}}})~"},
      {R"({"type":"object","properties":{"a":{"enum":[1]},"b":{}},"required":["b","a"],"not":{},"enum":[{}]})",
       R"({"type":"object","properties":{"a":{"enum":[1]},"b":{}},"required":["b","a"]})"},
  };
  for (const Case& test_case : cases) expect_sent(test_case, without_alternatives);
}

TEST(ToolSchema, ComesToAnEndWithOneThatRefersToItselfEverywhere) {
  // The first alternative leads to the second, that one to `x`, and `x` three times to itself.
  // Following each reference anew would triple the work at every round, without end.
  const Json schema =
      parse_json(R"({"properties":{"a":{}},"anyOf":[{"$ref":"#/anyOf/1"},{"$ref":"#/x"},)"
                 R"({"$ref":"#/x"}],"x":{"anyOf":[{"$ref":"#/x"},{"$ref":"#/x"},{"$ref":"#/x"}]}})")
          .value();
  Json changed;
  EXPECT_EQ(write_json(without_alternatives(schema, changed).at("properties")), R"({"a":{}})");
}

TEST(ToolSchema, SaysInNewWordsWhatOlderDraftsSaid) {
  // A `required` of true moves from the property into the list of its parent: ["b"] grows to
  // ["b","a","c"], and `b` keeps its place although it says false. Items given by position become
  // one schema for all, with the repeated number type named once. A true `exclusiveMinimum` takes
  // over the 0 of `minimum`; a true `exclusiveMaximum` without a `maximum` has no bound to take
  // and goes.
  const Case cases[] = {
      // Names and values that only look like old words.
      {R"({"$schema":"http://json-schema.org/draft-04/schema#","required":["type"],"additionalItems":{},)"
       R"("properties":{"type":{"type":["string","null"],"default":{"type":"any"},"nullable":true},)"
       R"("items":{"items":true,"exclusiveMinimum":0},"required":true},"patternProperties":{"type":{}},)"
       R"("dependentRequired":{"items":["type"]},"x-view":{"type":"wide"}})",
       nullptr},
      {R"({"$schema":"http://json-schema.org/draft-03/schema#","type":"object","required":["b"],"properties":{)"
       R"("a":{"type":"any","required":true},"b":{"required":false},"c":{"required":true,"properties":{)"
       R"("d":{"type":["string",{}],"required":true}}}}})",
       R"({"type":"object","required":["b","a","c"],"properties":{"a":{},"b":{},)"
       R"("c":{"properties":{"d":{}},"required":["d"]}}})"},
      {R"({"definitions":{"a":{"items":[{"type":"number"},{"type":"string"},{"type":"number"}]},)"
       R"("b":{"items":[{"type":"number"},{"type":"number"}],"additionalItems":false},"c":{"items":[]}}})",
       R"({"definitions":{"a":{"items":{"anyOf":[{"type":"number"},{"type":"string"}]}},)"
       R"("b":{"items":{"type":"number"}},"c":{"items":{}}}})"},
      {R"({"anyOf":[{"minimum":0,"exclusiveMinimum":true,"maximum":9,"exclusiveMaximum":false},)"
       R"({"exclusiveMaximum":true}]})",
       R"({"anyOf":[{"exclusiveMinimum":0,"maximum":9},{}]})"},
      // As servers write what they leave out, and objects without members.
      {R"({"type":"object","properties":{"a":{"type":"object","properties":[],"description":null,"enum":null},)"
       R"("b":"string","c":{"minimum":"0","default":null,"oneOf":[{},null]}},"required":null,"$defs":[]})",
       R"({"type":"object","properties":{"a":{"type":"object"},"b":{},"c":{"default":null}}})"},
  };
  for (const Case& test_case : cases) expect_sent(test_case, in_newest_words);
}

TEST(ToolSchema, SaysOfEachListThatItHasItems) {
  // What stands under the keyword `default` is a value and gets no `items`, but a property named
  // `default` holds a schema and does. A type list counts if array is among its names.
  const Case cases[] = {
      {R"({"properties":{"type":{"type":"string"},"a":{"type":"array","items":{}}}})", nullptr},
      {R"({"default":{"type":"array"}})", nullptr},
      {R"({"properties":{"default":{"type":"array","default":{"type":"array"}},"properties":{"type":"array"}}})",
       R"({"properties":{"default":{"type":"array","default":{"type":"array"},"items":{}},)"
       R"("properties":{"type":"array","items":{}}}})"},
      {R"({"properties":{"a":{"type":["array","null"]},"b":{"anyOf":[{"type":"array"}]}}})",
       R"({"properties":{"a":{"type":["array","null"],"items":{}},"b":{"anyOf":[{"type":"array","items":{}}]}}})"},
  };
  for (const Case& test_case : cases) expect_sent(test_case, with_items);
}

}  // namespace
}  // namespace corvid
