#include "server/first_answers.h"

namespace corvid::server {

http::Response FirstAnswers::get(const std::string& id, const std::function<http::Response()>& work,
                                 const CancelToken& cancel) {
  bool is_first = false;
  const auto answer = answers_.with([&](auto& answers) {
    const auto oldest = std::chrono::steady_clock::now() - std::chrono::minutes(10);
    std::erase_if(answers, [&](const auto& known) { return known.second->begun < oldest; });
    auto& known = answers[id];
    is_first = !known;
    if (is_first) known = std::make_shared<Answer>();
    return known;
  });
  if (is_first) {
    const struct Telling {  // also when the work throws
      const CancelToken& is_there;
      ~Telling() { is_there.cancel(); }
    } telling{answer->is_there};
    answer->response = work();
  } else {
    const CancelToken woken = cancel.child();
    const OnCancel wake(answer->is_there, [&] { woken.cancel(); });
    woken.wait();
    if (!answer->is_there.cancelled()) return {.status = 503};  // nobody reads it
  }
  return answer->response;
}

}  // namespace corvid::server
