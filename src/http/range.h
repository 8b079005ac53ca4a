// Byte ranges: a player that seeks, or a download that goes on, asks for a part of an answer.
#pragma once

#include "http/message.h"

namespace corvid::http {

/// Cuts a whole answer, a text or a file, down to the one range that the request asks for: status
/// 206, or 416 when it holds no such range. Without a request for a range the answer stays whole.
Response answer_range(const Request& request, Response whole);

}  // namespace corvid::http
