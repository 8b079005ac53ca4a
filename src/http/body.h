// Reads the JSON body of a request into a record. A route needs one line:
//
//   const auto body = TRY_OR_ANSWER(http::read_body<MoveBody>(request));
//
// A route that answers refusals in a form of its own makes it from the Refusal.
#pragma once

#include <span>

#include "base/record.h"
#include "http/refusal.h"

namespace corvid::http {

namespace body_detail {
Result<void, Refusal> read(const Request& request, const Codec& codec, std::span<const Field> fields,
                           void* value);
}

/// Refusals have status 415 without a JSON content type, 400 for what is no JSON, and 422 for JSON
/// of another form, where a field given twice counts too.
template <class T>
Result<T, Refusal> read_body(const Request& request) {
  std::span<const Field> fields;
  if constexpr (Record<T>) fields = T::fields;
  T value{};
  auto result = body_detail::read(request, *record_detail::codec_of<T>, fields, &value);
  if (!result) return std::unexpected(std::move(result).error());
  return value;
}

}  // namespace corvid::http
