// What the window program asks the server, over HTTP on this machine.
#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <variant>

#include "base/task.h"
#include "desktop/shell_host.h"
#include "desktop/texts.h"

namespace corvid::desktop {

struct Healthy {
  uint64_t files = 0;  // of the console
};
/// Asking again may help.
struct NotReady {};
/// It is no server of ours, and says so in the person's language.
struct Failed {
  std::string text;
};
using HealthOutcome = std::variant<Healthy, NotReady, Failed>;

/// `address` is as the server tells it, "127.0.0.1:30151".
HealthOutcome probe_server_health(const std::string& address, const std::optional<std::string>& password,
                                  Language language, const CancelToken& cancel);

struct LocalQuestion {
  std::string path;
  std::chrono::milliseconds patience{500};
};
/// The body of an answer with status 200.
std::optional<std::string> http_get_local(uint16_t port, const LocalQuestion& question,
                                          const std::optional<std::string>& password,
                                          const CancelToken& cancel);

/// Asks without holding up anyone. Answers come on the host's thread.
class ServerQuestions {
 public:
  virtual ~ServerQuestions() = default;
  virtual void health(const std::string& address, std::function<void(HealthOutcome)> on_answer) = 0;
  virtual void get(const LocalQuestion& question,
                   std::function<void(std::optional<std::string>)> on_answer) = 0;
};

class HttpQuestions final : public ServerQuestions {
 public:
  /// Takes the server's password from the environment, as the server does.
  HttpQuestions(ShellHost& host, uint16_t port, Language language);
  void health(const std::string& address, std::function<void(HealthOutcome)> on_answer) override;
  void get(const LocalQuestion& question, std::function<void(std::optional<std::string>)> on_answer) override;

 private:
  ShellHost& host_;
  const uint16_t port_;
  const Language language_;
  std::optional<std::string> password_;
  TaskGroup tasks_;
};

}  // namespace corvid::desktop
