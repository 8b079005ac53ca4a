// The tool that replaces texts in a file.
#include "base/text.h"
#include "tools/builtin_tool.h"
#include "tools/edit_match.h"
#include "tools/file_mutation_queue.h"
#include "tools/line_diff.h"
#include "tools/path.h"

namespace corvid {
namespace {

// The size check in describe() counts with the same number as the diff and the patch, so it
// measures what they would show.
constexpr size_t context_lines = 4;
// A larger change isn't shown: its text would stand in the conversation several times over.
constexpr size_t most_shown_bytes = 4 << 20;

// Goes with a successful result for display. describe() gives null in its place when there is no
// diff or it is too large.
struct EditToolDetails {
  std::string diff;
  std::string patch;
  // Counted from 1: a change that begins at index 0 of the new lines gives 1.
  std::optional<uint64_t> first_changed_line;
  static const FieldList fields;
};
constexpr Field edit_tool_details_fields[]{
    field<&EditToolDetails::diff>("diff"),
    field<&EditToolDetails::patch>("patch"),
    field<&EditToolDetails::first_changed_line>("first_changed_line"),
};
constexpr FieldList EditToolDetails::fields = edit_tool_details_fields;

// Is asked of values of any kind, also lists and strings, before their type is known.
bool is_replacement(const Json& value) {
  return string_member(value, "oldText") && string_member(value, "newText");
}

// Models send a single replacement without its list, or the list as a text.
Json as_edit_list(const Json& edits) {
  // A lone {"oldText": "a", "newText": "b"} becomes a list of one.
  if (is_replacement(edits)) return JsonArray{edits};
  if (!edits.is_string()) return edits;
  const auto parsed = parse_json(edits.get_string());
  // What can't be parsed stays as it came, for the decoding in run_edit() to judge.
  if (!parsed) return edits;
  if (is_replacement(*parsed)) return JsonArray{*parsed};
  // Text that parses to something else, such as "5", stays the text it was.
  return parsed->is_array() ? *parsed : edits;
}

// Brings the arguments into the one form with a list: {"path": "f", "oldText": "a", "newText":
// "b"} becomes {"path": "f", "edits": [{"oldText": "a", "newText": "b"}]}. Arguments that aren't
// an object go back unchanged.
Json prepare_edit(Json arguments) {
  if (!arguments.is_object()) return arguments;
  JsonObject& object = arguments.get_object();
  if (Json* edits = object.if_contains("edits")) *edits = as_edit_list(*edits);
  if (!is_replacement(arguments)) return arguments;
  // A replacement beside the list joins it.
  const Json* edits = object.if_contains("edits");
  // A copy, made before the object changes below, because `edits` points into that object. The
  // pair goes behind the listed edits, which keep their index for messages such as "edits[0]".
  JsonArray list = edits && edits->is_array() ? edits->get_array() : JsonArray();
  list.push_back(JsonObject{{"oldText", object["oldText"]}, {"newText", object["newText"]}});
  object.erase("oldText");
  object.erase("newText");
  object["edits"] = std::move(list);
  return arguments;
}

// With line feeds as the only line breaks.
struct Change {
  // Neither text has the byte order mark, which is put back only in what is written.
  std::string before;
  std::string after;
};

// Reads, edits and writes within one turn. Matching needs line feeds alone, so the mark and the
// file's line breaks are taken off first and restored for writing. Any error before the write
// leaves the file as it was.
FsResult<Change> edit_file(const HarnessEnv& env, const std::string& path, const EditInput& input,
                           const CancelToken& cancel) {
  // Must live until the function returns: another edit that takes its turn for this path could
  // otherwise write between the reading and the writing here, and its change would be lost.
  const FileTurn turn = TRY(take_file_turn(path, cancel));
  auto text = env.read_text_file(path, cancel);
  // Only a directory gets a message of its own, with the path as the model gave it. Other errors
  // pass through the TRY below unchanged.
  if (!text && text.error().kind == ErrorKind::is_directory)
    return std::unexpected(
        FsError{"Could not edit file: " + input.path + ". Path is not a file.", "", ErrorKind::invalid});
  std::string content = TRY(std::move(text));
  const bool marked = content.starts_with(byte_order_mark);
  if (marked) content.erase(0, byte_order_mark.size());
  // Has to come before the line breaks are unified, as the answer would be "\n" for any text
  // afterwards.
  const std::string_view line_break = sniff_line_break(content);
  content = unify_line_breaks(std::move(content));
  std::string edited = TRY(apply_edits(content, input.edits, input.path));
  const std::string mark(marked ? byte_order_mark : "");
  TRY(env.write_file(path, mark + reapply_line_break(edited, line_break), cancel));
  return Change{std::move(content), std::move(edited)};
}

// The file is already written at this point, so a missing diff costs the details but not the
// success.
Json describe(const Change& change, const std::string& path, const CancelToken& cancel) {
  const auto diff = diff_lines(change.before, change.after, cancel);
  // The size is counted before anything is rendered, so a huge change never builds its diff and
  // patch texts.
  if (!diff || count_shown_bytes(*diff, context_lines) > most_shown_bytes) return nullptr;
  // front() needs at least one change. There is one, because apply_edits() refuses a result that
  // equals the content.
  return to_json(EditToolDetails{render_line_diff(*diff, context_lines),
                                 render_patch(*diff, path, context_lines),
                                 diff->changes.front().new_begin + 1});
}

// The resolved path serves the file access, while the messages and the patch name the path as the
// model wrote it.
AgentToolOutcome run_edit(const ExecutionToolContext& context, const Json& arguments,
                          const CancelToken& cancel, const ToolUpdateSink&) {
  const EditInput input = TRY(decode_tool_input<EditInput>("edit", arguments));
  // Without this, apply_edits() would find nothing to do and complain of identical content, which
  // doesn't tell the model what is missing.
  if (input.edits.empty())
    return tool_failure("Edit tool input is invalid. edits must contain at least one replacement.");
  const HarnessEnv& env = *context.env;
  const std::string path = TRY(env.resolve_path(normalize_tool_path_text(input.path), cancel));
  const Change change = TRY(edit_file(env, path, input, cancel));
  return text_result(fmt::format("Successfully replaced {} block(s) in {}.", input.edits.size(), input.path),
                     describe(change, input.path, cancel));
}

constexpr std::string_view guidelines[] = {
    "Use edit for precise changes (edits[].oldText must match exactly)",
    "When changing multiple separate locations in one file, use one edit call with multiple entries in "
    "edits[] instead of multiple edit calls",
    "Each edits[].oldText is matched against the original file, not after earlier edits are applied. Do not "
    "emit overlapping or nested edits. Merge nearby changes into one edit.",
    "Keep edits[].oldText as small as possible while still being unique in the file. Do not pad with large "
    "unchanged regions.",
};

}  // namespace

// `prepare` is there for arguments that don't keep to the schema of EditInput; `run` decodes that
// one form only.
const BuiltinTool edit_tool{
    .name = "edit",
    .description =
        "Edit a single file using exact text replacement. Before editing, use read to inspect the current"
        " target region and copy oldText from that output, preserving whitespace and excluding display "
        "line numbers or truncation markers. If matching fails, read the target region again and rebuild "
        "the edit from the current content before retrying. Every edits[].oldText must match a unique, "
        "non-overlapping region of the original file. Each edit is matched against the same original file"
        " snapshot, not incrementally after earlier edits. Do not include overlapping or nested edits. If"
        " two changes affect the same block or nearby lines, merge them into one edit. Choose enough "
        "surrounding lines from the read output to make each oldText occur exactly once in the entire "
        "file; do not use a repeated statement or short identifier alone. If multiple matches are "
        "reported, use their line numbers and context to expand oldText for the intended location before "
        "retrying. Use camelCase oldText/newText fields.",
    .parameters = tool_input_schema<EditInput>,
    .reach = ToolReach::Kind::changes_file,
    .constrained = true,
    .summary =
        "Make precise file edits with exact text replacement, including multiple disjoint edits in one call",
    .guidelines = guidelines,
    .prepare = prepare_edit,
    .run = run_edit,
};

}  // namespace corvid
