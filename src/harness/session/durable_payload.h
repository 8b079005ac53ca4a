// What may become part of a conversation: only what its file can hold.
#pragma once

#include "harness/session/entry.h"

namespace corvid {

/// Fails with kind invalid where a number isn't finite. JSON has no form for those; written as null
/// they would turn a sound entry into one that can't be read.
Result<> check_durable_payload(const EntryContent& content);

}  // namespace corvid
