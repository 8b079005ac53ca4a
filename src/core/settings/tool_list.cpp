#include "core/settings/tool_list.h"

#include <algorithm>

namespace corvid {
namespace {

const std::vector<std::string> default_tools{"read", "bash", "edit", "write"};

bool is_change(const std::string& entry) {
  return entry.size() > 1 && (entry[0] == '+' || entry[0] == '-');
}

}  // namespace

std::vector<std::string> resolve_tool_list(const std::optional<std::vector<std::string>>& entries) {
  if (!entries) return default_tools;
  std::vector<std::string> tools;
  std::ranges::remove_copy_if(*entries, std::back_inserter(tools), is_change);
  if (tools.empty() && !entries->empty()) tools = default_tools;
  for (const auto& entry : *entries) {
    if (!is_change(entry)) continue;
    const auto place = std::ranges::find(tools, entry.substr(1));
    if (entry[0] == '+' && place == tools.end()) tools.push_back(entry.substr(1));
    if (entry[0] == '-' && place != tools.end()) tools.erase(place);
  }
  return tools;
}

}  // namespace corvid
