#include "server/stream/login_source.h"

#include "server/engine/runtime.h"
#include "server/state.h"

namespace corvid::server {
namespace {

class LoginSource final : public ChannelSource {
 public:
  explicit LoginSource(SignIn sign_in) : sign_in_(std::move(sign_in)) {}

  // The channel keeps all that was told.
  std::vector<Item> snapshot() override { return {}; }
  void run(StreamChannel& channel, const CancelToken& cancel) override {
    sign_in_(
        [&](const Json& event) {
          channel.publish(write_json(event));
          return true;  // whoever followed it may come back
        },
        cancel);
  }

 private:
  const SignIn sign_in_;
};

}  // namespace

SignInContext sign_in_context(AppState& state) {
  return {.paths = state.paths,
          .questions = state.sign_in_questions,
          .helper = find_sign_in_helper(),
          .on_new_account = [&state] { state.model_lists.invalidate(); }};
}

OpenedSource open_login_source(AppState& state, const std::string& provider) {
  auto sign_in = prepare_sign_in(sign_in_context(state), provider);
  if (!sign_in) return std::unexpected(SubscribeError::unavailable(std::move(sign_in.error().message)));
  return std::make_unique<LoginSource>(*std::move(sign_in));
}

}  // namespace corvid::server
