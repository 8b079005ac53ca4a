/*
 * Looks up a raw entry's type; the view mustn't outlive the entry's JSON.
 */
#include "harness/session/entry.h"

namespace corvid {

std::string_view RawEntry::type() const {
  return string_member(value, "type").value_or("raw");
}

}  // namespace corvid
