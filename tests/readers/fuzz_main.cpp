// Tries the readers with inputs that nobody thought of: fuzz SECONDS [reader...]. What does harm is left in a
// file here; put it among the kept inputs once the fault is mended.
#include <sys/time.h>
#include <unistd.h>

#include <chrono>
#include <csignal>
#include <random>

#include "base/log.h"
#include "base/text.h"
#include "os/file.h"
#include "readers/readers.h"

// There in the fuzz build.
extern "C" __attribute__((weak)) int corvid_reached_new_code;
// Breeds inputs for the readers by changing ones that are already known, and keeps those that set
// corvid_reached_new_code as parents of more. main installs the handlers, then fuzz runs the known
// inputs of each chosen reader and gives the trials turns until the time is up. The present reader
// and input are globals, so that a signal handler or the sanitizer's callback can still write them
// to a file. The two weak symbols may be absent, so their addresses are tested before use.
extern "C" __attribute__((weak)) void __sanitizer_set_death_callback(void (*callback)());

namespace corvid::test {
namespace {

// Holds for changed inputs only; kept ones run at their full length.
constexpr size_t longest_input = 4096;
// For one input: at work, and in all, on a machine that has much else to do.
constexpr time_t work_seconds = 60;  // for a picture as large as they may be
constexpr unsigned patience_seconds = 600;

// ITIMER_PROF counts the processor time of the process and ends in SIGPROF, alarm counts real time
// and ends in SIGALRM. So a reader that spins and one that waits forever are both caught. Zeros
// disarm both.
void limit_time(time_t work, unsigned patience) {
  const itimerval timer{.it_value = {.tv_sec = work}};
  ::setitimer(ITIMER_PROF, &timer, nullptr);
  ::alarm(patience);
}

std::mt19937_64 random_number(std::random_device{}());

// From 0 to limit - 1. A limit of 0 gives 0, as the remainder would divide by zero.
size_t below(size_t limit) {
  return limit == 0 ? 0 : random_number() % limit;
}

const Reader* present_reader;
std::string present_input;

// The name comes from the content, so the same input found twice by one reader lands in one file.
void keep_present_input() {
  const std::string name =
      fmt::format("found-{}-{}", present_reader->name, sha256_hex(present_input).substr(0, 12));
  (void)write_file(name, present_input);
  fmt::print("{}\n", name);
  // A signal may end the process next, and what stdout still holds would be lost.
  std::fflush(stdout);
}

// The default action is restored before the signal is raised again, so that it ends the process
// instead of calling this once more, and the parent process sees the true cause.
void end_by_signal(int number) {
  keep_present_input();
  std::signal(number, SIG_DFL);
  std::raise(number);
}

/// What has a meaning to one reader or another.
constexpr std::string_view words[] = {
    "{",
    "}",
    "[",
    "]",
    "\"",
    ":",
    ",",
    "\\u",
    "\\ud83d",
    "\\",
    "null",
    "true",
    "1e999",
    "-0",
    "0.1",
    "\n",
    "\r\n",
    "---\n",
    "- ",
    "&a ",
    "*a",
    "!!",
    "|",
    ">",
    "*",
    "**/",
    "?",
    "[!a-",
    "[[:digit:]]",
    "(?",
    "{a,b}",
    "!",
    "#",
    "/",
    "..",
    "\x1f",
    "\xF1",
    "\xEF\xBB\xBF",
    "\xE2\x80\xA8",
    "\xFF\xD8",
    "\x89PNG",
    "\x1b[",
    "\x1b]",
    "%00",
    "%2e",
    "&",
    "=",
    "Content-Length: ",
    "Transfer-Encoding: chunked\r\n",
    "Range: bytes=",
    "Cookie: corvid-auth=",
    "Authorization: Basic ",
    " HTTP/1.1\r\n",
    "\r\n\r\n",
    "data: ",
    "event: ",
    "id: ",
    "\"$ref\":\"#",
    "\"$id\":",
    "\"type\":",
    "\"id\":\"a\"",
    "\"parentId\":",
    "\"message\":",
    "\"content\":",
    "\"role\":\"user\"",
    "\"role\":\"assistant\"",
    "\"pattern\":",
    "\"properties\":",
    "18446744073709551616",
    "-9223372036854775809",
};

void change(std::string& input, const std::string& other) {
  // The place may be just past the last byte, and the length never reaches beyond the end: with 10
  // bytes and at = 7, it is 0 to 3.
  const size_t at = below(input.size() + 1), length = below(std::min<size_t>(input.size() - at, 64) + 1);
  switch (below(8)) {
    case 0:
      input.erase(at, length);
      break;
    case 1:
      input.insert(at, words[below(std::size(words))]);
      break;
    case 2:
      // Nothing changes if the place is past the last byte; the same goes for the flipped bit
      // below.
      if (at < input.size()) input[at] = static_cast<char>(random_number());
      break;
    case 3:
      if (at < input.size()) input[at] ^= static_cast<char>(1 << below(8));
      break;
    case 4:
      // substr gives a copy, so the input can be inserted into itself.
      input.insert(below(input.size() + 1), input.substr(at, length));
      break;
    case 5:
      input.replace(at, length, other.substr(below(other.size() + 1), below(128)));
      break;
    case 6:
      input.replace(at, length, words[below(std::size(words))]);
      break;
    default:
      // Joins the head of one input to the tail of another.
      input.resize(at);
      input += other.substr(below(other.size() + 1));
  }
}

/// Inputs that reached something new, and lead further.
struct Trial {
  const Reader* reader;
  // Must not be empty when run_changed picks from it, as below(0) would still give index 0. fuzz
  // puts an empty string in first.
  std::vector<std::string> inputs;
  size_t tried = 0;

