/*
 * Builds one route table and sends a list of request lines through it, checking the row, the
 * decoded parameters and the Allow text of each. The place of an entry in `rows` is the row number
 * that the cases expect, so a new route belongs at the end.
 */
#include "http/router.h"

#include <gmock/gmock.h>

namespace corvid::http {
namespace {

TEST(Router, FindsTheRowAndItsParameters) {
  const std::pair<const char*, const char*> rows[] = {
      {"GET", "/"},
      {"GET", "/sessions"},
      {"GET", "/sessions/{id}"},
      {"DELETE", "/sessions/{id}"},
      {"POST", "/sessions/delete"},
      {"GET", "/sessions/{id}/entries/{entry}"},
      {"GET", "/files/{*path}"},
  };
  Router router;
  for (const auto& [method, pattern] : rows) router.add(method, pattern);

  struct Case {
    const char* request;
    int row;
    std::vector<std::string> parameters;
    const char* allowed;
  };
  // Row -1 stands for no match. "/sessions/delete" has only POST, so GET gets no row there
  // although "/sessions/{id}" would fit; "/sessions/delete/entries/7" falls back to the parameter
  // and gives "delete" as the id.
  const Case cases[] = {
      {"GET /", 0},
      {"HEAD /sessions", 1},
      {"DELETE /sessions/a%2Fb", 3, {"a/b"}},
      {"POST /sessions/delete", 4},
      {"GET /sessions/delete", -1, {}, "POST"},
      {"PUT /sessions/x", -1, {}, "GET, HEAD, DELETE"},
      {"GET /sessions/delete/entries/7", 5, {"delete", "7"}},
      {"GET /files/a/b%20c//d/", 6, {"a/b c//d/"}},
      {"GET /files", -1},
      {"GET /files/", -1},
      {"GET /sessions/", -1},
      {"GET /sessions//entries/7", -1},
      {"GET /nothing", -1},
      {"OPTIONS *", -1},
  };
  for (const Case& wanted : cases) {
    SCOPED_TRACE(wanted.request);
    const std::string_view request = wanted.request;
    const size_t space = request.find(' ');
    const RouteMatch match = router.match(request.substr(0, space), request.substr(space + 1));
    EXPECT_EQ(match.row ? static_cast<int>(*match.row) : -1, wanted.row);
    EXPECT_EQ(match.parameters, wanted.parameters);
    // A case without `allowed` holds a null pointer there, which must not become a string.
    EXPECT_EQ(match.allowed_methods, wanted.allowed ? wanted.allowed : "");
  }
}

}  // namespace
}  // namespace corvid::http
