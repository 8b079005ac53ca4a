// Lines break, and then browsers and pages ask again for what may have been done already.
#pragma once

#include <deque>
#include <functional>
#include <map>
#include <memory>
#include <string>

#include "base/guarded.h"
#include "http/message.h"

namespace corvid::server {

/// Does once what has a name. Whoever asks for it again gets the first answer, also when that is still to
/// come. It is known for an hour, as long as there is room for it; the newest has room for a minute.
class FirstAnswers {
 public:
  /// Does what is asked for. Its token takes the place of the request's own.
  using Work = std::function<http::Response(const CancelToken& gone)>;

  /// `end` fires when the program ends.
  explicit FirstAnswers(CancelToken end, size_t room = 8 << 20) : end_(std::move(end)), room_(room) {}

  /// Whose line has broken may ask again: the work goes on without them for a while.
  http::Response get(const std::string& name, const Work& work, const CancelToken& gone);

  /// What is too old or too large goes with the next answer, or else now.
  void tidy();

 private:
  struct Answer {
    http::Response response{.status = 500};
    CancelToken is_there;
    bool is_lost = false;  // it must be found anew
    // By those who have asked again. Proxies let them wait for only so long, and then they come back.
    std::atomic<int> waiting = 0;
    std::atomic<bool> was_left = false;
  };
  struct Ended {
    std::string name;
    size_t size;
    std::chrono::steady_clock::time_point at;
  };
  struct Known {
    std::map<std::string, std::shared_ptr<Answer>> answers;
    std::deque<Ended> ended;  // the oldest first
    size_t size = 0;
  };

  http::Response work_out(const std::string& name, Answer& answer, const Work& work, const CancelToken& gone);
  void end(const std::string& name, Answer& answer, size_t size);
  void forget_old(Known& known) const;

  const CancelToken end_;
  const size_t room_;
  std::atomic<int> left_alone_ = 0;  // work whose line has broken
  Guarded<Known> known_;
};

}  // namespace corvid::server
