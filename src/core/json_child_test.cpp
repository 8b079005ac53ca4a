#include "core/json_child.h"

#include <gmock/gmock.h>

#include "os/process.h"

namespace corvid {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::HasSubstr;

const CancelToken& no_cancel = CancelToken::none();

class JsonChildTest : public testing::Test {
 protected:
  /// A child that runs a script of the shell. Its `ask` reads a question.
  JsonChild& start(const std::string& script, JsonChildOptions options = {}) {
    options.on_message = [this](const Json& message, size_t) { messages_.push(write_json(message)); };
    options.on_end = [this](const Result<int>&) { messages_.close(); };
    options.gone = {"gone"};
    child_ = *JsonChild::start({.program = "bash", .arguments = {"-c", "ask() { read -r line; }\n" + script}},
                               std::move(options));
    return *child_;
  }

  std::vector<std::string> messages() {
    std::vector<std::string> all;
    while (const auto message = messages_.pop()) all.push_back(*message);
    return all;
  }

  Queue<std::string> messages_;
  std::unique_ptr<JsonChild> child_;
};

const Json question{{"id", 1}, {"method", "add"}};

TEST_F(JsonChildTest, TellsAnswersFromAllElse) {
  JsonChild& child = start(R"(ask
echo Welcome
echo '{"id":1,"method":"ping"}'
echo '{"id":"1","result":2}'
echo '{"id":2,"result":3}'
echo ' {"id":1,"result":4}'
echo '{"id":1,"result":5}')");
  EXPECT_EQ(write_json(child.request(question, 30s, no_cancel).value()), R"({"id":1,"result":4})");
  EXPECT_THAT(messages(), ElementsAre(R"({"id":1,"method":"ping"})", R"({"id":"1","result":2})",
                                      R"({"id":2,"result":3})", R"({"id":1,"result":5})"));
}

TEST_F(JsonChildTest, AnswersManyAtOnceByTheirIds) {
  JsonChild& child = start(R"(for i in 1 2 3 4; do ask; lines="$line
$lines"; done
sed 's/"method"/"answer"/' <<< "$lines")");
  TaskGroup callers;
  for (int id = 1; id <= 4; ++id)
    (void)callers.start("ask", [&, id] {
      const auto answer = child.request({{"id", id}, {"method", id}}, 30s, no_cancel);
      EXPECT_EQ(answer, Json({{"id", id}, {"answer", id}}));
    });
  callers.wait();
}

TEST_F(JsonChildTest, ALineThatIsTooLongFailsItsCallOnly) {
  // The id stands behind what is too long, and a nested one before it.
  JsonChild& child = start(R"(ask; ask
printf '{"result":{"id":2,"text":"%0*d"},"id":1}\n{"id":2,"result":true}\n' 200000 0; ask)",
                           {.longest_line = 100'000});
  TaskGroup callers;
  (void)callers.start("ask", [&] {
    EXPECT_EQ(child.request(question, 30s, no_cancel).error().message,
              "the answer has more than 100000 bytes");
  });
  EXPECT_TRUE(child.request({{"id", 2}}, 30s, no_cancel));
}

TEST_F(JsonChildTest, WhoeverWaitsLearnsWhyNoAnswerComes) {
  EXPECT_EQ(start("ask").request(question, 30s, no_cancel).error().message, "gone");
  EXPECT_EQ(child_->request(question, 30s, no_cancel).error().message, "gone");
  EXPECT_EQ(start("ask; exec >&-; sleep 1000").request(question, 30s, no_cancel).error().message, "gone");
  EXPECT_THAT(start(R"(ask; printf '\377\n'; ask)").request(question, 30s, no_cancel).error().message,
              HasSubstr("UTF-8"));

  // One that is only slow is spoken with on.
  JsonChild& slow = start(R"(ask; ask; echo '{"id":2}'; sleep 1000)");
  EXPECT_EQ(slow.request(question, 10ms, no_cancel).error().kind, ErrorKind::timed_out);
  EXPECT_TRUE(slow.request({{"id", 2}}, 30s, no_cancel));
  const CancelToken cancel;
  cancel.cancel();
  EXPECT_EQ(slow.request(question, 30s, cancel).error().kind, ErrorKind::cancelled);
  EXPECT_FALSE(slow.over());

  JsonChild& deaf = start("sleep 1000");
  EXPECT_EQ(deaf.request({{"id", std::string(1 << 20, 'x')}}, 10ms, no_cancel).error().kind,
            ErrorKind::timed_out);
  EXPECT_TRUE(deaf.over());
}

TEST_F(JsonChildTest, HearsItsErrors) {
  std::string errors;
  start("echo one >&2; echo two >&2",
        {.on_error_line = [&](std::string_view line) { errors.append(line).append(";"); }});
  EXPECT_THAT(messages(), ElementsAre());
  EXPECT_EQ(errors, "one;two;");
}

}  // namespace
}  // namespace corvid
