// The program's version, as the command line, the API and requests to services report it.
#pragma once

namespace corvid {

inline constexpr const char* version = "0.6.0";

}  // namespace corvid
