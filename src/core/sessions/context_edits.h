// What people have taken out of a conversation, or put in place of something, after it was said. No model may
// get it again, whichever way stored entries reach one.
#pragma once

#include <map>
#include <string>

#include "base/json.h"

namespace corvid {

class ContextEdits {
 public:
  /// Show it all entries first: edits stand behind what they change.
  void collect(const Json& entry);
  /// The entry as it stands now: itself, or made in `edited`; null when it was taken out.
  const Json* find(const Json& entry, Json& edited) const;

 private:
  std::map<std::string, Json, std::less<>> replacements_;  // by the entry's id; null: nothing
};

}  // namespace corvid
