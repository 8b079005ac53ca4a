// Sessions that live in a file of the sessions directory.
#pragma once

#include <string>

#include "harness/session/storage.h"

namespace corvid {

/// Opens an existing session. Its entries, names and labels come from the file, and new ones are in
/// it before they count. Keep one storage for each file: it must be the only writer.
Result<SessionHandle> open_durable_session_store(const std::string& sessions_dir,
                                                 const std::string& session_id);

}  // namespace corvid