  void run(std::string input) {
    present_reader = reader;
    present_input = std::move(input);
    // The coverage hook only ever sets the flag, so it is cleared before each run. Its table of
    // places is never cleared: a place counts as new once per process, whichever reader comes
    // there first.
    if (&corvid_reached_new_code) corvid_reached_new_code = 0;
    limit_time(work_seconds, patience_seconds);
    try {
      reader->read(present_input);
    } catch (const std::exception& error) {
      // An exception is noted and the search goes on, while a signal ends the program.
      fmt::print("{}: {}\n", reader->name, error.what());
      keep_present_input();
    }
    limit_time(0, 0);
    ++tried;
    if (&corvid_reached_new_code && corvid_reached_new_code) inputs.push_back(present_input);
  }

  void run_changed() {
    std::string input = inputs[below(inputs.size())];
    for (size_t changes = 1 + below(5); changes > 0; --changes) change(input, inputs[below(inputs.size())]);
    // Cut after the changes, since parents that grow would otherwise yield ever longer children.
    if (input.size() > longest_input && reader->name != "images") input.resize(longest_input);
    run(std::move(input));
  }
};

int fuzz(std::chrono::seconds time, const std::vector<std::string>& names) {
  std::vector<Trial> trials;
  for (const Reader& reader : all_readers()) {
    if (!names.empty() && std::ranges::find(names, reader.name) == names.end()) continue;
    Trial& trial = trials.emplace_back(Trial{&reader, {""}});
    for (std::string& input : kept_inputs(reader)) trial.inputs.push_back(std::move(input));
    // A copy, because run may append to trial.inputs and so move the strings under a loop over
    // them.
    const std::vector<std::string> known = trial.inputs;
    for (const std::string& input : known) trial.run(input);
  }
  using Clock = std::chrono::steady_clock;
  // Set after the known inputs have run, so their time isn't counted. The last round is finished
  // even when it goes past the end.
  const auto end = Clock::now() + time;
  while (Clock::now() < end)
    for (Trial& trial : trials)
      // An equal share of the time for each, since some are much slower than others.
      for (const auto turn_end = Clock::now() + std::chrono::milliseconds(500); Clock::now() < turn_end;)
        trial.run_changed();
  for (const Trial& trial : trials)
    fmt::print("{:>16}: {} inputs, {} of them new ground\n", trial.reader->name, trial.tried,
               trial.inputs.size());
  return 0;
}

}  // namespace
}  // namespace corvid::test

int main(int count, char** arguments) {
  using namespace corvid;
  if (count < 2 || !parse_unsigned(arguments[1])) {
    fmt::print(stderr, "usage: fuzz SECONDS [reader...]\n");
    return 2;
  }
  set_log_filter("off");
  if (__sanitizer_set_death_callback) __sanitizer_set_death_callback(test::keep_present_input);
  for (const int signal : {SIGABRT, SIGALRM, SIGPROF}) std::signal(signal, test::end_by_signal);
  // With no names after the seconds the range is empty, and fuzz takes that as all readers.
  return test::fuzz(std::chrono::seconds(*parse_unsigned(arguments[1])), {arguments + 2, arguments + count});
}
