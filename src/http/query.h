// Reads the query of a request into a record, declared as for JSON:
//
//   struct FilesQuery {
//     std::optional<std::string> type;
//     std::optional<uint64_t> offset;
//     static const FieldList fields;
//   };
//
// Members are optional texts, uint32_t or uint64_t. Unknown keys are skipped, repeated ones refused.
#pragma once

#include "base/record.h"
#include "http/refusal.h"

namespace corvid::http {

namespace query_detail {
Result<void, Refusal> read(std::string_view query, std::span<const Field> fields, void* record);
}

/// Refusals have status 400. Several routes can share a record of which each has its `fields`.
template <class T>
Result<T, Refusal> read_query(const Request& request, std::span<const Field> fields) {
  T record{};
  auto result = query_detail::read(request.query, fields, &record);
  if (!result) return std::unexpected(std::move(result).error());
  return record;
}
template <Record T>
Result<T, Refusal> read_query(const Request& request) {
  return read_query<T>(request, T::fields);
}

}  // namespace corvid::http
