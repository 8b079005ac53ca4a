// Word documents as pages.
#pragma once

#include <string>

#include "base/result.h"

namespace corvid {

/// An HTML page with the text of a .docx file. It has no scripts and refers to nothing.
Result<std::string> render_docx_preview(const std::string& path);

}  // namespace corvid
