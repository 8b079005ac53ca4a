/*
 * Describes the tools' arguments and makes JSON schemas from the descriptions. For each input type
 * a table ties members to their JSON keys and to a text. schema() begins the object, add_record()
 * fills in its properties and required keys, and property() looks up the JSON type by the field's
 * codec. Apart from that, invalid_input() words the error for arguments that can't be read.
 */
#include "tools/inputs.h"

#include <set>

namespace corvid {

const std::string_view ReadInput::description =
    "Input for the read tool. Mirrors the engine's `ReadToolInput` type. `offset` is 1-indexed.";
// Key and text go into the schema as they stand, so a changed word here changes what the schema
// tells its reader. Whether a field is required isn't said here: it follows from the codec of the
// member's type.
constexpr Field read_input_fields[]{
    field<&ReadInput::path>("path", "Path to the file to read (relative or absolute)."),
    field<&ReadInput::offset>("offset", "Line number to start reading from (1-indexed)."),
    field<&ReadInput::limit>("limit", "Maximum number of lines to read."),
};
constexpr FieldList ReadInput::fields = read_input_fields;

const std::string_view BashInput::description =
    "Input for the bash tool. Mirrors the engine's `BashToolInput` type. `timeout` is in seconds.";
constexpr Field bash_input_fields[]{
    field<&BashInput::command>("command", "Bash command to execute."),
    field<&BashInput::timeout>(
        "timeout", "Timeout in seconds (optional; uses the host default, otherwise 120 seconds)."),
};
constexpr FieldList BashInput::fields = bash_input_fields;

const std::string_view ReplaceEditJson::description =
    "One edit as the schema shows it, with the camel-case keys of the engine's wire contract.";
// The keys differ from the members' names: `oldText` in the schema is old_text in the code. That
// the text must be unique and must not overlap is said in words alone, as the schema made below
// has no keyword for it.
constexpr Field replace_edit_json_fields[]{
    field<&ReplaceEditJson::old_text>(
        "oldText",
        "Exact text for one targeted replacement. Must be unique in the original file and must not overlap "
        "with any other edit's `oldText` in the same call."),
    field<&ReplaceEditJson::new_text>("newText", "Replacement text for this targeted edit."),
};
constexpr FieldList ReplaceEditJson::fields = replace_edit_json_fields;

const std::string_view EditInput::description =
    "Input for the edit tool. Mirrors the engine's `EditToolInput` type.";
constexpr Field edit_input_fields[]{
    field<&EditInput::path>("path", "Path to the file to edit (relative or absolute)."),
    field<&EditInput::edits>("edits", "One or more targeted replacements."),
};
constexpr FieldList EditInput::fields = edit_input_fields;

const std::string_view WriteInput::description =
    "Input for the write tool. Mirrors the engine's `WriteToolInput` type.";
constexpr Field write_input_fields[]{
    field<&WriteInput::path>("path", "Path to the file to write (relative or absolute)."),
    field<&WriteInput::content>("content", "Content to write to the file."),
};
constexpr FieldList WriteInput::fields = write_input_fields;

const std::string_view GrepInput::description =
    "Input for the grep tool. Mirrors the engine's `GrepToolInput` type. Keys are camel case to match the "
    "engine's wire schema, so that `ignoreCase` lines up with what the model emits.";
// The defaults are named here only for the reader; in the schema an optional field's "default" is
// null. The values themselves are set in grep.cpp, where read_query() takes 100 for a missing
// limit, 0 for the context and false for both flags, so the two places have to change together.
constexpr Field grep_input_fields[]{
    field<&GrepInput::pattern>("pattern", "Search pattern (regex or literal string)."),
    field<&GrepInput::path>("path", "Directory or file to search (default: current directory)."),
    field<&GrepInput::glob>("glob", "Filter files by glob pattern, e.g. `*.ts` or `**/*.spec.ts`."),
    field<&GrepInput::ignore_case>("ignoreCase", "Case-insensitive search (default false)."),
    field<&GrepInput::literal>("literal",
                               "Treat pattern as a literal string instead of regex (default false)."),
    field<&GrepInput::context>("context", "Number of lines to show before and after each match (default 0)."),
    field<&GrepInput::limit>("limit", "Maximum number of matches to return (default 100)."),
};
constexpr FieldList GrepInput::fields = grep_input_fields;

const std::string_view FindInput::description =
    "Input for the find tool. Mirrors the engine's `FindToolInput` type.";
// The defaults in these texts repeat those of run_find(), which takes "." for a missing path and
// 1000 for a missing limit.
constexpr Field find_input_fields[]{
    field<&FindInput::pattern>("pattern",
                               "Glob pattern to match files, e.g. `*.ts`, `**/*.json`, `src/**/*.spec.ts`."),
    field<&FindInput::path>("path", "Directory to search in (default: current directory)."),
    field<&FindInput::limit>("limit", "Maximum number of results (default 1000)."),
};
constexpr FieldList FindInput::fields = find_input_fields;

const std::string_view LsInput::description =
    "Input for the ls tool. Mirrors the engine's `LsToolInput` type.";
constexpr Field ls_input_fields[]{
    field<&LsInput::path>("path", "Directory to list (default: current directory)."),
    field<&LsInput::limit>("limit", "Maximum number of entries to return (default 500)."),
};
constexpr FieldList LsInput::fields = ls_input_fields;

namespace inputs_detail {
namespace {

using record_detail::codec_of;

// The JSON type for each C++ type that a field may have, found by the address of its codec. A
// field of a new type needs a row here before property() can describe it. Optional types allow
// null as well, to agree with the null that property() sets as their default.
constexpr std::pair<const Codec*, std::string_view> types[] = {
    {codec_of<std::string>, R"({"type":"string"})"},
    {codec_of<std::optional<std::string>>, R"({"type":["string","null"]})"},
    {codec_of<std::optional<uint32_t>>, R"({"type":["integer","null"],"format":"uint32","minimum":0.0})"},
    {codec_of<std::optional<bool>>, R"({"type":["boolean","null"]})"},
    {codec_of<std::optional<double>>, R"({"type":["number","null"],"format":"double"})"},
    {codec_of<std::vector<ReplaceEditJson>>,
     R"({"type":"array","items":{"$ref":"#/definitions/ReplaceEditJson"}})"},
};

// An optional uint32_t such as a limit gets its description, "default": null, and then the row's
// members: the type integer or null, the format and the minimum.
JsonObject property(const Field& field) {
  JsonObject schema{{"description", field.description}};
  if (field.codec->optional) schema["default"] = nullptr;
  const auto type = std::ranges::find(types, field.codec, &std::pair<const Codec*, std::string_view>::first);
  const Json members = parse_json(type->second).value();
  // emplace() doesn't replace a key that is there already, so a "description" or "default" in a
  // row would have no effect on one set above.
  for (const auto& member : members.get_object()) schema.emplace(member.key(), member.value());
  return schema;
}

// Fills `schema` in place and leaves its other keys alone, so it serves both the whole input and
// the edit nested in its definitions.
void add_record(JsonObject& schema, std::string_view description, std::span<const Field> fields) {
  // A set, so the required keys come out in alphabetical order, whatever the order of the fields:
  // "content" before "path", though `path` is declared first.
  std::set<std::string_view> required;
  JsonObject properties;
  for (const Field& field : fields) {
    if (!field.codec->optional) required.insert(field.key);
    properties.emplace(field.key, property(field));
  }
  schema["description"] = description;
  schema["type"] = "object";
  // When all fields are optional, the key is left out instead of holding an empty list.
  if (!required.empty()) schema["required"] = JsonArray(required.begin(), required.end());
  schema["properties"] = std::move(properties);
}

}  // namespace

Json schema(std::string_view name, std::string_view description, std::span<const Field> fields) {
  JsonObject schema{{"$schema", "http://json-schema.org/draft-07/schema#"}, {"title", name}};
  add_record(schema, description, fields);
  // The row for this codec only refers to "#/definitions/ReplaceEditJson". An input with such a
  // field therefore needs the definition in the same schema, and the others do without it.
  constexpr const Codec* edits = codec_of<std::vector<ReplaceEditJson>>;
  if (std::ranges::find(fields, edits, &Field::codec) != fields.end()) {
    JsonObject edit;
    add_record(edit, ReplaceEditJson::description, ReplaceEditJson::fields);
    // The name has to be the one at the end of the "$ref" in `types`, or the reference leads
    // nowhere.
    schema["definitions"] = JsonObject{{"ReplaceEditJson", std::move(edit)}};
  }
  return schema;
}

AgentLoopError invalid_input(std::string_view tool, std::string_view reason) {
  // The reader tells where in the arguments it stopped; the model gets the reason alone.
  const size_t begin = std::min(reason.find("missing field `"), reason.find("invalid "));
  // The phrase that comes first is where the reason begins. For the tool "read", a reason such as
  // "at 3: missing field `path`" becomes "read input invalid: missing field `path`".
  return {AgentLoopErrorKind::validation, fmt::format("{} input invalid: {}", tool, reason.substr(begin))};
}

}  // namespace inputs_detail
}  // namespace corvid
