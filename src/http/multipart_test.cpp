#include "http/multipart.h"

#include <gmock/gmock.h>

namespace corvid::http {
namespace {

std::string describe(const std::string& body, std::string type = "multipart/form-data; boundary=\"b b\"") {
  const Request request{.method = "POST", .headers = {{"Content-Type", std::move(type)}}, .body = body};
  const auto parts = read_form(request);
  if (!parts) return std::to_string(parts.error().status);
  std::string text;
  for (const FormPart& part : *parts)
    text += fmt::format("{}/{}={}{};", part.name, part.file_name.value_or("-"), part.content,
                        part.cut_off ? "…" : "");
  return text;
}

TEST(Multipart, ReadsWhatBrowsersSend) {
  const std::string file =
      "--b b\r\nContent-Type: text/plain\r\ncontent-disposition: form-data; name=\"f\"; "
      "filename=\"a%22;=\\\".t\"\r\n\r\n";
  const std::string path = "--b b\r\nContent-Disposition: form-data; name=paths\r\n\r\nx/y";
  const struct {
    std::string body, expected;
  } cases[] = {
      {file + "1\r\n--b\r\n\r\n" + path + "\r\n--b b--\r\nbehind", "f/a\";=\".t=1\r\n--b\r\n;paths/-=x/y;"},
      {"before\r\n" + path + "\r\n--b b--", "paths/-=x/y;"},
      {"--b b--\r\n", ""},
      {file + "half", "f/a\";=\".t=half…;"},
      {file + "1\r\n--b b\r\nContent-Dispo", "400"},
      {file + "1\r\n--b b", "400"},
      {"", "400"},
  };
  for (const auto& [body, expected] : cases) EXPECT_EQ(describe(body), expected) << body;
  EXPECT_EQ(describe("--b--", "application/json"), "400");
  EXPECT_EQ(describe("--b--", "multipart/form-data"), "400");
  EXPECT_EQ(describe("--b--", "Multipart/Form-Data; charset=x; boundary=b"), "");
}

}  // namespace
}  // namespace corvid::http
