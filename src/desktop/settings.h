// desktop.toml: the port that the server is started on. Whoever changes it by hand finds it at the next
// start.
#pragma once

#include <cstdint>
#include <string>

#include "base/result.h"

namespace corvid::desktop {

constexpr uint16_t usual_port = 30151;
/// What the system knows the program by.
constexpr const char* identifier = "app.corvid.Corvid";

struct DesktopSettings {
  uint16_t port = usual_port;
  bool complete = false;  // the file is sound and names a port; otherwise it is to be written again
};

/// Never fails: what can't be read counts as missing.
DesktopSettings read_desktop_config(const std::string& data_directory);
/// Replaces the file.
Result<> write_desktop_config(const std::string& data_directory, uint16_t port);

/// Where the program keeps its files; fails when there is no home directory.
Result<std::string> data_directory();

/// Adds a line to desktop.log, the program's notes about itself. Lost when it can't be written.
void append_desktop_log(const std::string& data_directory, std::string_view line);

}  // namespace corvid::desktop
