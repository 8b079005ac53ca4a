#include "core/files/preview.h"

#include "base/text.h"
#include "base/time.h"
#include "core/files/kinds.h"
#include "os/file.h"

namespace corvid {

constexpr Field text_preview_fields[]{
    field<&TextPreview::content>("content"),     field<&TextPreview::next_offset>("nextOffset"),
    field<&TextPreview::truncated>("truncated"), field<&TextPreview::binary>("binary"),
    field<&TextPreview::language>("language"),   field<&TextPreview::size>("size"),
    field<&TextPreview::mtime>("mtime"),
};
constexpr FieldList TextPreview::fields = text_preview_fields;

namespace {

constexpr size_t window_size = 256 << 10;
constexpr size_t binary_sniff_size = 8000;

enum class ByteOrder : uint8_t { none, little, big };

ByteOrder byte_order_of(std::string_view start) {
  if (start.starts_with("\xFF\xFE")) return ByteOrder::little;
  if (start.starts_with("\xFE\xFF")) return ByteOrder::big;
  return ByteOrder::none;
}

char32_t unit_at(std::string_view bytes, size_t at, ByteOrder order) {
  const auto first = static_cast<uint8_t>(bytes[at]), second = static_cast<uint8_t>(bytes[at + 1]);
  return order == ByteOrder::little ? second << 8 | first : first << 8 | second;
}

bool is_high_surrogate(char32_t unit) {
  return unit >= 0xD800 && unit < 0xDC00;
}
bool is_low_surrogate(char32_t unit) {
  return unit >= 0xDC00 && unit < 0xE000;
}

void append_character(std::string& text, char32_t c) {
  if (c < 0x80) {
    text += static_cast<char>(c);
  } else if (c < 0x800) {
    text += static_cast<char>(0xC0 | c >> 6);
    text += static_cast<char>(0x80 | (c & 0x3F));
  } else if (c < 0x10000) {
    text += static_cast<char>(0xE0 | c >> 12);
    text += static_cast<char>(0x80 | (c >> 6 & 0x3F));
    text += static_cast<char>(0x80 | (c & 0x3F));
  } else {
    text += static_cast<char>(0xF0 | c >> 18);
    text += static_cast<char>(0x80 | (c >> 12 & 0x3F));
    text += static_cast<char>(0x80 | (c >> 6 & 0x3F));
    text += static_cast<char>(0x80 | (c & 0x3F));
  }
}

// Of whole units.
std::string from_utf16(std::string_view bytes, ByteOrder order) {
  std::string text;
  text.reserve(bytes.size());
  for (size_t at = 0; at + 1 < bytes.size(); at += 2) {
    char32_t c = unit_at(bytes, at, order);
    const char32_t next = at + 3 < bytes.size() ? unit_at(bytes, at + 2, order) : 0;
    if (is_high_surrogate(c) && is_low_surrogate(next)) {
      c = 0x10000 + ((c - 0xD800) << 10) + (next - 0xDC00);
      at += 2;
    }
    append_character(text, is_high_surrogate(c) || is_low_surrogate(c) ? 0xFFFD : c);
  }
  return text;
}

// Without a character that the window has cut.
std::string_view whole_characters(std::string_view window, ByteOrder order, bool more) {
  if (order == ByteOrder::none)
    return window.substr(0, window.size() - (more ? unfinished_char_size(window) : 0));
  size_t size = window.size() & ~size_t{1};
  if (more && size >= 2 && is_high_surrogate(unit_at(window, size - 2, order))) size -= 2;
  return window.substr(0, size);
}

}  // namespace

Result<TextPreview> read_text_preview(const std::string& path, uint64_t offset) {
  const FileInfo info = TRY(file_info(path));
  const OpenFile file = TRY(open_file(path));
  if (offset > file.size) return fail("Invalid text preview offset");
  std::string start(2, '\0'), window;
  (void)read_at(file.descriptor, 0, start);
  window.resize(std::min<uint64_t>(file.size - offset, window_size));
  window.resize(TRY(read_at(file.descriptor, offset, window)));

  const ByteOrder order = byte_order_of(start);
  TextPreview preview{.language = std::string(language_for_path(path)),
                      .size = file.size,
                      .mtime = format_iso_time(info.modified_ms)};
  if (offset == 0 && order == ByteOrder::none && window.substr(0, binary_sniff_size).contains('\0')) {
    preview.binary = true;
    return preview;
  }
  const bool more = offset + window.size() < file.size;
  std::string_view text = whole_characters(window, order, more);
  preview.next_offset = more ? offset + text.size() : file.size;
  preview.truncated = more;
  if (order != ByteOrder::none && offset == 0) text.remove_prefix(std::min<size_t>(text.size(), 2));
  preview.content = order == ByteOrder::none ? to_utf8(text) : from_utf16(text, order);
  preview.language = detect_language(path, preview.content);
  return preview;
}

}  // namespace corvid
