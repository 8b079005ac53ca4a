// The way back from the extension inside the engine: one port of the loopback interface for each engine
// session, on which only who knows the session's token is listened to.
#pragma once

#include <chrono>
#include <memory>
#include <string>

#include "base/cancel.h"
#include "base/json.h"

namespace corvid::server {

/// A question whose answer comes on the control connection. The question itself takes another road.
/// Destroying it drops an answer that is still to come.
class ControlRequest {
 public:
  ControlRequest(ControlRequest&&) noexcept;
  ~ControlRequest();

  /// "control-1", under which the extension answers.
  const std::string& id() const;
  /// The answer's data or the text of its failure. Errors of its own: "get_tools timed out", and
  /// "corvid agent extension disconnected" once the listener has closed.
  Result<Json> wait(std::chrono::nanoseconds timeout, const CancelToken& cancel) const;

 private:
  friend class ControlListener;
  class Impl;
  explicit ControlRequest(std::unique_ptr<Impl> impl);
  std::unique_ptr<Impl> impl_;
};

/// Any thread may call.
class ControlListener {
 public:
  /// Listens on 127.0.0.1, on a port that the system chooses.
  static Result<std::unique_ptr<ControlListener>> open();
  /// Closes it.
  ~ControlListener();

  /// "127.0.0.1:40123"
  const std::string& address() const;
  /// For the engine's environment only: it must stand in no log and in no answer.
  const std::string& token() const;

  ControlRequest begin_request(std::string method);

  /// Returns when the port and its connections are closed. Whoever waits for an answer learns it at once.
  void close();

 private:
  class Impl;
  explicit ControlListener(std::unique_ptr<Impl> impl);
  std::unique_ptr<Impl> impl_;
};

}  // namespace corvid::server
