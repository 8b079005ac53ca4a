// Texts of any length, shown page by page.
#pragma once

#include <string>

#include "base/record.h"
#include "base/result.h"

namespace corvid {

struct TextPreview {
  std::string content;
  uint64_t next_offset = 0;  // where the next page begins; the file's size behind the last
  bool truncated = false;    // more follows
  bool binary = false;       // then there is no content
  std::string language;
  uint64_t size = 0;
  std::string mtime;
  static const FieldList fields;
};
/// At most 256 KiB of the file from a byte on, which should be the next offset of another page. Characters
/// stay whole, and what is no text becomes U+FFFD.
Result<TextPreview> read_text_preview(const std::string& path, uint64_t offset);

}  // namespace corvid
