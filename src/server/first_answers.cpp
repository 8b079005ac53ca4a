#include "server/first_answers.h"

#include "base/task.h"

namespace corvid::server {
namespace {

using namespace std::chrono_literals;

constexpr auto memory_time = 1h;  // pages know it, too
constexpr auto patience = 1min;   // with those whose line has broken
constexpr int most_left_alone = 50;

/// Shares the text with all who get the answer. Nothing for one that can be given only once, or to one alone.
std::shared_ptr<const std::string> share_text(http::Response& response) {
  if (response.headers.has("Set-Cookie")) return nullptr;
  if (auto* text = std::get_if<std::string>(&response.body))
    response.body = std::make_shared<const std::string>(std::move(*text));
  const auto* shared = std::get_if<std::shared_ptr<const std::string>>(&response.body);
  return shared ? *shared : nullptr;
}

}  // namespace

http::Response FirstAnswers::get(const std::string& name, const Work& work, const CancelToken& gone) {
  for (;;) {
    bool is_first = false;
    const auto answer = known_.with([&](Known& known) {
      auto& answer = known.answers[name];
      is_first = !answer;
      if (is_first) answer = std::make_shared<Answer>();
      return answer;
    });
    if (is_first) return work_out(name, *answer, work, gone);
    ++answer->waiting;
    const CancelToken woken = gone.child();
    const OnCancel wake(answer->is_there, [&] { woken.cancel(); });
    woken.wait();
    answer->was_left = true;
    --answer->waiting;
    if (!answer->is_there.cancelled()) return {.status = 503};  // nobody reads it
    if (!answer->is_lost) return answer->response;
  }
}

http::Response FirstAnswers::work_out(const std::string& name, Answer& answer, const Work& work,
                                      const CancelToken& gone) {
  size_t size = 0;
  int left_alone = 0;
  const struct Telling {  // also when the work throws
    std::function<void()> tell;
    ~Telling() { tell(); }
  } telling{[&] {
    left_alone_ -= left_alone;
    end(name, answer, size);
  }};

  const CancelToken given_up;
  TaskGroup waiting(end_);
  const OnCancel leave(gone, [&] {
    left_alone = 1;
    if (++left_alone_ > most_left_alone) return given_up.cancel();
    const auto started = waiting.start("asked again?", [&] {
      while (waiting.token().sleep_for(patience) && (answer.waiting > 0 || answer.was_left.exchange(false))) {
      }
      given_up.cancel();
    });
    if (!started) given_up.cancel();
  });
  http::Response response = work(given_up);
  const bool is_cut_off = given_up.cancelled() && response.status >= 400;
  const auto text = share_text(response);
  answer.is_lost = is_cut_off || !text;
  if (answer.is_lost) return response;
  answer.response = response;
  size = text->size();
  return response;
}

void FirstAnswers::end(const std::string& name, Answer& answer, size_t size) {
  known_.with([&](Known& known) {
    if (answer.is_lost) {
      known.answers.erase(name);
      return;
    }
    constexpr size_t further_size = 1 << 10;  // of headers and the like
    known.ended.push_back({name, size + 2 * name.size() + further_size, std::chrono::steady_clock::now()});
    known.size += known.ended.back().size;
    forget_old(known);
  });
  answer.is_there.cancel();
}

void FirstAnswers::tidy() {
  known_.with([&](Known& known) { forget_old(known); });
}

void FirstAnswers::forget_old(Known& known) const {
  const auto now = std::chrono::steady_clock::now();
  const auto is_old = [&](const Ended& ended) {
    if (known.size <= room_) return ended.at + memory_time < now;
    return known.ended.size() > 1 || ended.at + patience < now;
  };
  while (!known.ended.empty() && is_old(known.ended.front())) {
    known.size -= known.ended.front().size;
    known.answers.erase(known.ended.front().name);
    known.ended.pop_front();
  }
}

}  // namespace corvid::server
