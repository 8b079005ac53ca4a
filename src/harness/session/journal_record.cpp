/*
 * Finds the operation that a record belongs to, choosing at compile time by the form of `run_id`
 * in its content.
 */
#include "harness/session/journal_record.h"

namespace corvid {

const std::string* JournalRecord::run_id() const {
  return std::visit(
      [&](const auto& record) -> const std::string* {
        // The optional form is tested first, since it would meet the second test as well.
        if constexpr (requires { record.run_id.has_value(); })
          return record.run_id ? &*record.run_id : nullptr;
        else if constexpr (requires { record.run_id; })
          return &record.run_id;
        else
          return &id;
      },
      content);
}

}  // namespace corvid
