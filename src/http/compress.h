// Gzip for answers, where the client takes it and it is likely to help.
#pragma once

#include <string>
#include <string_view>

#include "http/message.h"

namespace corvid::http {

/// The build uses it too, for the files in the program.
std::string gzip(std::string_view bytes);

/// Whether the client takes gzip, and likes it no less than plain bytes.
bool accepts_gzip(const Request& request);

/// Compresses an answer in place, or leaves it as it is: pictures, event streams, short answers,
/// parts of files, and what is encoded already. What a handler streams still arrives at once.
void compress(const Request& request, Response& response);

}  // namespace corvid::http
