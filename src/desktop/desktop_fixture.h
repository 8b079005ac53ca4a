// A host without windows, a clock that stands still, and a server that does as it is told.
#pragma once

#include <deque>
#include <map>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "base/queue.h"
#include "desktop/health.h"
#include "desktop/server_process.h"
#include "desktop/shell_host.h"

namespace corvid::desktop {

class FakeHost final : public ShellHost, public Clock {
 public:
  void post(std::function<void()> step) override { posted_.push(std::move(step)); }
  Result<> open_window(WindowOptions options) override {
    const std::string label = options.label;
    shown[label] = std::move(options);
    return {};
  }
  std::vector<std::string> windows() const override {
    std::vector<std::string> labels;
    for (const auto& [label, options] : shown) labels.push_back(label);
    return labels;
  }
  void show_window(const std::string& label) override { shown.at(label).visible = true; }
  void destroy_window(const std::string& label) override { shown.erase(label); }
  bool in_use(const std::string& label) const override { return in_front && shown.contains(label); }
  void run_script(const std::string& label, const std::string& script) override {
    if (shown.contains(label)) last_script = script;
  }
  void ask(Question question, std::function<void(bool)> on_answer) override {
    questions.emplace_back(std::move(question), std::move(on_answer));
  }
  Result<> open(const std::string& target) override {
    opened.push_back(target);
    return {};
  }
  void quit() override { ended = true; }

  Time now() const override { return now_; }
  void after(std::chrono::nanoseconds delay, std::function<void()> step) override {
    due_.emplace(now_ + delay, std::move(step));
  }

  /// Runs all that was posted.
  void settle() {
    while (posted_.size() > 0) (*posted_.pop())();
  }
  /// Waits for another thread to post something, and runs it.
  void wait_for_step() { (*posted_.pop())(); }
  void pass(std::chrono::nanoseconds time) {
    const Time end = now_ + time;
    for (settle(); !due_.empty() && due_.begin()->first <= end; settle()) {
      auto next = due_.extract(due_.begin());
      now_ = next.key();
      next.mapped()();
    }
    now_ = end;
  }
  /// As a person does it.
  void close(const std::string& label) {
    const auto on_close = shown.at(label).on_close;
    if (!on_close || on_close()) shown.erase(label);
    settle();
  }

  std::map<std::string, WindowOptions> shown;
  std::vector<std::pair<Question, std::function<void(bool)>>> questions;
  std::vector<std::string> opened;
  std::string last_script;
  bool in_front = true;
  bool ended = false;

 private:
  Queue<std::function<void()>> posted_;
  std::multimap<Time, std::function<void()>> due_;
  Time now_{};
};

/// Runs that end only when told to.
class FakeServers final : public ServerLauncher {
 public:
  struct Run {
    ServerListener listener;
    bool stopped = false;
  };

  Result<std::unique_ptr<RunningServer>, StartFailure> launch(ServerListener listener) override {
    if (failure) return std::unexpected(*failure);
    auto run = std::make_shared<Run>(std::move(listener));
    runs.push_back(run);
    return std::make_unique<Server>(run);
  }

  std::optional<StartFailure> failure;
  std::vector<std::shared_ptr<Run>> runs;

 private:
  struct Server final : RunningServer {
    explicit Server(std::shared_ptr<Run> run) : run(std::move(run)) {}
    void stop() override { run->stopped = true; }
    std::shared_ptr<Run> run;
  };
};

class FakeQuestions final : public ServerQuestions {
 public:
  void health(const std::string&, std::function<void(HealthOutcome)> on_answer) override {
    on_answer(outcome);
  }
  void get(const LocalQuestion& question,
           std::function<void(std::optional<std::string>)> on_answer) override {
    on_answer(question.path == "/api/desktop/terminals" ? terminals : answer);
  }

  HealthOutcome outcome = Healthy{.files = 3};
  std::optional<std::string> answer, terminals;
};

}  // namespace corvid::desktop
