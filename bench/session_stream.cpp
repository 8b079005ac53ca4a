// What a long reply costs on its whole road: from the model through a session to a page.
#include "bench/scripted_model.h"
#include "os/file.h"
#include "os/temporary_folder.h"
#include "support/program.h"
#include "support/stream_client.h"

namespace corvid::bench {
namespace {

/// The real program, with a page that follows a session of the scripted model.
class Road {
 public:
  // The order matters: the model's address has to be in models.json before the program starts with
  // that directory, and the page needs a running program.
  Road() {
    const Json provider{{"baseUrl", model_.url()},
                        {"api", anthropic.api},
                        {"apiKey", "k"},
                        {"models", JsonArray{JsonObject{{"id", "m"}}}}};
    write_file(folder_ / "agent/models.json",
               write_json(JsonObject{{"providers", JsonObject{{"p", provider}}}}))
        .value();
    program_.emplace(test::ProgramOptions{.agent_directory = folder_ / "agent"});
    page_.emplace(*program_);
  }

  /// What the program spends on a reply, in milliseconds of processor time.
  double receive(const Json& part) {
    // Scripted before the prompt, because the prompt makes the program ask the model.
    model_.say_next(part);
    const Json session = program_
                             ->post("/api/agent/new", {{"cwd", folder_.path()},
                                                       {"type", "ensure_session"},
                                                       {"backend", "quick"},
                                                       {"provider", "p"},
                                                       {"modelId", "m"}})
                             .json()
                             .at("sessionId");
    const std::string id(session.get_string());
    // The page must have its subscription confirmed before the prompt is sent, or the end of the
    // reply could pass before it listens. One page serves all calls, so each subscription gets a
    // new number.
    page_->send({{"op", "sub"}, {"id", ++subscriptions_}, {"channel", "agent:" + id}});
    page_->next("sub_ok");
    // Taken only now, so that making the session and subscribing to it don't count.
    const double before = spent();
    program_->post("/api/agent/" + id, {{"type", "prompt"}, {"message", "Go"}});
    // Waits until the end of the reply has come to the page, so the difference covers the whole
    // road.
    page_->event("prompt_done");
    return spent() - before;
  }

  double receive_with_curl(const Json& part) const {
    return bench::receive_with_curl(model_, anthropic, part);
  }

 private:
  // Only the program's own process is asked; the model works in another one.
  double spent() const { return processor_time(program_->id()); }

  // Members go in reverse order: the page and the program end before the model and the folder that
  // they use.
  const TemporaryFolder folder_;
  const ScriptedModel model_;
  std::optional<test::Program> program_;
  std::optional<test::StreamClient> page_;
  int subscriptions_ = 0;
};

const Registration whole_road({
    .name = "session-stream",
    .work = "100,000 pieces of text from the model through a session to a page",
    .unit = "ms of CPU",
    .peer = "curl",
    .aim = {Aim::Kind::at_most_times_peer, 5},
    .measure =
        [] {
          // One program and one model serve all runs, but each run asks for a session and sends
          // one prompt to it.
          Road road;
          const Json text = text_of_pieces(100'000);
          return Figures{.ours = median(3, [&] { return road.receive(text); }),
                         .peer = median(3, [&] { return road.receive_with_curl(text); })};
        },
});

const Registration growth({
    .name = "session-stream-growth",
    .work = "400,000 pieces of text on the same road",
    .unit = "ms of CPU",
    .peer = "half as many",
    .aim = {Aim::Kind::at_most_times_peer, 2.2},
    .measure =
        [] {
          Road road;
          // The function returned outlives this call, so it owns its text; the road is only
          // referred to, as it lives until the figures are taken.
          const auto receive = [&](size_t count) {
            return [&road, text = text_of_pieces(count)] { return road.receive(text); };
          };
          // Cost that grows in step with the length gives a ratio of 2, which the aim of 2.2 just
          // allows. Cost that grows with the square would give about 4.
          return medians(7, receive(400'000), receive(200'000));
        },
});

}  // namespace
}  // namespace corvid::bench
