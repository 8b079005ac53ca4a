// Answers for requests that a handler can't read, and the short way to give them.
#pragma once

#include <string>
#include <utility>

#include "http/message.h"

namespace corvid::http {

/// Why a query or a body was refused.
struct Refusal {
  int status;
  std::string text;
};

/// What TRY_OR_ANSWER answers for an error. Other types of errors bring an overload of their own.
inline Response answer_for(Refusal refusal) {
  return text_response(refusal.status, std::move(refusal.text));
}
/// An error may be the answer already.
inline Response answer_for(Response answer) {
  return answer;
}

}  // namespace corvid::http

/// In a function that returns a Response: gives the value of a Result, or answers its error.
///   const auto body = TRY_OR_ANSWER(http::read_body<MoveBody>(request));
/// Use it to fill a local variable or alone, as TRY.
#define TRY_OR_ANSWER(...)                               \
  ({                                                     \
    auto try_result_ = (__VA_ARGS__);                    \
    if (!try_result_) [[unlikely]]                       \
      return answer_for(std::move(try_result_).error()); \
    *std::move(try_result_);                             \
  })
