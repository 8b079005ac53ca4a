// Markdown files that may open with data: a block of YAML between two lines of three dashes.
#pragma once

#include <string>
#include <string_view>

#include "base/json.h"

namespace corvid {

struct Frontmatter {
  Json data = JsonObject();  // an object, unless the author wrote something else
  std::string body;          // the text after the block; the whole text when there is none
};

/// Files come from strangers: an error tells what is wrong with the block and where in the file.
/// Values that hold ": " needn't be quoted, though YAML asks for it.
Result<Frontmatter> parse_frontmatter(std::string_view text);

/// A file that reads back as this data and this body. Texts stand plain where that is safe.
std::string write_frontmatter(const JsonObject& data, std::string_view body);

}  // namespace corvid
