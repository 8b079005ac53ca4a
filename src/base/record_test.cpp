/*
 * Checks record reading and writing from end to end: JSON text is parsed, read into small structs
 * and written again, and the result is compared as exact text. The structs at the top differ in
 * what their field tables allow, so that together they cover constants, optionals, defaults, kept
 * unknown keys, nested paths and both forms of tagged unions. Tables of cases pair an input with
 * either the JSON written back or the full error message, so a change in the wording of errors
 * shows up here too.
 */
#include "base/record.h"

#include <gmock/gmock.h>

namespace corvid {

enum class Side : uint8_t { left, right };
// Stands outside the unnamed namespace because a specialisation must be declared in a namespace
// that encloses its template. It also has to come before the first codec for Side is made.
template <>
inline constexpr std::array EnumNames<Side>{EnumName{Side::left, "left"}, EnumName{Side::right, "right"}};

namespace {

struct Price {
  double amount = 0;
  // Only declared here: the table needs pointers to the members, so it follows the struct.
  static const FieldList fields;
};
constexpr Field price_fields[]{field<&Price::amount>("amount")};
constexpr FieldList Price::fields = price_fields;

struct Order {
  std::string name;
  std::optional<int64_t> count;
  std::optional<std::string> note;
  std::vector<Price> prices;
  Side side = Side::left;
  bool urgent = false;
  JsonObject others;
  static const FieldList fields;
};
// This order is the order of the written keys. `type` has no member in Order, and the rest field
// comes last, where read_record looks for it.
constexpr Field order_fields[]{
    constant_field("type", "order"),
    field<&Order::name>("name"),
    field<&Order::count>("count"),
    field<&Order::note>("note", Presence::or_null),
    field<&Order::prices>("prices", Presence::defaulted),
    field<&Order::side>("side", Presence::defaulted),
    field<&Order::urgent>("urgent", Presence::skip_if_empty),
    rest_field<&Order::others>(),
};
constexpr FieldList Order::fields = order_fields;

// Keeps no unknown keys, so it can also be read from an array, in the order id, parent, children.
struct Node {
  uint32_t id = 0;
  std::optional<uint32_t> parent;
  std::vector<uint32_t> children;
  static const FieldList fields;
};
constexpr Field node_fields[]{field<&Node::id>("id"), field<&Node::parent>("parent"),
                              field<&Node::children>("children", Presence::skip_if_empty)};
constexpr FieldList Node::fields = node_fields;

// The text itself must be valid JSON; only errors from reading the record are handed back.
Result<Order> read(std::string_view text) {
  return from_json<Order>(parse_json(text).value());
}

TEST(Record, WritesKeysInTheirOrderAndLeavesOutWhatIsAbsent) {
  // The keys come out of order on purpose. `count` is null, `note` and `urgent` are missing, and
  // `x` is unknown to Order.
  const auto order =
      read(R"({"x":[1],"prices":[{"amount":2}],"side":"right","name":"a","count":null,"type":"order"})")
          .value();
  // `count` is left out but `note` is written as null, by their presence. `urgent` is false and
  // skipped, the amount 2 returns as 2.0, and the unknown `x` follows the known keys.
  EXPECT_EQ(write_json(to_json(order)),
            R"({"type":"order","name":"a","note":null,"prices":[{"amount":2.0}],"side":"right","x":[1]})");
}

TEST(Record, ErrorsNameTheKey) {
  // The number 9223372036854775808 is one above the largest int64_t, so it is an integer of the
  // right type with an invalid value. The first case lacks only `type`, the second only `name`.
  const std::pair<const char*, const char*> cases[] = {
      {R"({"name":"a"})", "missing field `type`"},
      {R"({"type":"order"})", "missing field `name`"},
      {R"({"type":"other","name":"a"})", R"(expected "order", got "other")"},
      {R"({"type":"order","name":5})", "name: invalid type: integer `5`, expected a string"},
      {R"({"type":"order","name":"a","count":1.0})",
       "count: invalid type: floating point `1.0`, expected i64"},
      {R"({"type":"order","name":"a","count":9223372036854775808})",
       "count: invalid value: integer `9223372036854775808`, expected i64"},
      {R"({"type":"order","name":"a","prices":[{"amount":1},{"amount":"x"}]})",
       R"(prices[1]: amount: invalid type: string "x", expected f64)"},
      {R"({"type":"order","name":"a","side":"up"})",
       "side: unknown variant `up`, expected `left` or `right`"},
      {R"({"type":"order","name":"a","urgent":null})", "urgent: invalid type: null, expected a boolean"},
  };
  for (const auto& [text, message] : cases) {
    const auto result = read(text);
    // Stops the test here if reading succeeded, since there would be no error to look at below.
    ASSERT_FALSE(result) << text;
    EXPECT_EQ(result.error().message, message);
  }
}

TEST(Record, APlainRecordMayComeAsAnArray) {
  struct Case {
    const char* text;
    const char* wanted;
  };
  // [1,null] passes because children is skip_if_empty and may be left off. [1] fails although
  // parent is optional, as an array needs its null. In "[2][1]" the first index is the field's,
  // the second the list's.
  const Case cases[] = {
      {"[1,null]", R"({"id":1})"},
      {"[1,2,[3]]", R"({"id":1,"parent":2,"children":[3]})"},
      {"[]", "invalid length 0, expected struct Node with 3 elements"},
      {"[1]", "invalid length 1, expected struct Node with 3 elements"},
      {"[1,2,[3,-1]]", "[2][1]: invalid value: integer `-1`, expected u32"},
      {"[1,2,[],4]", "invalid length 4, expected fewer elements in array"},
      {"7", "invalid type: integer `7`, expected struct Node"},
  };
  for (const auto& [text, wanted] : cases) {
    const auto result = from_json<Node>(parse_json(text).value());
    EXPECT_EQ(result ? write_json(to_json(*result)) : result.error().message, wanted) << text;
  }
  // Order has a rest field, so even an empty array is a wrong type for it and not a wrong length.
  EXPECT_EQ(read("[]").error().message, "invalid type: sequence, expected struct Order");
}

struct Sale {
  Price price;
  // Ordered by the enum's values, so left is written before right whatever the order in the input.
  std::map<Side, std::string> shelves;
  static const FieldList fields;
};
// The path leads through `price` to its `amount`, which puts the key directly into Sale's object.
// `shelves` may be null and isn't written when empty.
constexpr Field sale_fields[]{field<&Sale::price, &Price::amount>("amount"),
                              field<&Sale::shelves>("shelves", Presence::null_if_empty)};
constexpr FieldList Sale::fields = sale_fields;

struct Event : std::variant<Sale, Price> {
  using variant::variant;
  // The texts follow the order of the alternatives: "sale" is index 0 and Sale, "price" is index 1
  // and Price.
  static constexpr UnionTags<2> tags{"Event", "type", {"sale", "price"}};
};
// Has one alternative of each sort: a record, a value that takes any JSON, and one without
// content.
struct Choice : std::variant<Price, SharedJson, std::monostate> {
  using variant::variant;
  static constexpr UnionTags<3> tags{"Choice", "", {"price", "other", "none"}};
};

template <class T>
std::string read_and_write(std::string_view text) {
  const auto value = from_json<T>(parse_json(text).value());
  return value ? write_json(to_json(*value)) : value.error().message;
}

TEST(Record, UnionsAreToldApartByTheirTags) {
  // In the first case the tag comes last and is still found, since it is looked up by key before
  // the alternative is read. Tags are compared exactly, so `Price` isn't `price`.
  const std::pair<const char*, const char*> events[] = {
      {R"({"shelves":{"right":"b","left":"a"},"amount":1,"type":"sale"})",
       R"({"type":"sale","amount":1.0,"shelves":{"left":"a","right":"b"}})"},
      {R"({"type":"sale","amount":1,"shelves":null})", R"({"type":"sale","amount":1.0})"},
      {R"({"type":"price","amount":2})", R"({"type":"price","amount":2.0})"},
      {R"({"type":"sale","amount":1,"shelves":{"up":"c"}})",
       "shelves: unknown variant `up`, expected `left` or `right`"},
      {R"({"amount":2})", "missing field `type`"},
      {R"({"type":"Price","amount":2})", "unknown variant `Price`, expected `sale` or `price`"},
      {R"({"type":2})", "invalid type: integer `2`, expected variant identifier"},
      {"null", "invalid type: null, expected internally tagged enum Event"},
  };
  for (const auto& [text, expected] : events) EXPECT_EQ(read_and_write<Event>(text), expected);

  // {"none":null} and "none" read alike, and both are written as the bare text. "price" alone
  // picks Price with a null value, which the record then refuses. Two keys are refused before
  // either is looked at.
  const std::pair<const char*, const char*> choices[] = {
      {R"({"price":{"amount":2}})", R"({"price":{"amount":2.0}})"},
      {R"({"other":[null]})", R"({"other":[null]})"},
      {R"("none")", R"("none")"},
      {R"({"none":null})", R"("none")"},
      {R"("price")", "invalid type: null, expected struct Price"},
      {R"({"price":1,"other":2})", "invalid type: map, expected enum Choice as a text or a map with one key"},
  };
  for (const auto& [text, expected] : choices) EXPECT_EQ(read_and_write<Choice>(text), expected);
}

}  // namespace
}  // namespace corvid
