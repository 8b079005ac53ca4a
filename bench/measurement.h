// Measurements beside a peer: the same work on the same data in the same run.
//
// To add one, copy a file that has one: its `Registration` puts it among what ./dev bench measures.
// Programs that only serve as peers stand in peers/, one file each.
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

namespace corvid::bench {

struct Figures {
  double ours = 0;
  double peer = 0;  // stays 0 where there is none
};

/// What our figure may be.
struct Aim {
  enum class Kind : uint8_t { at_most, at_most_above_peer, at_most_times_peer, at_least_times_peer };
  Kind kind;
  double limit;
};

struct Measurement {
  std::string_view name;  // to choose it on the command line
  std::string_view work;
  std::string_view unit;
  std::string_view peer;  // empty: nothing to compare with
  Aim aim;
  Figures (*measure)();
};

struct Registration {
  explicit Registration(const Measurement& measurement);
};

/// The middle one of several runs: a busy moment doesn't count.
double median(int runs, const std::function<double()>& measure);
/// The same for both sides, in turns, so that it hits both.
Figures medians(int runs, const std::function<double()>& ours, const std::function<double()>& peer);

class Stopwatch {
 public:
  double milliseconds() const;

 private:
  const std::chrono::steady_clock::time_point start_ = std::chrono::steady_clock::now();
};

/// What a process has used so far, in milliseconds.
double processor_time(int process);
/// A number of /proc/PID/status, such as "VmRSS", in MiB.
double memory_of(int process, std::string_view kind);

/// What a program prints. Throws when it fails.
std::string output_of(const std::string& program, const std::vector<std::string>& arguments = {});

/// The path of a program that the build has made, such as one of peers/.
std::string built_program(std::string_view name);

}  // namespace corvid::bench
