/*
 * Sends bytes over one connection that the first send opens, starting with a line that holds the
 * token. The mutex covers token and connection together.
 */
#include "support/engine/control.h"

#include "base/json.h"
#include "http/raw_client.h"
#include "os/env_text.h"

namespace corvid::test {

EngineControl::EngineControl() : token_(env_text("CORVID_CONTROL_TOKEN").value_or("")) {}
EngineControl::~EngineControl() = default;

void EngineControl::send(std::string_view bytes) {
  const std::lock_guard lock(mutex_);
  if (!connection_) {
    const std::string address = env_text("CORVID_CONTROL_ADDR").value();
    // Only the port is used, the digits after the first colon.
    connection_ = std::make_unique<http::RawClient>(std::stoi(address.substr(address.find(':') + 1)));
    connection_->send(write_json({{"token", token_}}) + "\n");
  }
  connection_->send(bytes);
}

void EngineControl::hang_up() {
  const std::lock_guard lock(mutex_);
  connection_.reset();
}

void EngineControl::use_token(std::string token) {
  // hang_up takes the same mutex, which is not recursive, so it has to return before the lock
  // below.
  hang_up();
  const std::lock_guard lock(mutex_);
  token_ = std::move(token);
}

}  // namespace corvid::test
