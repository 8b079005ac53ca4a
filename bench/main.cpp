// Runs the measurements that are named, or all, and prints each figure with its peer's.
#include <fmt/format.h>
#include <unistd.h>

#include <cstdio>
#include <ranges>

#include "base/text.h"
#include "bench/measurement.h"
#include "os/file.h"
#include "os/path.h"
#include "os/process.h"

namespace corvid::bench {
namespace {

// The list is created at the first call. Registrations in other files run during static
// initialization, in no fixed order between files, so a plain global might not exist yet when they
// add to it.
std::vector<Measurement>& measurements() {
  static std::vector<Measurement> rows;
  return rows;
}

struct Verdict {
  std::string aim;
  bool reached;
};

// Limits are inclusive. With a limit of 1.2 times and a peer at 20, ours may be up to 24. Only
// at_most leaves the peer's figure out, so it's the kind for a row without a peer, where that
// figure is 0.
Verdict judge(const Measurement& row, const Figures& figures) {
  const double limit = row.aim.limit;
  switch (row.aim.kind) {
    case Aim::Kind::at_most:
      return {fmt::format("at most {} {}", limit, row.unit), figures.ours <= limit};
    case Aim::Kind::at_most_above_peer:
      return {fmt::format("at most {} {} more", limit, row.unit), figures.ours - figures.peer <= limit};
    case Aim::Kind::at_most_times_peer:
      return {fmt::format("at most {} times", limit), figures.ours <= limit * figures.peer};
    case Aim::Kind::at_least_times_peer:
      return {fmt::format("at least {} times", limit), figures.ours >= limit * figures.peer};
  }
  std::unreachable();
}

/// "37.6 ms", "35590 a second"
std::string show(double figure, std::string_view unit) {
  // The precision is chosen before rounding: 37.64 gives "37.6" and 35590.2 gives "35590", but
  // 99.96 gives "100.0".
  return fmt::format("{:.{}f} {}", figure, figure < 100 ? 1 : 0, unit);
}

void run(const Measurement& row) {
  const Figures figures = row.measure();
  const Verdict verdict = judge(row, figures);
  fmt::print("{}: {}\n  {}", row.name, row.work, show(figures.ours, row.unit));
  // Without a peer there's no ratio, which would divide by 0.
  if (!row.peer.empty())
    fmt::print("; {}: {}; ratio {:.2f}", row.peer, show(figures.peer, row.unit), figures.ours / figures.peer);
  fmt::print("; aim: {}{}\n", verdict.aim, verdict.reached ? "" : " - MISSED");
  // Shows each result as soon as it's there, even through a pipe, as the next measurement may take
  // long.
  std::fflush(stdout);
}

}  // namespace

// Copies the row, but its texts are views, so they must last as long as the program, as literals
// do.
Registration::Registration(const Measurement& measurement) {
  measurements().push_back(measurement);
}

namespace {

// Takes the figures by value because it reorders them. There must be at least one. Of an even
// number it takes the upper of the two in the middle: 1, 2, 3, 4 gives 3.
double middle_of(std::vector<double> figures) {
  std::ranges::nth_element(figures, figures.begin() + figures.size() / 2);
  return figures[figures.size() / 2];
}

}  // namespace

double median(int runs, const std::function<double()>& measure) {
  std::vector<double> figures(runs);
  std::ranges::generate(figures, measure);
  return middle_of(std::move(figures));
}

Figures medians(int runs, const std::function<double()>& ours, const std::function<double()>& peer) {
  std::vector<double> our_figures, peer_figures;
  for (int run = 0; run < runs; ++run) {
    our_figures.push_back(ours());
    peer_figures.push_back(peer());
  }
  return {.ours = middle_of(std::move(our_figures)), .peer = middle_of(std::move(peer_figures))};
}

double Stopwatch::milliseconds() const {
  return std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - start_).count();
}

double processor_time(int process) {
  const std::string status = read_file(fmt::format("/proc/{}/stat", process)).value();
  // The process's name stands in parentheses and may itself hold spaces or parentheses, so
  // counting starts after the last one. The state is then field 0, and fields 11 and 12 are the
  // time in user mode and in the kernel.
  const auto fields = split(std::string_view(status).substr(status.rfind(')') + 2), ' ');
  const auto ticks = parse_unsigned(fields[11]).value() + parse_unsigned(fields[12]).value();
  // Ticks become milliseconds: 250 ticks at 100 a second are 2,500.
  return 1000.0 * static_cast<double>(ticks) / static_cast<double>(sysconf(_SC_CLK_TCK));
}

double memory_of(int process, std::string_view kind) {
  const std::string status = read_file(fmt::format("/proc/{}/status", process)).value();
  // Skips the name and its colon; stod passes over the blanks and stops before the unit. The
  // kernel gives kB, so "VmRSS: 20480 kB" becomes 20.
  return std::stod(status.substr(status.find(kind) + kind.size() + 1)) / 1024;
}

std::string output_of(const std::string& program, const std::vector<std::string>& arguments) {
  const auto result = run_process({.program = program, .arguments = arguments}, {}, CancelToken::none());
  if (!result) throw std::runtime_error(result.error().message);
  // A program that started but failed counts as an error too, with what it wrote to its error
  // stream as the reason.
  if (result->exit_code != 0) throw std::runtime_error(program + " fails: " + result->errors);
  return result->output;
}

std::string built_program(std::string_view name) {
  return join_path(parent_path(absolute_normalized_path("/proc/self/exe")), name);
}

}  // namespace corvid::bench

int main(int argument_count, char** arguments) {
  using namespace corvid::bench;
  const std::vector<std::string_view> names(arguments + 1, arguments + argument_count);
  // The rows came in whatever order the files were initialized, so sorting by name gives every run
  // the same order.
  std::ranges::sort(measurements(), {}, &Measurement::name);
  for (const Measurement& row : measurements())
    if (names.empty() || std::ranges::count(names, row.name) > 0) run(row);
}
