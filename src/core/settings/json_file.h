// JSON files that people edit by hand and other programs change as well: settings, credentials,
// models, trust, MCP servers.
//
// Reading is lenient: a byte-order mark, comments and trailing commas are fine. Every change goes
// through change_json_file, which writes the file anew, so comments don't survive it.
#pragma once

#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/cancel.h"
#include "base/json.h"
#include "os/file_lock.h"

namespace corvid {

/// Reads one value leniently; may give other values than objects. Errors name line and column.
Result<Json> parse_json_object_text(std::string_view text);
/// Reads plain JSON, which may begin with a byte-order mark.
Result<Json> parse_json_value_text(std::string_view text);

/// A file's value; nothing when it is missing, unreadable or damaged.
std::optional<Json> read_json_object_file(const std::string& path);

/// The texts in a list that people wrote, without what else it holds; nothing when it is no list.
std::optional<std::vector<std::string>> text_elements(const Json* list);

/// Replaces a file in one step. A new one may be read by its owner only, since most of these
/// files can hold secrets.
Result<> write_json_object_file(const std::string& path, const Json& value);

struct JsonChangeOptions {
  bool plain_json = false;    // a file with comments, which a change would lose, is damaged
  bool write_always = false;  // even if nothing changed
  bool create = false;        // the same where there is no file
  FileLockOptions lock = {};
};

/// Changes one object in a file that others may change at the same time: locks it, reads it,
/// calls `change` and writes the outcome, which is returned. A missing file is an empty object.
/// A file that can't be read, is damaged or holds no object is an error that names it, and so is
/// an error of `change`; nothing is written then, nor as a rule when nothing changed. `change` runs
/// under the lock, so it must be quick, and must not change the same file again.
Result<JsonObject> change_json_file(const std::string& path,
                                    const std::function<Result<>(JsonObject&)>& change,
                                    const JsonChangeOptions& options = {},
                                    const CancelToken& cancel = CancelToken::none());

}  // namespace corvid
