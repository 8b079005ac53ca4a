// The tool that reads one file: an image, or some lines of a text.
#include "base/text.h"
#include "tools/builtin_tool.h"
#include "tools/image_type.h"
#include "tools/path.h"
#include "tools/truncation.h"

namespace corvid {
namespace {

// Goes with an answer only when the size limits cut it; other answers carry no details.
struct ReadToolDetails {
  std::optional<TruncationResult> truncation;
  static const FieldList fields;
};
constexpr Field read_tool_details_fields[]{field<&ReadToolDetails::truncation>("truncation")};
constexpr FieldList ReadToolDetails::fields = read_tool_details_fields;

constexpr TruncationLimits limits;

// Takes the pieces of a text one after another. Of the lines asked for it keeps what an answer can
// hold, and counts the rest.
class LineWindow {
 public:
  /// Lines count from 0.
  LineWindow(uint64_t first, uint64_t count) : to_skip_(first), to_take_(count) {}

  // Line feeds are counted before anything is cut off, so that the total covers the whole file,
  // also behind the window. With first = 1 and count = 1, the piece "a\nb\n" loses "a\n", then
  // "b\n" is taken and its line feed dropped, which leaves "b".
  void add(std::string_view text) {
    total_line_feeds_ += count_line_feeds(text);
    text.remove_prefix(pass_lines(text, to_skip_));
    if (to_skip_ > 0 || to_take_ == 0) return;
    text = text.substr(0, pass_lines(text, to_take_));
    if (to_take_ == 0) text.remove_suffix(1);  // the end of the last line
    take(text);
  }

  /// An empty text has one line, and one behind its last line feed counts as well.
  uint64_t total_lines() const { return total_line_feeds_ + 1; }
  uint64_t first_line_bytes() const { return first_line_bytes_; }
  TruncationResult truncate() const { return truncate_head(beginning_, size_, limits); }

 private:
  // Goes behind so many line feeds, and takes those it passed off `count`.
  static size_t pass_lines(std::string_view text, uint64_t& count) {
    // Too few line feeds here: the whole piece is passed, and the rest of the count waits for the
    // next one. In "a\nb", a count of 3 drops to 2.
    if (const uint64_t passed = count_line_feeds(text); passed < count) {
      count -= passed;
      return text.size();
    }
    size_t at = 0;
    // The piece has at least `count` line feeds, so find meets one on each turn.
    for (; count > 0; --count) at = text.find('\n', at) + 1;
    return at;
  }

  void take(std::string_view text) {
    std::string mended;
    // Keeps at most one byte more than the limit. That extra byte lets truncate() see that the
    // text went over it. The check also keeps the subtraction below from wrapping.
    if (beginning_.size() <= limits.bytes) {
      // The view then points into `mended`, which therefore has to live until the end of the
      // method.
      if (!is_utf8(text)) text = mended = to_utf8(text);
      beginning_ += text.substr(0, limits.bytes + 1 - beginning_.size());
    }
    // Must come before size_.add(), which would already count a line feed of this piece. A first
    // line spread over several pieces is summed up; npos becomes the size of the piece.
    if (size_.line_feeds == 0) first_line_bytes_ += std::min(text.find('\n'), text.size());
    size_.add(text);
  }

