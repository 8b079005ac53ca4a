#include "server/stream/login_source.h"

#include "server/engine/runtime.h"

namespace corvid::server {
namespace {

class LoginSource final : public EventSource {
 public:
  explicit LoginSource(SignIn sign_in) : sign_in_(std::move(sign_in)) {}

  std::vector<Item> snapshot() override { return {}; }
  void run(EventSink& sink, const CancelToken& cancel) override {
    sign_in_(
        [&](const Json& event) {
          sink.publish(write_json(event));
          return !cancel.cancelled();
        },
        cancel);
  }

 private:
  const SignIn sign_in_;
};

}  // namespace

Result<std::unique_ptr<EventSource>, SignInRefusal> new_login_source(AppState& state,
                                                                     const std::string& provider) {
  auto sign_in = prepare_sign_in({.paths = state.paths,
                                  .questions = state.sign_in_questions,
                                  .helper = find_sign_in_helper(),
                                  .on_new_account = [&state] { state.model_lists.invalidate(); }},
                                 provider);
  if (!sign_in) return std::unexpected(std::move(sign_in).error());
  return std::make_unique<LoginSource>(*std::move(sign_in));
}

OpenedSource open_login_source(AppState& state, const std::string& provider) {
  auto source = new_login_source(state, provider);
  if (!source) return std::unexpected(SubscribeError::unavailable(std::move(source.error().message)));
  return *std::move(source);
}

}  // namespace corvid::server
