/*
 * Gathers the context_edit entries of a session and applies them when an entry is looked up,
 * leaving the stored entries as they are.
 */
#include "core/sessions/context_edits.h"

namespace corvid {

// A later edit of the same target replaces the earlier one.
void ContextEdits::collect(const Json& entry) {
  if (string_member(entry, "type") != "context_edit") return;
  if (const auto target = string_member(entry, "targetId"))
    replacements_.insert_or_assign(std::string(*target),
                                   Json(member_or_null(entry, "replacement"), boost::json::storage_ptr()));
}

// Gives the entry itself if unedited, null if its replacement is null, else `edited`, which must
// outlive the pointer.
const Json* ContextEdits::find(const Json& entry, Json& edited) const {
  const auto edit = replacements_.find(string_member(entry, "id").value_or(""));
  if (edit == replacements_.end()) return &entry;
  if (edit->second.is_null()) return nullptr;
  edited = Json(entry, boost::json::storage_ptr());
  Json* message = edited.get_object().if_contains("message");
  const Json* content = find_member(edit->second, "content");
  if (message && message->is_object() && content) message->get_object()["content"] = *content;
  return &edited;
}

}  // namespace corvid
