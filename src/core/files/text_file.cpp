#include "core/files/text_file.h"

#include "base/text.h"
#include "core/files/rules.h"
#include "os/file.h"
#include "os/file_lock.h"
#include "os/path.h"
#include "tools/file_mutation_queue.h"

namespace corvid {

constexpr Field text_edit_read_fields[]{
    field<&TextEditRead::editable>("editable"),
    field<&TextEditRead::reason>("reason"),
    field<&TextEditRead::text>("text"),
    field<&TextEditRead::sha256>("sha256"),
    field<&TextEditRead::size>("size"),
    field<&TextEditRead::line_ending>("lineEnding"),
    field<&TextEditRead::mixed_line_endings>("mixedLineEndings"),
    field<&TextEditRead::bom>("bom"),
};
constexpr FieldList TextEditRead::fields = text_edit_read_fields;

constexpr Field save_result_fields[]{field<&SaveResult::sha256>("sha256"), field<&SaveResult::size>("size")};
constexpr FieldList SaveResult::fields = save_result_fields;

namespace {

struct LineEndingCounts {
  size_t crlf = 0, others = 0;

  bool mixed() const { return crlf > 0 && others > 0; }
  std::string_view usual() const { return crlf > others ? "crlf" : "lf"; }
};

LineEndingCounts count_line_endings(std::string_view text) {
  LineEndingCounts counts;
  for (size_t at = text.find_first_of("\r\n"); at != text.npos; at = text.find_first_of("\r\n", at + 1)) {
    const bool is_pair = text.substr(at, 2) == "\r\n";
    ++(is_pair ? counts.crlf : counts.others);
    at += is_pair;
  }
  return counts;
}

TextEditRead refuse_to_edit(std::string_view reason) {
  return {.reason = std::string(reason)};
}

std::unexpected<EditWriteError> refuse_save(int status, std::string_view reason, std::string message) {
  return std::unexpected(EditWriteError{status, reason, std::move(message)});
}

std::unexpected<EditWriteError> file_is_gone() {
  return refuse_save(404, "missing", "The file no longer exists");
}

std::unexpected<EditWriteError> changed_on_disk(std::optional<std::string> sha256 = {}) {
  return std::unexpected(EditWriteError{409, "conflict", "The file changed on disk", std::move(sha256)});
}

// Programs also call other things NAME.lock: the `Gemfile.lock` beside a `Gemfile` locks nothing.
Result<std::optional<FileLockGuard>> lock_unless_taken_by_a_file(const std::string& path,
                                                                 const CancelToken& cancel) {
  const auto entry = link_info(absolute_normalized_path(path) + ".lock");
  if (entry && entry->kind != FileKind::folder) return std::nullopt;
  return std::optional(TRY(acquire_file_lock(path, {}, cancel)));
}

// As it is stored: with the mark and the line ends of what was there.
std::string stored_form(std::string_view text, std::string_view old) {
  std::string content;
  if (skip_prefix(old, byte_order_mark)) content = byte_order_mark;
  if (count_line_endings(old).usual() == "crlf")
    return content += replace_all(std::string(text), "\n", "\r\n");
  return content += text;
}

Result<SaveResult, EditWriteError> save_in_turn(const std::string& path, std::string_view text,
                                                const std::string& expected, const CancelToken& cancel) {
  const auto info = link_info(path);
  if (!info) return file_is_gone();
  if (info->kind == FileKind::link) return refuse_save(400, "symlink", "Refusing to edit a symbolic link");
  if (info->kind != FileKind::file) return refuse_save(400, "access", "Not a regular file");
  if (!refuse_git_in_path(path)) return refuse_save(403, "access", "Refusing to edit .git");
  const auto old = read_file(path);
  if (!old) return refuse_save(500, "access", old.error().message);
  if (std::string digest = sha256_hex(*old); digest != expected) return changed_on_disk(std::move(digest));
  if (old->size() > text_edit_limit) return refuse_save(413, "size", "The file is too large to edit here");

  const std::string content = stored_form(text, *old);
  std::optional<EditWriteError> conflict;
  const auto look_again = [&]() -> Result<> {
    const auto now = link_info(path);
    const auto bytes = now && now->kind == FileKind::file ? read_file(path) : fail("gone");
    std::optional<std::string> digest;
    if (bytes) digest = sha256_hex(*bytes);
    if (digest == expected) return {};
    conflict = changed_on_disk(digest).error();
    return fail("changed");
  };
  const auto written =
      replace_file(path, content, {.temporary = ".nimbo-edit-", .last_look = look_again}, cancel);
  if (conflict) return std::unexpected(*std::move(conflict));
  if (!written) return refuse_save(500, "access", written.error().message);
  return SaveResult{sha256_hex(content), content.size()};
}

}  // namespace

TextEditRead read_text_for_edit(const std::string& path) {
  const auto info = link_info(path);
  if (!info) return refuse_to_edit("access");
  if (info->kind == FileKind::link) return refuse_to_edit("symlink");
  if (info->kind != FileKind::file || !refuse_git_in_path(path)) return refuse_to_edit("access");
  const auto bytes = read_file(path, text_edit_limit);
  if (!bytes) return refuse_to_edit(bytes.error().kind == ErrorKind::too_large ? "size" : "access");
  if (bytes->starts_with("\xFF\xFE") || bytes->starts_with("\xFE\xFF")) return refuse_to_edit("encoding");
  std::string_view text = *bytes;
  const bool has_mark = skip_prefix(text, byte_order_mark);
  if (!is_utf8(text)) return refuse_to_edit("encoding");
  if (text.contains('\0')) return refuse_to_edit("binary");
  const LineEndingCounts endings = count_line_endings(text);
  return {.editable = true,
          .text = unify_line_breaks(std::string(text)),
          .sha256 = sha256_hex(*bytes),
          .size = bytes->size(),
          .line_ending = std::string(endings.usual()),
          .mixed_line_endings = endings.mixed(),
          .bom = has_mark};
}

Result<SaveResult, EditWriteError> save_text_file(const std::string& path, std::string_view text,
                                                  std::string_view expected, const CancelToken& cancel) {
  if (text.contains('\r')) return refuse_save(400, "invalid", "Text must use LF line breaks");
  if (text.size() > text_edit_limit) return refuse_save(413, "size", "Text is too large to save here");
  // The lock would bring the folders back that have gone with it.
  if (!link_info(path)) return file_is_gone();
  const auto turn = take_file_turn(path, cancel);
  if (!turn) return refuse_save(500, "", turn.error().message);
  const auto lock = lock_unless_taken_by_a_file(path, cancel);
  if (!lock) return refuse_save(500, "", lock.error().message);
  return save_in_turn(path, text, to_lower_ascii(expected), cancel);
}

}  // namespace corvid
