// Starts the real program for a test and talks to it as the console does.
#pragma once

#include <signal.h>

#include <memory>
#include <string>
#include <vector>

#include "base/json.h"
#include "http/client.h"
#include "os/environment.h"

namespace corvid::test {

struct ProgramOptions {
  std::vector<std::string> arguments;
  /// Added to a clean environment, which has little but PATH and HOME.
  Environment environment;
  /// For programs that follow one another. Without it each has its own.
  std::string agent_directory;
};

struct Answer {
  int status = 0;
  http::Headers headers;
  std::string body;

  /// Null when the body is no JSON.
  Json json() const;
};

/// What a test's programs get: little but PATH and HOME.
Environment clean_environment(const std::string& home, const Environment& additions);

/// Fails the test when a process goes on that has the text in its environment, and kills it.
void expect_nothing_left_running(const std::string& mark);

/// Whether a process has ended, or does so within five seconds.
bool ends_soon(pid_t id);

/// `corvid` on a free port, with a home and an agent directory that go with it. Fails the test when
/// the program ends badly or leaves a process running. What it printed then stands in the message.
class Program {
 public:
  /// Throws when the program doesn't come to listen.
  explicit Program(const ProgramOptions& options = {});
  /// Stops it as Ctrl+C would, if it still runs, and expects status 0.
  ~Program();

  /// "http://127.0.0.1:PORT" and the path.
  std::string url(std::string_view path = "") const;
  /// The request's `url` is a path here. Throws when no response arrives.
  http::ClientResponse send(http::ClientRequest request) const;
  Answer ask(http::ClientRequest request) const;
  Answer get(std::string path) const;
  Answer post(std::string path, const Json& body) const;

  /// Of the process that does the work, and of the one in front of it, while they run.
  int id() const;
  int front_id() const;
  std::string home() const;
  std::string agent_directory() const;
  /// What it has printed so far, logs included.
  std::string output() const;

  /// Sends a signal, waits for the end and returns the exit code, 128 + n after signal n.
  int end(int signal = SIGTERM);

 private:
  struct Impl;
  std::unique_ptr<Impl> impl_;
};

}  // namespace corvid::test
