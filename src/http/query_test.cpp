#include "http/query.h"

#include <gmock/gmock.h>

namespace corvid::http {
namespace {

struct Search {
  std::optional<std::string> cwd;
  std::optional<uint32_t> limit;
  std::optional<uint64_t> offset;
  static const FieldList fields;
};
constexpr Field search_fields[]{field<&Search::cwd>("cwd"), field<&Search::limit>("limit"),
                                field<&Search::offset>("offset")};
constexpr FieldList Search::fields = search_fields;

TEST(Query, FillsTheRecordOrSaysWhyNot) {
  const std::pair<const char*, const char*> cases[] = {
      {"", "{}"},
      {"&&Cwd=a&other&other=2", "{}"},
      {"cwd=C%3A%5Cwork", R"({"cwd":"C:\\work"})"},
      {"&cwd=a+b%20c%2Bd=e%FF", R"({"cwd":"a b c+d=e�"})"},
      {"c%77d", R"({"cwd":""})"},
      {"limit=%2B0012&offset=18446744073709551615", R"({"limit":12,"offset":18446744073709551615})"},
      {"limit=+12", R"({"limit":12})"},
      {"limit=4294967295", R"({"limit":4294967295})"},
      {"limit=4294967296", "limit: number too large to fit in target type"},
      {"offset=18446744073709551616", "offset: number too large to fit in target type"},
      {"limit", "limit: cannot parse integer from empty string"},
      {"limit=%2B", "limit: invalid digit found in string"},
      {"limit=%2012", "limit: invalid digit found in string"},
      {"limit=-1", "limit: invalid digit found in string"},
      {"limit=12.0", "limit: invalid digit found in string"},
      {"cwd=&cwd=", "duplicate field `cwd`"},
      {"limit=1&limit=x", "duplicate field `limit`"},
  };
  for (const auto& [query, wanted] : cases) {
    Request request;
    request.query = query;
    const auto result = read_query<Search>(request);
    if (result) {
      EXPECT_EQ(write_json(to_json(*result)), wanted) << query;
    } else {
      EXPECT_EQ(result.error().text, std::string("Failed to deserialize query string: ") + wanted) << query;
      EXPECT_EQ(result.error().status, 400);
    }
  }
}

}  // namespace
}  // namespace corvid::http
