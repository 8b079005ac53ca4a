/*
 * Passes raw bytes to parsers, matchers and filters that work in memory, and joins the tables of
 * all readers into one. Some functions only have to come back; others do a thing in two ways, or
 * write and read again, and let require throw when the results don't agree. Inputs that carry
 * several texts are cut at part_separator. The helpers at the end write files for other readers
 * and load the kept inputs that belong to a reader's name.
 */
#include "readers/readers.h"

#include <stdexcept>

#include "ai/frames.h"
#include "ai/json_parse.h"
#include "ai/providers/sse_reader.h"
#include "ai/schema.h"
#include "base/glob.h"
#include "base/json_scratch.h"
#include "base/json_text.h"
#include "base/pattern.h"
#include "base/text.h"
#include "core/models/external_catalog.h"
#include "core/models/stored_lists.h"
#include "core/resources/ignore_rules.h"
#include "harness/frontmatter.h"
#include "harness/session/engine_message.h"
#include "harness/session/entry_line.h"
#include "harness/session/loose_message.h"
#include "os/file.h"
#include "os/path.h"
#include "tools/control_filter.h"
#include "tools/edit_match.h"
#include "tools/inline_images.h"

namespace corvid::test {
namespace {

// Throws instead of asserting, so that the check holds in every build and the fuzz program can
// store the input and go on.
void require(bool holds, std::string_view what) {
  if (!holds) throw std::logic_error(std::string(what));
}

/// As many parts as are asked for, the missing ones empty.
std::vector<std::string_view> parts_of(std::string_view input, size_t count) {
  std::vector<std::string_view> parts = split(input, part_separator);
  // Only ever lengthens: one part with a count of 2 gets an empty second, while three parts stay
  // three. Callers may use any index below count unchecked.
  parts.resize(std::max(count, parts.size()));
  return parts;
}

void read_json(std::string_view input) {
  const auto value = parse_json(input);
  // Kept between calls, so each parse works with a scratch that earlier inputs have used.
  static JsonScratch scratch;
  const auto quick = scratch.parse(input);
  // Only one of them takes numbers that are too small to be told from zero.
  const bool out_of_range = !value && value.error().message.starts_with("number out of range");
  require(quick.has_value() == value.has_value() || out_of_range, "the two JSON parsers disagree");
  std::vector<std::string> repeated;
  // Asking for the repeated keys must not change whether a text is accepted.
  require(parse_json(input, {.repeated_keys = &repeated}).has_value() == value.has_value(), "repeated keys");
  (void)parse_json(input, {.refuse_repeated_keys = true});
  (void)parse_partial_json(input);
  (void)parse_json_with_escapes(input);
  if (!value) return;
  // quick can be read here without a check: value holds something, so out_of_range is false and
  // the first require has made sure that quick does too.
  require(**quick == *value, "the two JSON parsers read different values");
  // An error never equals a value, so written text that is refused throws as well.
  require(parse_json(write_json(*value)) == *value, "written JSON reads otherwise");
  for (JsonParts parts(input); parts.next();) require(parse_json(parts.value()).has_value(), "JSON parts");
}

void read_session_line(std::string_view input) {
  const auto json = parse_json(input);
  if (!json) return;
  (void)read_message_loosely(*json);
  if (const auto message = message_from_engine_json(*json)) (void)message_to_engine_json(*message);
  const auto entry = entry_from_session_file_json(*json);
  if (!entry) return;
  const auto written = session_entry_to_file_json(*entry);
  // Only asks that the written entry is accepted, not that it equals the first.
  require(written && entry_from_session_file_json(*written), "a written entry can't be read");
}

void read_frontmatter(std::string_view input) {
  (void)parse_frontmatter(input);
}

void read_globs(std::string_view input) {
  // The first part is the pattern and the second the text to try it on: "*.c" and "a.c", say. Both
  // glob styles and Pattern get the same pair.
  const auto parts = parts_of(input, 2);
  for (const GlobStyle style : {GlobStyle::usual, GlobStyle::ignore_file})
    if (const auto glob = Glob::compile(parts[0], style)) (void)glob->matches(to_utf8(parts[1]));
  if (const auto pattern = Pattern::compile(parts[0])) (void)pattern->matches(to_utf8(parts[1]));
}

void read_ignore_rules(std::string_view input) {
  IgnoreRules rules;
  rules.add("/", input);
  // The same rules apply from the root and from a folder below it, so the paths that follow lie
  // outside, at and inside the deeper one.
  rules.add("/a/b", input);
  for (const char* path : {"/", "/a", "/a/b", "/a/b/c", "/a/b/c/d.txt"})
    for (const bool is_folder : {true, false}) (void)rules.ignores(path, is_folder);
}

void read_schema(std::string_view input) {
  const auto parts = parts_of(input, 2);
  const auto schema = parse_json(parts[0]), arguments = parse_json(parts[1]);
  if (schema && arguments) (void)validate_tool_arguments({.name = "t", .parameters = *schema}, *arguments);
}

void read_events(std::string_view input) {
  http::SseParser parser;
  // The separator marks where the stream is cut into pieces, so an event can be spread over
  // several. Complete events are drawn after each piece, and once more after finish, which may
  // release a last one.
  for (const std::string_view part : split(input, part_separator)) {
    parser.add(part);
    while (parser.next_event()) {
    }
  }
  parser.finish();
  while (parser.next_event()) {
  }
}

void read_frames(std::string_view input) {
  std::vector<AssistantMessageFrame> frames;
  // Lines that don't give a frame are left out, so one bad line doesn't keep the others from being
  // replayed.
  for (const std::string_view line : split(input, '\n'))
    if (const auto json = parse_json(line))
      if (auto frame = AssistantMessageFrame::from_json(*json)) frames.push_back(*std::move(frame));
  (void)replay_assistant_frames(frames);
}

void read_model_lists(std::string_view input) {
  const auto json = parse_json(input);
  if (!json) return;
  (void)import_catalog_models(*json);
  for (const char* api : {"openai-completions", "google-generative-ai"})
    (void)parse_model_listing(api, *json);
  // The calls above take any JSON value, but get_object needs an object.
  if (!json->is_object()) return;
  ModelMap models;
  apply_stored_lists(models, json->get_object(), {});
  for (const auto& [key, model] : models) (void)to_provider_model(*model);
}

void read_edits(std::string_view input) {
  const auto parts = parts_of(input, 1);
  std::vector<ReplaceEditJson> edits;
  // The text comes first, then two parts for each edit. Five parts give the edits (1, 2) and (3,
  // 4); with four, the last has no partner and is dropped.
  for (size_t i = 1; i + 1 < parts.size(); i += 2)
    edits.push_back({to_utf8(parts[i]), to_utf8(parts[i + 1])});
  (void)apply_edits(unify_line_breaks(to_utf8(parts[0])), std::move(edits), "file");
}

void read_terminal_output(std::string_view input) {
  // One filter sees all the pieces, so a control sequence may begin in one and end in the next.
  ControlFilter filter;
  const std::string text = to_utf8(input);
  for (const std::string_view part : split(text, part_separator)) (void)filter.filter(part);
}

// The type is always given as image/png, so content that doesn't fit it is tried too.
void read_images(std::string_view input) {
  (void)fit_inline_images({ImageContent{base64_encode(input), "image/png"}}, CancelToken::none());
}

// The fuzz program knows the name "images" and spares that row its length limit, so the two must
// change together.
constexpr Reader rows[] = {
    {"edits", read_edits},
    {"events", read_events},
    {"frames", read_frames},
    {"frontmatter", read_frontmatter},
    {"globs", read_globs},
    {"ignore-rules", read_ignore_rules},
    {"images", read_images},
    {"json", read_json},
    {"model-lists", read_model_lists},
    {"schema", read_schema},
    {"session-line", read_session_line},
    {"terminal-output", read_terminal_output},
};

}  // namespace

const std::span<const Reader> text_readers = rows;

const std::vector<Reader>& all_readers() {
  // Built at the first call and not changed after it, as the fuzz program keeps pointers to the
  // elements.
  static const std::vector<Reader> all = [] {
    std::vector<Reader> readers;
    for (const auto& some : {text_readers, file_readers, request_readers, answer_readers})
      readers.insert(readers.end(), some.begin(), some.end());
    return readers;
  }();
  return all;
}

// Removal comes first because append_file would add to old content. Its failure is ignored, since
// there is often nothing to remove; a failure of the other two steps throws.
void put_file(const std::string& path, std::string_view content) {
  (void)remove_file(path);
  create_folders(parent_path(path)).value();
  append_file(path, content).value();
}

std::vector<std::string> kept_inputs(const Reader& reader) {
  const std::string folder = fmt::format("{}/{}", KEPT_INPUTS, reader.name);
  std::vector<std::string> inputs;
  // A folder that can't be listed counts as empty, but a listed file that can't be read throws.
  for (const FolderEntry& entry : list_folder(folder).value_or(std::vector<FolderEntry>()))
    inputs.push_back(read_file(fmt::format("{}/{}", folder, entry.name)).value());
  return inputs;
}

}  // namespace corvid::test
