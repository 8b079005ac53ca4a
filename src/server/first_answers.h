// Lines break, and then browsers and pages ask again for what may have been done already.
#pragma once

#include <chrono>
#include <functional>
#include <map>
#include <memory>
#include <string>

#include "base/guarded.h"
#include "http/message.h"

namespace corvid::server {

/// Does once what has an id. Whoever asks for it again within ten minutes gets the first answer, also when
/// that is still to come.
class FirstAnswers {
 public:
  http::Response get(const std::string& id, const std::function<http::Response()>& work,
                     const CancelToken& cancel);

 private:
  struct Answer {
    http::Response response{.status = 500};
    CancelToken is_there;
    std::chrono::steady_clock::time_point begun = std::chrono::steady_clock::now();
  };
  Guarded<std::map<std::string, std::shared_ptr<Answer>>> answers_;
};

}  // namespace corvid::server