  uint64_t to_skip_;
  uint64_t to_take_;
  uint64_t total_line_feeds_ = 0;
  uint64_t first_line_bytes_ = 0;
  std::string beginning_;
  TextSize size_;
};

// Quoted, if the shell would see more in it than a name.
std::string shell_argument(std::string_view text) {
  constexpr std::string_view plain =
      "abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ0123456789_-./~@+,:=";
  // A name such as "-my log" would be taken for options by the command, "./-my log" isn't.
  std::string argument = text.starts_with('-') ? "./" : "";
  argument += text;
  if (argument.find_first_not_of(plain) == std::string::npos) return argument;
  // An apostrophe can't stand between single quotes, so the quotes are closed, an escaped one is
  // put in, and they are opened again: it's becomes 'it'\''s'.
  return "'" + replace_all(std::move(argument), "'", R"('\'')") + "'";
}

// `start` counts lines from 0, while the notes and the offsets they suggest count from 1. The
// limits on size are looked at before the limit that the caller asked for.
AgentToolResult show(const ReadInput& input, uint64_t start, const LineWindow& window) {
  const TruncationResult kept = window.truncate();
  const uint64_t total = window.total_lines();
  // Not even one line fits, so a higher offset wouldn't help to see it; the answer names a command
  // that shows its beginning.
  if (kept.first_line_exceeds_limit) {
    const std::string text =
        fmt::format("[Line {} is {}, exceeds {} limit. Use bash: sed -n '{}p' {} | head -c {}]", start + 1,
                    format_size(window.first_line_bytes()), format_size(limits.bytes), start + 1,
                    shell_argument(input.path), limits.bytes);
    return text_result(text, to_json(ReadToolDetails{kept}));
  }
  if (kept.truncated) {
    const std::string reason =
        kept.truncated_by == TruncatedBy::lines ? "" : fmt::format(" ({} limit)", format_size(limits.bytes));
    const uint64_t end = start + kept.output_lines;
    const std::string text = fmt::format("{}\n\n[Showing lines {}-{} of {}{}. Use offset={} to continue.]",
                                         kept.content, start + 1, end, total, reason, end + 1);
    return text_result(text, to_json(ReadToolDetails{kept}));
  }
  // For offset 2 and limit 1 in a file of 3 lines, start is 1 and end 2: one more line, to be read
  // from offset 3. Without a limit, end isn't used.
  const uint64_t end = start + input.limit.value_or(0);
  if (!input.limit || end >= total) return text_result(kept.content);
  return text_result(fmt::format("{}\n\n[{} more lines in file. Use offset={} to continue.]", kept.content,
                                 total - end, end + 1));
}

AgentToolOutcome read_text(const ReadInput& input, const OpenFile& file, const std::string& path,
                           const CancelToken& cancel) {
  // Offsets 0 and 1 both mean the first line.
  const uint64_t start = std::max(input.offset.value_or(1), 1u) - 1;
  LineWindow window(start, input.limit ? *input.limit : UINT64_MAX);
  std::string buffer(1 << 20, '\0');
  for (uint64_t offset = 0;;) {
    if (cancel.cancelled()) return fail_aborted(path);
    const size_t size = TRY(at_path(read_at(file.descriptor, offset, buffer), path));
    std::string_view text(buffer.data(), size);
    // A character cut off here is read again with the next piece.
    if (size == buffer.size()) text.remove_suffix(unfinished_char_size(text));
    window.add(text);
    // A piece that doesn't fill the buffer is taken as the last. If the file ends exactly with a
    // full buffer, one more read gives 0 bytes and ends the loop.
    if (size < buffer.size()) break;
    // Moves on by what was added, not by what was read, so that the bytes of a cut character come
    // again.
    offset += text.size();
  }
  // The number of lines is known only after reading everything. An empty file has one line, so
  // offset 1 is still valid there.
  if (start >= window.total_lines())
    return tool_failure(fmt::format("Offset {} is beyond end of file ({} lines total)",
                                    input.offset.value_or(1), window.total_lines()));
  return show(input, start, window);
}

/// No text that a person would read. Old encodings, UTF-16 and logs with colours are; so may be whatever is
/// short.
bool is_binary(std::string_view beginning) {
  constexpr size_t long_enough = 4096;
  constexpr std::string_view marks[] = {byte_order_mark, "\xFF\xFE", "\xFE\xFF"};
  const auto starts_with = [&](std::string_view mark) { return beginning.starts_with(mark); };
  // The marks have to be looked at before the zeros below, because UTF-16 text is full of zero
  // bytes.
  if (beginning.size() < long_enough || std::ranges::any_of(marks, starts_with)) return false;
  return beginning.contains('\0') || beginning.starts_with("%PDF-");
}

AgentToolResult show_image(std::string_view type, std::string_view bytes) {
  if (type == "image/bmp")
    return text_result(
        "Read image file [image/bmp]\n"
        "[Image omitted: configure an imageProcessor to convert BMP images.]");
  AgentToolResult result = text_result(fmt::format("Read image file [{}]", type));
  result.content.push_back(ImageContent{.data = base64_encode(bytes), .mime_type = std::string(type)});
  return result;
}

AgentToolOutcome run_read(const ExecutionToolContext& context, const Json& arguments,
                          const CancelToken& cancel, const ToolUpdateSink&) {
  const ReadInput input = TRY(decode_tool_input<ReadInput>("read", arguments));
  const std::string path = TRY(resolve_tool_path(*context.env, input.path, cancel));
  const OpenFile file = TRY(context.env->open_file(path, cancel));
  // Larger than the 4096 bytes below which is_binary() doesn't judge.
  char beginning[8192];
  const size_t size = TRY(at_path(read_at(file.descriptor, 0, beginning), path));
  // The beginning tells cheaply whether an image is likely, and only then is the whole file read.
  // All of its bytes decide; if they say no, the file goes on as binary or text.
  if (detect_image_mime({beginning, size})) {
    const std::string bytes = TRY(at_path(read_file(file, usual_read_limit, cancel), path));
    if (const auto type = detect_image_mime(bytes)) return show_image(*type, bytes);
  }
  // Comes after the images, which would pass for binary files because of their zero bytes.
  if (is_binary({beginning, size}))
    return text_result(fmt::format("[Binary file, {}. Use bash to look into it.]", format_size(file.size)));
  return read_text(input, file, path, cancel);
}

constexpr std::string_view guidelines[] = {"Use read to examine files instead of cat or sed."};

}  // namespace

const BuiltinTool read_tool{
    .name = "read",
    .description =
        "Read the contents of a file. Supports text files and images (jpg, png, gif, webp, bmp). Images are "
        "sent as attachments. For text files, output is truncated to 2000 lines or 50KB (whichever is hit "
        "first). Use offset/limit for large files. When you need the full file, continue with offset until "
        "complete.",
    .parameters = tool_input_schema<ReadInput>,
    .reach = ToolReach::Kind::looks_at_files,
    .constrained = true,
    .summary = "Read file contents",
    .guidelines = guidelines,
    .run = run_read,
};

}  // namespace corvid
