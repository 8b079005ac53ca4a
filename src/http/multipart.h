// Forms with files, as browsers send them: multipart/form-data.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "http/refusal.h"

namespace corvid::http {

struct FormPart {
  std::string name;
  std::optional<std::string> file_name;
  std::string_view content;  // lies in the request's body
  bool cut_off = false;      // the form ended inside it
};

/// The parts in their order. Refused with status 400 when the request holds no form, or one that breaks off
/// between two parts.
Result<std::vector<FormPart>, Refusal> read_form(const Request& request);

}  // namespace corvid::http
