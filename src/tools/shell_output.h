// What is kept of a shell command's output: the end of it for the model, and all of it in a file
// once that is longer.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "tools/control_filter.h"
#include "tools/environment.h"
#include "tools/tail_buffer.h"
#include "tools/truncation.h"

namespace corvid {

/// Costs the same memory whatever the command prints. Of a progress bar only its newest state is left: the
/// others would push out what counts.
class ShellOutput {
 public:
  explicit ShellOutput(HarnessEnv& env) : env_(env) {}

  /// For the command's two streams, which come out in the order of their arrival.
  void add_output(std::string_view bytes) { add(output_, errors_, bytes); }
  void add_errors(std::string_view bytes) { add(errors_, output_, bytes); }
  /// To be called when nothing more comes. Completes the file, too.
  void finish();

  /// The end of what came so far.
  TruncationResult tail() const;
  uint64_t last_line_bytes() const { return size_.last_line(); }
  /// Empty as long as there is no file.
  const std::string& full_output_path() const { return path_; }
  /// Why the file doesn't hold everything; empty when it does.
  const std::string& missing() const { return missing_; }

 private:
  struct Stream {
    ControlFilter filter;
    std::string state;     // what stood before the newest return, until it shows whether that wiped it
    std::string line;      // the open one behind it, as long as something may be written over it
    bool is_bar = false;   // something has been, or the line began with a return
    bool is_kept = false;  // its beginning is in the text already
    bool is_state_over() const;
  };
  void add(Stream& stream, Stream& other, std::string_view bytes);
  void write(Stream& stream, std::string_view text);
  void go_back(Stream& stream, std::string_view next);
  void end_line(Stream& stream);
  void keep_line(Stream& stream);
  void keep_state(Stream& stream);
  void keep_apart(const Stream& stream, std::string_view text);
  void keep(std::string_view text);
  void begin_file();
  void write_pending();

  HarnessEnv& env_;
  Stream output_, errors_;
  TailBuffer tail_;
  TextSize size_;

  bool file_wanted_ = false;
  std::string path_;
  std::string pending_;  // what goes into the file next
  uint64_t written_ = 0;
  std::string missing_;
};

}  // namespace corvid
