#include "os/allowed_roots.h"
#include "server/routes/routes_fixture.h"

namespace corvid::server {
namespace {

using TerminalRoutesTest = RoutesTest;

TEST_F(TerminalRoutesTest, AnswersWhatIsAskedOfATerminal) {
  add_allowed_root(state.workspace_roots, folder.path());
  const std::string id(32, 'A'), here = write_json(Json(folder.path())), other(32, 'b');
  const auto create = [&](const std::string& id, const std::string& cwd) {
    return fmt::format(R"({{"id":"{}","cwd":{},"cols":0,"rows":65535}})", id, cwd);
  };
  const auto type = [](size_t size) {
    return R"({"type":"input","data":")" + std::string(size, 'x') + "\"}";
  };
  const std::string done = R"(200 {"success":true})", invalid = R"(400 {"error":"Invalid terminal command"})",
                    unknown = R"(404 {"error":"Terminal not found"})",
                    made = fmt::format(R"(200 {{"id":"{}"}})", id);
  struct Case {
    const char* method;
    std::string path, body, answer;
  };
  const Case cases[] = {
      {"POST", "terminal", create(id.substr(1), "\"\""), R"(400 {"error":"Invalid terminal id"})"},
      {"POST", "terminal", create(id.substr(1) + "g", "\"\""), R"(400 {"error":"Invalid terminal id"})"},
      {"POST", "terminal", create(id, "\"/etc/passwd\""), R"(400 {"error":"cwd must be a directory"})"},
      {"POST", "terminal", create(id, "\"/usr\""), R"(403 {"error":"Access denied"})"},
      {"POST", "terminal", create(id, here), made},
      {"POST", "terminal", create(id, here), made},
      {"GET", "terminal/" + id, "", fmt::format(R"(200 {{"id":"{}","cwd":{}}})", id, here)},
      {"GET", "terminal/" + other, "", R"(404 {"error":"Terminal expired or closed"})"},
      {"POST", "terminal/" + id, type(65'536), done},
      {"POST", "terminal/" + id, type(65'537), invalid},
      {"POST", "terminal/" + id, R"({"type":"input"})", invalid},
      {"POST", "terminal/" + id, R"({"type":"Input","data":""})", invalid},
      {"POST", "terminal/" + id, R"({"type":"resize","cols":5000,"rows":1})", done},
      {"POST", "terminal/" + other, R"({"type":"resize"})", unknown},
      {"DELETE", "terminal/" + other, "", done},
      {"DELETE", "terminal/" + id, "", done},
      {"POST", "terminal/" + id, type(1), unknown},
  };
  for (const Case& row : cases)
    EXPECT_EQ(ask(row.method, row.path, row.body), row.answer)
        << row.method << row.path << row.body.substr(0, 99);
}

}  // namespace
}  // namespace corvid::server
