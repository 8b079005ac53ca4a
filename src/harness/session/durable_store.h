// Sessions that live in a file of the sessions directory.
#pragma once

#include <string>

#include "harness/session/reader.h"
#include "harness/session/storage.h"

namespace corvid {

/// Opens an existing session. Its entries, names and labels come from the file, and new ones are in
/// it before they count. Keep one storage for each file: it must be the only writer. `read_to` gets how far
/// the file was read.
Result<SessionHandle> open_durable_session_store(const std::string& sessions_dir,
                                                 const std::string& session_id,
                                                 SessionBookmark* read_to = nullptr);

/// Whether others have written entries behind `read_to` that the storage doesn't know. Without any, that goes
/// on to the file's end.
bool has_foreign_entries(const SessionStorage& session, const std::string& file, SessionBookmark& read_to);

}  // namespace corvid
