/*
 * Runs a shell in a terminal, keeps the newest part of its output, and serves readers, followers
 * and typing pages from any thread. Output passes through show() into the scrollback, which wakes
 * waiting readers and then tells followers. A task waits for the shell to end, stores the exit
 * code and announces it the same way. There are three locks: mutex_ for output and state,
 * following_ for the followers, typing_ for input from pages.
 */
#include "core/terminals/terminal.h"

#include "base/text.h"
#include "core/terminals/shell.h"
#include "os/process_tree.h"

namespace corvid {
namespace {

using namespace std::chrono_literals;

constexpr size_t piece_size = 16 << 10;
constexpr size_t max_typists = 64;

// Bytes of the form 10xxxxxx stand inside a UTF-8 character: A9 gives 80 under the mask, while the
// letter 41 gives 40.
bool continues_character(char byte) {
  return (static_cast<unsigned char>(byte) & 0xc0) == 0x80;
}

TerminalSize at_least_two(TerminalSize size) {
  return {.columns = std::max<uint16_t>(size.columns, 2), .rows = std::max<uint16_t>(size.rows, 2)};
}

}  // namespace

// Appends everything, then drops from the front what exceeds the capacity. Only whole pieces are
// freed; within the first one, gone_ moves on instead of the text.
void Scrollback::add(std::string_view text) {
  end_ += text.size();
  size_ += text.size();
  while (!text.empty()) {
    if (pieces_.empty() || pieces_.back().size() >= piece_size) pieces_.emplace_back();
    const std::string_view fits = text.substr(0, piece_size - pieces_.back().size());
    pieces_.back() += fits;
    text.remove_prefix(fits.size());
  }
  // The second condition drops the remains of a character that was cut. With a capacity of 4, the
  // 5 bytes of "éabc" lose one for size, then the second byte of "é", which leaves "abc".
  while (size_ > capacity_ || (size_ > 0 && continues_character(pieces_.front()[gone_]))) {
    const size_t rest = pieces_.front().size() - gone_;
    const size_t drop = size_ > capacity_ ? std::min(rest, size_ - capacity_) : 1;
    gone_ += drop;
    size_ -= drop;
    if (drop < rest) continue;
    pieces_.pop_front();
    gone_ = 0;
  }
}

std::string Scrollback::text(uint64_t begin, uint64_t end) const {
  std::string text;
  if (begin >= end) return text;
  text.reserve(end - begin);
  // Where the first piece starts in the whole stream, its dropped bytes included. With pieces at
  // 100 to 110 and 110 to 120, a request for 105 to 112 takes 5 bytes and then 2.
  uint64_t at = this->begin() - gone_;
  for (const std::string& piece : pieces_) {
    const uint64_t from = std::max(begin, at), to = std::min(end, at + piece.size());
    if (from < to) text.append(piece, from - at, to - from);
    at += piece.size();
  }
  return text;
}

Result<std::unique_ptr<Terminal>> Terminal::start(const std::string& folder, TerminalSize size) {
  std::unique_ptr<Terminal> terminal(new Terminal(folder));
  Terminal& self = *terminal;
  const ProcessCommand command = terminal_shell_command(folder);
  auto child = ChildProcess::start(command, {.on_output = [&self](std::string_view text) { self.show(text); },
                                             .input_room = waiting_input,
                                             .terminal = at_least_two(size),
                                             .grace = 1s,
                                             .left_running = LeftRunning::kept});
  if (!child)
    return fail("spawn shell ({}, cwd {}): {}", command.program, to_utf8(folder), child.error().message);
  // Must be in place before the task starts, which uses it at once.
  self.child_ = *std::move(child);
  TRY(self.task_.start("terminal", [&self] {
    const Result<int> exit_code = self.child_->wait(self.task_.token());
    {
      const std::lock_guard lock(self.mutex_);
      self.exit_code_ = exit_code.value_or(-1);
      self.changed_.notify_all();
    }
    // Told without mutex_, since followers may call output(), which takes it. Only afterwards is
    // over_ set, so follow() can't leave because of the end before its function has heard of it.
    self.tell_followers();
    const std::lock_guard lock(self.mutex_);
    self.over_ = true;
    self.end_told_.notify_all();
  }));
  return terminal;
}

// The task is declared last and so destroyed first, while the child, the locks and the scrollback
// that it uses still exist.
Terminal::~Terminal() {
  close();
}

void Terminal::show(std::string_view text) {
  const std::string replaced = is_utf8(text) ? std::string() : to_utf8(text);
  {
    const std::lock_guard lock(mutex_);
    shown_.add(replaced.empty() ? text : replaced);
    changed_.notify_all();
  }
  tell_followers();
}

void Terminal::tell_followers() {
  const std::lock_guard lock(following_);
  for (const auto& on_change : followers_) on_change();
}

void Terminal::follow(const std::function<void()>& on_change, const CancelToken& cancel) {
  const auto place = [&] {
    // The first call and the entry in the list happen under one lock, so no change is missed in
    // between. The erasure below takes it too: once follow() has returned, the function isn't
    // called again.
    const std::lock_guard lock(following_);
    on_change();
    return followers_.insert(followers_.end(), on_change);
  }();
  {
    std::unique_lock lock(mutex_);
    end_told_.wait(lock, cancel.stop_token(), [&] { return over_; });
  }
  const std::lock_guard lock(following_);
  followers_.erase(place);
}

Result<uint64_t> Terminal::write_once(const PageInput& input) {
  // The page's last connection may still be bringing the same.
  const std::lock_guard lock(typing_);
  const auto known = std::ranges::find(typists_, input.page, &Typist::page);
  // A page that isn't known is taken at its word: its number counts as what it has typed so far.
  if (known == typists_.end())
    typists_.push_front({input.page, input.number});  // new, or forgotten since it last typed
  else
    typists_.splice(typists_.begin(), typists_, known);
  if (typists_.size() > max_typists) typists_.pop_back();
  uint64_t& typed = typists_.front().typed;
  // With 5 typed so far, number 5 is next. A repeated 4 and a 6 that came too early both change
  // nothing and get 5 back.
  if (input.number != typed) return typed;
  if (input.size) {
    (void)resize(*input.size);  // somebody else may have used it in another one
    browser_ = input.browser;
  }
  // Counted though not typed, or the page would send it again and its later input would be held
  // up.
  if (input.is_answer && !browser_.empty() && input.browser != browser_) return ++typed;
  const auto written = write(input.text);
  // Busy is no failure here: the count stays, so the page can send the same input again.
  if (!written && written.error().kind != ErrorKind::busy) return std::unexpected(written.error());
  return written ? ++typed : typed;
}

Result<> Terminal::resize(TerminalSize size) {
  return child_->resize(at_least_two(size));
}

// With the lock held.
Terminal::Output Terminal::take(uint64_t seen, uint64_t until) const {
  // A reader who fell behind gets the text from the oldest kept byte on, with cut set.
  Output output{.end = std::clamp(until, shown_.begin(), shown_.end()), .cut = seen < shown_.begin()};
  output.text = shown_.text(std::max(seen, shown_.begin()), output.end);
  // Given only along with the last of the output, so that a reader who stopped at an earlier point
  // doesn't miss the rest.
  if (output.end == shown_.end()) output.exit_code = exit_code_;
  output.closed = closed_;
  return output;
}

Terminal::Output Terminal::output(uint64_t seen, uint64_t until) const {
  const std::lock_guard lock(mutex_);
  return take(seen, until);
}

Terminal::Output Terminal::wait_for_output(uint64_t seen, bool seen_end, const CancelToken& cancel) const {
  std::unique_lock lock(mutex_);
  // A fired token ends the wait as well; the output may then hold no new text.
  changed_.wait(lock, cancel.stop_token(),
                [&] { return closed_ || shown_.end() > seen || (exit_code_ && !seen_end); });
  return take(seen, UINT64_MAX);
}

bool Terminal::exited() const {
  const std::lock_guard lock(mutex_);
  return exit_code_.has_value();
}

bool Terminal::is_busy() const {
  return !exited() && has_others_in_front(child_->id());
}

bool Terminal::closed() const {
  const std::lock_guard lock(mutex_);
  return closed_;
}

void Terminal::close() {
  task_.cancel();
  const std::lock_guard lock(mutex_);
  closed_ = true;
  changed_.notify_all();
}

}  // namespace corvid
