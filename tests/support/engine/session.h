// The conversation that a scripted engine has open: its file, and what the engine says of it.
#pragma once

#include <atomic>
#include <string>

#include "base/guarded.h"
#include "base/json.h"
#include "harness/session/file.h"

namespace corvid::test {

/// Any thread may call. What can't be read or written throws.
class EngineSession {
 public:
  explicit EngineSession(const std::string& file) { open(file); }

  /// Goes on in another conversation.
  void open(const std::string& file);
  /// Goes on in a new one with the same folder.
  void open_new();
  /// Goes on in a copy of this one, which ends with that entry if it is here.
  void open_copy(std::string_view last_entry);

  void add_entry(std::string_view type, JsonObject members);
  void add_message(const Json& message) { add_entry("message", {{"message", message}}); }
  /// What follows comes behind that entry.
  void go_back_to(const std::string& entry_id);

  /// The data of get_state.
  JsonObject state() const;
  std::string id() const;
  Json model() const;
  /// The text of the newest message; empty when there is none.
  std::string last_text() const;

  std::atomic<bool> streaming = false;

 private:
  void create_and_open(NewSessionFile session);

  struct Open {
    std::string file;
    SessionHeader header;
    std::optional<std::string> last_entry;
    std::string last_text;
    Json name, model = {{"provider", "scripted"}, {"id", "a-model"}};
    std::string thinking_level = "off";

    void take(const Json& entry);
  };
  Guarded<Open> open_;
};

}  // namespace corvid::test
