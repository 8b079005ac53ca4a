// The program's version, as the command line and the API report it.
#pragma once

namespace corvid::server {

inline constexpr const char* version = "0.6.0";

}  // namespace corvid::server
