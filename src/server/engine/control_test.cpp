/*
 * Plays the extension against a real ControlListener: raw clients connect to its port, send the
 * token line and then answers, and the tests compare what the waiting requests get. The fixture
 * opens a new listener for each test, so ids and tokens aren't shared between them.
 */
#include "server/engine/control.h"

#include <gmock/gmock.h>

#include "http/raw_client.h"

namespace corvid::server {
namespace {

using namespace std::chrono_literals;
using http::RawClient;

class Control : public testing::Test {
 protected:
  uint16_t port() const { return std::stoi(listener_->address().substr(10)); }
  // The further member and the carriage return must not disturb the reading of the token.
  std::string token_line() const {
    return write_json({{"token", listener_->token()}, {"other", 1}}) + "\r\n";
  }

  static std::string outcome(const ControlRequest& request) {
    // A limit for a failing test only, since the wait ends as soon as the answer is there.
    const auto answer = request.wait(60s, CancelToken::none());
    return answer ? write_json(*answer) : answer.error().message;
  }

  const std::unique_ptr<ControlListener> listener_ = ControlListener::open().value();
};

TEST_F(Control, TakesEachAnswerOnce) {
  // Only the JSON value true is a success; the text "true" is a failure without a message of its
  // own. The braces in "no {}" must come back as they are, so the text may not be taken for a
  // format.
  const struct {
    std::string members, outcome;
  } cases[] = {
      {R"("success":true,"data":{"a":1})", R"({"a":1})"},
      {R"("success":true)", "null"},
      {R"("success":"true","data":1)", "corvid agent extension command failed"},
      {R"("success":false,"error":"no {}")", "no {}"},
      {R"("error":1)", "corvid agent extension command failed"},
  };
  RawClient extension(port());
  // Neither a line that is no JSON nor an answer to an unknown id ends the connection, which the
  // loop goes on using.
  extension.send(token_line() + "no JSON\n{\"type\":\"response\",\"id\":\"control-9\"}\n");
  for (const auto& [members, expected] : cases) {
    const ControlRequest request = listener_->begin_request("get_tools");
    const std::string begin = R"({"type":"response","id":")" + request.id() + R"(",)";
    // The second answer has the same id and comes in the same bytes, yet the first one must stand.
    extension.send(begin + members + "}\n" + begin + R"("success":true,"data":"again"})" + "\r\n");
    EXPECT_EQ(outcome(request), expected);
  }
}

TEST_F(Control, ListensOnlyToWhoKnowsTheToken) {
  const ControlRequest request = listener_->begin_request("get_tools");
  const std::string answer = R"({"type":"response","id":")" + request.id() + R"(","success":true,"data":)";
  // Connected without a word, it must not hold up the others.
  RawClient silent(port());
  const std::string token = listener_->token();
  // Each stranger fails in its first line, so the answer behind it must not count either. The last
  // one does send the right token, but after 5000 blanks, beyond the limit for that line.
  for (const std::string& first :
       {answer + "0}", R"({"token":"x"})" + std::string(), R"({"key":")" + token + "\"}",
        "[\"" + token + "\"]", "\"" + token + "\"", R"({"token":null})" + std::string(),
        "\xFF" + std::string(), std::string(5000, ' ') + token_line()}) {
    RawClient stranger(port());
    stranger.send(first + "\n" + answer + "1}\n");
    EXPECT_EQ(stranger.read_to_end(), "") << first;
  }
  // Bytes that are no text end this connection, and the extension comes back.
  RawClient broken(port());
  broken.send(token_line() + "\xFF\n" + answer + "2}\n");
  EXPECT_EQ(broken.read_to_end(), "");
  RawClient extension(port());
  extension.send(token_line() + answer + "3}\n");
  // The data are numbered by sender, so "3" proves that none of the earlier answers got through.
  EXPECT_EQ(outcome(request), "3");
}

TEST_F(Control, EndsWithWhoeverWaits) {
  const ControlRequest request = listener_->begin_request("get_tools");
  EXPECT_EQ(request.wait(0s, CancelToken::none()).error().message, "get_tools timed out");
  const ControlRequest other = listener_->begin_request("reload");
  RawClient extension(port());
  extension.send(token_line());
  // Closed while `other` is still open: it must learn of the end, and so must a request begun
  // afterwards. The extension's connection ends as well.
  listener_->close();
  EXPECT_EQ(outcome(other), "corvid agent extension disconnected");
  EXPECT_EQ(outcome(listener_->begin_request("reload")), "corvid agent extension disconnected");
  EXPECT_EQ(extension.read_to_end(), "");
}

}  // namespace
}  // namespace corvid::server
