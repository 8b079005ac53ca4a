// Texts as the editor opens and saves them.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "base/cancel.h"
#include "base/record.h"
#include "base/result.h"

namespace corvid {

struct TextEditRead {
  bool editable = false;
  std::optional<std::string> reason;  // why not: "access", "symlink", "size", "encoding" or "binary"
  std::optional<std::string> text;    // with line feeds only, without byte-order mark
  std::optional<std::string> sha256;  // of the file's bytes: a save names it
  std::optional<uint64_t> size;
  std::optional<std::string> line_ending;  // what most lines end with: "lf" or "crlf"
  std::optional<bool> mixed_line_endings;  // a save makes them all the same
  bool bom = false;
  static const FieldList fields;
};
TextEditRead read_text_for_edit(const std::string& path);

struct SaveResult {
  std::string sha256;
  uint64_t size;
  static const FieldList fields;
};
struct EditWriteError {
  int status;               // of the HTTP answer
  std::string_view reason;  // "missing", "access", "conflict", "size", "invalid" or "symlink"; empty for a
                            // lock that others hold
  std::string message;
  std::optional<std::string> sha256 = {};  // of what is there now, when that is another text
};
/// Puts the text in the file's place if the file still has the digest `expected`, and tells its new one. The
/// file keeps its line ends, byte-order mark, permissions and owner. Others who change files through us, and
/// those who take the file's lock, have their turn before or after.
Result<SaveResult, EditWriteError> save_text_file(const std::string& path, std::string_view text,
                                                  std::string_view expected, const CancelToken& cancel);

}  // namespace corvid
