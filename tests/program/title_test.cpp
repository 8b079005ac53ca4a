// Sessions named by their own models.
#include <gmock/gmock.h>

#include "harness/session/file.h"
#include "program/workshop.h"

namespace corvid::test {
namespace {

// Starts a program against a scripted model server and asks it to name sessions that were written
// straight to disk. A reply is queued before each request, and the requests that the server kept
// are looked up by index afterwards: 0 is that of the plain model, 1 that of the thinking one.
// Checked are the titles, the messages for an unusable reply and a failing service, the token
// limits, and that the key reaches the service but not the program's output.
TEST(SessionTitles, ComeFromPlainAndThinkingModels) {
  Workshop workshop;
  const auto model = [](std::string_view id, bool reasoning) {
    return Json{{"id", id}, {"reasoning", reasoning}, {"contextWindow", 200'000}, {"maxTokens", 8000}};
  };
  // A key that begins with `!` is a command whose output is the key, as the header checked below
  // shows.
  const Json provider{{"baseUrl", workshop.model.url("")},
                      {"api", "anthropic-messages"},
                      {"apiKey", "!echo a-handed-out-key"},
                      {"models", {model("plain", false), model("thinker", true)}}};
  // Replaces the models that the Workshop's constructor wrote, before the program starts.
  write_file(workshop.folder / "agent/models.json", write_json({{"providers", {{"scripted", provider}}}}))
      .value();
  const Program program(workshop.program());

  // The session takes the model's id as its own, so the address can be made from it. This writes a
  // new file each time; to name the same session again, the tests below post directly.
  const auto name_session_of = [&](std::string_view model_id) {
    const std::string lines = fmt::format(
        R"({{"type":"model_change","id":"1","parentId":null,"provider":"scripted","modelId":"{}"}})"
        "\n"
        R"({{"type":"message","id":"2","parentId":"1","message":{{"role":"user","content":"Mend the kettle"}}}})"
        "\n",
        model_id);
    create_session_file(workshop.folder / "agent/sessions",
                        {.cwd = workshop.folder / "project", .id = std::string(model_id), .lines = lines})
        .value();
    return program.post(fmt::format("/api/sessions/{}/auto-name", model_id), JsonObject()).body;
  };
  // The label, the quotes and the final dot are not part of the title.
  workshop.script.add(ModelReply{{Say{"Title: \"Kettle repair.\""}}});
  EXPECT_THAT(name_session_of("plain"), testing::HasSubstr(R"("title":"Kettle repair")"));
  workshop.script.add(ModelReply{{Think{"They want it mended."}, Say{"A kettle mended"}}});
  EXPECT_THAT(name_session_of("thinker"), testing::HasSubstr(R"("title":"A kettle mended")"));
  // Dots alone leave no title, which has to be reported as a failure.
  workshop.script.add(ModelReply{{Say{"..."}}});
  EXPECT_THAT(program.post("/api/sessions/plain/auto-name", JsonObject()).body,
              testing::HasSubstr("The model did not return a usable session title"));
  workshop.script.add(Reply{.status = 503, .steps = {"busy"}});
  EXPECT_THAT(program.post("/api/sessions/plain/auto-name", JsonObject()).body,
              testing::HasSubstr("provider HTTP 503 Service Unavailable: busy"));

  const auto asked = [&](size_t index) { return parse_json(workshop.model.request(index)->body).value(); };
  EXPECT_THAT(write_json(asked(0).at("messages")), testing::HasSubstr("User: Mend the kettle"));
  EXPECT_EQ(asked(0).at("max_tokens"), 256);
  EXPECT_EQ(asked(1).at("max_tokens"), 256 + 2048);  // thinking has its own
  EXPECT_EQ(workshop.model.request(1)->header("x-api-key"), "a-handed-out-key");
  EXPECT_THAT(program.output(), testing::Not(testing::HasSubstr("a-handed-out-key")));
  const Json sessions = program.get("/api/sessions?details=1").json().at("sessions");
  EXPECT_EQ(sessions.at(0).at("name"), "A kettle mended");
}

}  // namespace
}  // namespace corvid::test
