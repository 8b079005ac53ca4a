// How the extension inside a scripted engine answers the server: on a connection that it opens when it has
// something to say, and that begins with the token.
#pragma once

#include <memory>
#include <mutex>
#include <string>
#include <string_view>

namespace corvid::http {
class RawClient;
}

namespace corvid::test {

/// Address and token come from the environment.
class EngineControl {
 public:
  EngineControl();
  ~EngineControl();

  void send(std::string_view bytes);
  void hang_up();
  /// Hangs up, and gives this one from then on.
  void use_token(std::string token);

 private:
  std::mutex mutex_;
  std::string token_;
  std::unique_ptr<http::RawClient> connection_;
};

}  // namespace corvid::test
