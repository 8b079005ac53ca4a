// A shell in a terminal of its own, and the last of what it has shown.
#pragma once

#include <condition_variable>
#include <deque>
#include <functional>
#include <list>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>

#include "base/ids.h"
#include "base/task.h"
#include "os/process.h"

namespace corvid {

/// The newest text, and where it stands in all that there was, counted in bytes.
class Scrollback {
 public:
  explicit Scrollback(size_t capacity) : capacity_(capacity) {}

  void add(std::string_view text);
  uint64_t begin() const { return end_ - size_; }
  uint64_t end() const { return end_; }
  /// From `begin` on, which must not lie before what is kept.
  std::string text(uint64_t begin, uint64_t end) const;

 private:
  const size_t capacity_;
  std::deque<std::string> pieces_;
  size_t gone_ = 0;  // bytes of the first piece
  size_t size_ = 0;
  uint64_t end_ = 0;
};

/// It lasts until it is closed, also when its shell has ended. Any thread may call.
class Terminal {
 public:
  /// How much of the output is kept, and how much input may wait for a program that doesn't read.
  static constexpr size_t kept_output = 256 << 10;
  static constexpr size_t waiting_input = 4 << 20;

  static Result<std::unique_ptr<Terminal>> start(const std::string& folder, TerminalSize size);
  /// Closes it, and returns when all that ran in it has gone: after a second at most, unless others keep all
  /// processors busy.
  ~Terminal();

  const std::string& folder() const { return folder_; }
  /// Tells it from others that have had its id.
  const std::string& shell() const { return shell_; }

  /// Types all of it or nothing. Never waits.
  Result<> write(std::string_view input) {
    TRY(child_->write(input));
    return {};
  }
  struct PageInput {
    std::string page;
    uint64_t number;  // of those that the page has sent before
    std::string text;
    std::optional<TerminalSize> size;  // in which the page shows the terminal
    std::string browser;
    bool is_answer = false;  // to a program, from nobody
  };
  /// The same for pages, which send again what may have been lost on a broken line: each input is typed once,
  /// in the page's order. Returns how many were until now. That leaves this one out when too much waits
  /// already, or one before it is missing. Fails when the shell has ended.
  /// Every page that shows the terminal answers programs that ask it something. Only the browser whose size
  /// it has is heard.
  Result<uint64_t> write_once(const PageInput& input);
  /// Less than 2 columns or rows count as 2.
  Result<> resize(TerminalSize size);

  struct Output {
    std::string text;
    uint64_t end = 0;              // of this text within everything that was shown
    bool cut = false;              // what came between was too much to keep
    std::optional<int> exit_code;  // the shell has ended, and this was all
    bool closed = false;
  };
  /// What has been shown behind `seen`, until now or `until`. Nobody waits for whoever reads slowly.
  Output output(uint64_t seen = 0, uint64_t until = UINT64_MAX) const;
  /// The same, once there is anything new: text, or an end that `seen_end` doesn't know of.
  Output wait_for_output(uint64_t seen, bool seen_end, const CancelToken& cancel) const;
  /// Calls a function now and with each change, until the token fires or the shell's end has been told. It
  /// runs in the thread that reads the output, without any lock that the functions here take, and must not
  /// wait.
  void follow(const std::function<void()>& on_change, const CancelToken& cancel);
  bool exited() const;
  /// Whether the shell has a program in front, which would end with it.
  bool is_busy() const;
  bool closed() const;

  /// Hangs up as when a window is closed. What doesn't end by itself is killed after a second.
  void close();

 private:
  explicit Terminal(std::string folder) : folder_(std::move(folder)), shown_(kept_output) {}
  void show(std::string_view text);
  void tell_followers();
  Output take(uint64_t seen, uint64_t until) const;

  struct Typist {
    std::string page;
    uint64_t typed;
  };

  const std::string folder_;
  const std::string shell_ = random_hex(16);
  mutable std::mutex mutex_;
  mutable std::condition_variable_any changed_;
  std::condition_variable_any end_told_;
  Scrollback shown_;
  std::optional<int> exit_code_;
  bool over_ = false;  // followers know of the end
  bool closed_ = false;
  std::mutex following_;  // held while followers are told
  std::list<std::function<void()>> followers_;
  std::mutex typing_;          // held while a page's input is typed
  std::string browser_;        // whose size it has
  std::list<Typist> typists_;  // who has typed last comes first
  std::optional<ChildProcess> child_;
  TaskGroup task_;
};

}  // namespace corvid
