/*
 * Works on UTF-8 text and raw bytes: checks and repairs encoding, cuts at character borders,
 * trims, changes case, normalizes, splits and joins, parses numbers, and converts to and from
 * escaped, hex and base64 forms, with hashes besides. Validation, repair and trimming share one
 * strict decoder, read_sequence, while counting and cutting by size only tell continuation bytes
 * from others. Functions that answer with views point into the caller's text, which has to outlive
 * them.
 */
#include "base/text.h"

#include <openssl/crypto.h>
#include <openssl/evp.h>
#include <openssl/sha.h>
#include <unicode/bytestream.h>
#include <unicode/locid.h>
#include <unicode/normalizer2.h>
#include <unicode/unistr.h>

#include <array>
#include <charconv>

namespace corvid {
namespace {

constexpr std::string_view replacement = "\xEF\xBF\xBD";

struct Sequence {
  size_t length;  // of the character, or of the bad bytes that one U+FFFD stands for
  bool valid;
  char32_t character;
};

// Reads the sequence at the start of a text that isn't empty.
Sequence read_sequence(std::string_view text) {
  const auto byte = [&](size_t i) { return static_cast<unsigned char>(text[i]); };
  const unsigned char lead = byte(0);
  if (lead < 0x80) return {1, true, lead};
  // 80 to BF only continue a character, C0 and C1 could only begin overlong forms, and F5 upwards
  // would lie above U+10FFFF.
  if (lead < 0xC2 || lead > 0xF4) return {1, false, 0};
  const size_t length = lead < 0xE0 ? 2 : lead < 0xF0 ? 3 : 4;
  // The second byte's range keeps out overlong forms, surrogates and what lies above U+10FFFF.
  unsigned char low = 0x80, high = 0xBF;
  if (lead == 0xE0) low = 0xA0;
  if (lead == 0xED) high = 0x9F;
  if (lead == 0xF0) low = 0x90;
  if (lead == 0xF4) high = 0x8F;
  // Keeps the lead byte's payload: 5, 4 or 3 bits for lengths 2, 3 and 4. E2 82 AC starts with 2,
  // becomes 0x82 and then 0x20AC, the euro sign.
  char32_t character = lead & (0xFF >> (length + 1));
  for (size_t i = 1; i < length; ++i) {
    // The byte that doesn't fit is left out of the bad sequence, since it may begin a character
    // itself: E2 82 41 gives length 2 and the A survives. A text that ends too early takes the
    // same path.
    if (i >= text.size() || byte(i) < low || byte(i) > high) return {i, false, 0};
    character = character << 6 | (byte(i) & 0x3F);
    low = 0x80;
    high = 0xBF;
  }
  return {length, true, character};
}

bool is_continuation(char byte) {
  return (byte & 0xC0) == 0x80;
}

// These are the characters with Unicode's White_Space property: the no-break space U+00A0 is among
// them, the zero-width space U+200B isn't.
bool is_space(char32_t c) {
  return (c >= 9 && c <= 13) || c == 0x20 || c == 0x85 || c == 0xA0 || c == 0x1680 ||
         (c >= 0x2000 && c <= 0x200A) || c == 0x2028 || c == 0x2029 || c == 0x202F || c == 0x205F ||
         c == 0x3000;
}

bool is_ascii(std::string_view text) {
  // Counts on char being signed, where bytes from 0x80 up are negative.
  return std::ranges::all_of(text, [](char byte) { return byte >= 0; });
}

std::string normalize(std::string_view text, const icu::Normalizer2* (*form)(UErrorCode&)) {
  std::string result;
  // ASCII is the same in every normal form, so ICU can be spared.
  if (is_ascii(text)) return result = text;
  UErrorCode code = U_ZERO_ERROR;
  icu::StringByteSink<std::string> sink(&result);
  form(code)->normalizeUTF8(0, icu::StringPiece(text.data(), static_cast<int32_t>(text.size())), sink,
                            nullptr, code);
  return result;
}

int hex_value(char digit) {
  if (digit >= '0' && digit <= '9') return digit - '0';
  if (digit >= 'a' && digit <= 'f') return digit - 'a' + 10;
  if (digit >= 'A' && digit <= 'F') return digit - 'A' + 10;
  return -1;
}

bool is_ascii_letter_or_digit(char c) {
  return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9');
}

// Leaves bytes outside A to Z alone, so multibyte characters stay whole.
char lower(char c) {
  return c >= 'A' && c <= 'Z' ? static_cast<char>(c + 32) : c;
}

}  // namespace

size_t valid_utf8_length(std::string_view bytes) {
  size_t at = 0;
  while (at < bytes.size()) {
    // Eight ASCII bytes at a time: most text is nothing else.
    uint64_t block;
    // The mask picks the top bit of the eight bytes, which is clear in ASCII. The copy is there
    // because the text may start at any address.
    while (at + 8 <= bytes.size() &&
           (std::memcpy(&block, bytes.data() + at, 8), !(block & 0x8080808080808080)))
      at += 8;
    if (at == bytes.size()) break;
    const Sequence sequence = read_sequence(bytes.substr(at, 4));
    if (!sequence.valid) break;
    at += sequence.length;
  }
  return at;
}

std::string to_utf8(std::string_view bytes) {
  std::string text;
  text.reserve(bytes.size());
  while (true) {
    const size_t good = valid_utf8_length(bytes);
    text += bytes.substr(0, good);
    if (good == bytes.size()) return text;
    bytes.remove_prefix(good);
    // Something is left here, as read_sequence needs, and a bad sequence is at least one byte
    // long, so the loop always advances.
    bytes.remove_prefix(read_sequence(bytes).length);
    text += replacement;
  }
}

size_t unfinished_char_size(std::string_view bytes) {
  // Three bytes are enough to look at, because the longest character has four and an unfinished
  // one lacks at least one.
  for (size_t size = 1; size <= std::min<size_t>(bytes.size(), 3); ++size) {
    const std::string_view end = bytes.substr(bytes.size() - size);
    if (is_continuation(end[0])) continue;
    const auto lead = static_cast<unsigned char>(end[0]);
    const Sequence sequence = read_sequence(end);
    // Only a sequence that broke off because the text ended reaches exactly to the end. A text
    // ending in E2 82 gives 2; ED A0 gives 0, since no further byte could make it valid.
    return lead >= 0xC2 && lead <= 0xF4 && !sequence.valid && sequence.length == size ? size : 0;
  }
  return 0;
}

bool skip_prefix(std::string_view& text, std::string_view prefix) {
  if (!text.starts_with(prefix)) return false;
  text.remove_prefix(prefix.size());
  return true;
}

size_t count_chars(std::string_view text) {
  return static_cast<size_t>(std::ranges::count_if(text, [](char byte) { return !is_continuation(byte); }));
}

std::string_view first_chars(std::string_view text, size_t count) {
  size_t at = 0;
  // The count drops only where a character starts, so the loop stops at the first one too many:
  // with count 2, "a€b" is cut at byte 4, before the b.
  for (; at < text.size(); ++at)
    if (!is_continuation(text[at]) && count-- == 0) break;
  return text.substr(0, at);
}

// Steps back out of a character that the limit would split: "a€" is 4 bytes long, and with size 3
// only "a" is left.
std::string_view first_bytes(std::string_view text, size_t size) {
  if (size >= text.size()) return text;
  while (size > 0 && is_continuation(text[size])) --size;
  return text.substr(0, size);
}

// Steps forward instead, so the result may be shorter than `size` but not longer: the last 2 bytes
// of "€a" give "a".
std::string_view last_bytes(std::string_view text, size_t size) {
  if (size >= text.size()) return text;
  size_t start = text.size() - size;
  while (start < text.size() && is_continuation(text[start])) ++start;
  return text.substr(start);
}

std::string_view trim(std::string_view text) {
  while (!text.empty()) {
    const Sequence first = read_sequence(text);
    // Invalid bytes count as text and end the trimming.
    if (!first.valid || !is_space(first.character)) break;
    text.remove_prefix(first.length);
  }
  return trim_end(text);
}

std::string_view trim_end(std::string_view text) {
  while (!text.empty()) {
    // Goes back to where the last character begins, since the decoder only reads forwards.
    size_t start = text.size() - 1;
    while (start > 0 && is_continuation(text[start])) --start;
    const Sequence last = read_sequence(text.substr(start));
    if (!last.valid || !is_space(last.character)) break;
    text = text.substr(0, start);
  }
  return text;
}

std::string collapse_whitespace(std::string_view text) {
  std::string collapsed;
  // Trimming first means that a space is only added between words: " a \n\t b " becomes "a b".
  for (std::string_view rest = trim(text); !rest.empty();) {
    const Sequence next = read_sequence(rest);
    if (!next.valid || !is_space(next.character))
      collapsed += rest.substr(0, next.length);
    else if (!collapsed.ends_with(' '))
      collapsed += ' ';
    rest.remove_prefix(next.length);
  }
  return collapsed;
}

std::string to_lower(std::string_view text) {
  if (is_ascii(text)) return to_lower_ascii(text);
  std::string result;
  icu::UnicodeString::fromUTF8(icu::StringPiece(text.data(), static_cast<int32_t>(text.size())))
      .toLower(icu::Locale::getRoot())
      .toUTF8String(result);
  return result;
}

std::string to_nfd(std::string_view text) {
  return normalize(text, icu::Normalizer2::getNFDInstance);
}
std::string to_nfkc(std::string_view text) {
  return normalize(text, icu::Normalizer2::getNFKCInstance);
}
// Gives the first stretch that can be normalized apart from the rest. For e, a combining acute
// accent and x, it is the first two characters, 3 bytes, because the accent may merge with the e.
std::string_view first_nfkc_piece(std::string_view text) {
  UErrorCode status = U_ZERO_ERROR;
  const icu::Normalizer2* form = icu::Normalizer2::getNFKCInstance(status);
  const auto size = static_cast<int32_t>(text.size());
  int32_t end = 0, next = 0;
  for (UChar32 character = 0; end < size; end = next) {
    U8_NEXT(text.data(), next, size, character);
    // The first character is always taken, so a text that isn't empty gives a piece that isn't
    // empty, and callers that go piece by piece advance.
    if (end > 0 && (!form || form->hasBoundaryBefore(character))) break;
  }
  return text.substr(0, end);
}

std::string to_lower_ascii(std::string_view text) {
  std::string result(text);
  std::ranges::transform(result, result.begin(), lower);
  return result;
}

bool equals_ignoring_ascii_case(std::string_view a, std::string_view b) {
  return std::ranges::equal(a, b, {}, lower, lower);
}

std::optional<uint64_t> parse_unsigned(std::string_view text) {
  if (text.starts_with('+')) text.remove_prefix(1);
  uint64_t number = 0;
  const char* end = text.data() + text.size();
  const auto [stop, code] = std::from_chars(text.data(), end, number);
  // The number must fill the whole text: "+7" gives 7, while "7x", "-1", an empty text and
  // 18446744073709551616, which is one too large, give nothing.
  if (code != std::errc() || stop != end) return std::nullopt;
  return number;
}

std::optional<std::vector<uint64_t>> parse_version_numbers(std::string_view version) {
  version = trim(version);
  // If there is nothing but v's, the search answers npos, which min turns into the whole length.
  version.remove_prefix(std::min(version.find_first_not_of('v'), version.size()));
  std::vector<uint64_t> numbers;
  // What follows the first - or + is ignored: "v1.2.3-rc.1" gives 1, 2, 3. An empty piece, as in
  // "1..2", makes the whole version unreadable.
  for (const std::string_view piece : split(version.substr(0, version.find_first_of("-+")), '.')) {
    const auto number = parse_unsigned(piece);
    if (!number) return std::nullopt;
    numbers.push_back(*number);
  }
  return numbers;
}

// Keeps empty parts: "a,,b" gives three, and an empty text gives one empty part, so the result has
// at least one element.
std::vector<std::string_view> split(std::string_view text, char separator) {
  std::vector<std::string_view> parts;
  while (true) {
    const size_t end = text.find(separator);
    parts.push_back(text.substr(0, end));
    if (end == std::string_view::npos) return parts;
    text.remove_prefix(end + 1);
  }
}

std::string join(const std::vector<std::string>& parts, std::string_view separator) {
  std::string text;
  for (size_t i = 0; i < parts.size(); ++i) {
    if (i) text += separator;
    text += parts[i];
  }
  return text;
}

// `from` must not be empty, because the search advances by its length. Text that was put in isn't
// searched again.
std::string replace_all(std::string text, std::string_view from, std::string_view to) {
  std::string result;
  size_t start = 0;
  for (size_t at; (at = text.find(from, start)) != std::string::npos; start = at + from.size())
    result.append(text, start, at - start).append(to);
  // Each match moves start past itself, so 0 means that nothing was found and the text can go back
  // as it came.
  if (start == 0) return text;
  return result.append(text, start);
}

std::string unify_line_breaks(std::string text) {
  // Pairs go first: otherwise "\r\n" would end up as two line breaks.
  return replace_all(replace_all(std::move(text), "\r\n", "\n"), "\r", "\n");
}

std::string xml_escape(std::string_view text) {
  std::string escaped;
  escaped.reserve(text.size());
  for (const char c : text) {
    switch (c) {
      case '&':
        escaped += "&amp;";
        break;
      case '<':
        escaped += "&lt;";
        break;
      case '>':
        escaped += "&gt;";
        break;
      case '"':
        escaped += "&quot;";
        break;
      case '\'':
        escaped += "&apos;";
        break;
      default:
        escaped += c;
    }
  }
  return escaped;
}

std::string hex_encode_lower(std::string_view bytes) {
  constexpr std::string_view digits = "0123456789abcdef";
  std::string text;
  text.reserve(2 * bytes.size());
  // Read as unsigned, since a negative char would give an index outside the digits.
  for (const unsigned char byte : bytes) {
    text += digits[byte >> 4];
    text += digits[byte & 15];
  }
  return text;
}

// Letters, digits and -._~ stay as they are, and so does what `keep` lists. Other characters are
// encoded byte by byte: "a/é" becomes "a%2F%C3%A9", or "a/%C3%A9" if `keep` is "/".
std::string percent_encode(std::string_view text, std::string_view keep) {
  constexpr std::string_view digits = "0123456789ABCDEF";
  std::string result;
  for (const unsigned char c : text) {
    if (is_ascii_letter_or_digit(c) || std::string_view("-._~").contains(c) || keep.contains(c))
      result += static_cast<char>(c);
    else
      result.append({'%', digits[c >> 4], digits[c & 15]});
  }
  return result;
}

std::string percent_decode(std::string_view text, bool plus_is_space) {
  std::string result;
  for (size_t i = 0; i < text.size(); ++i) {
    // A percent sign without two hex digits behind it stays as text, as in "100%". Decoded
    // characters aren't looked at again: "%2541" gives "%41".
    if (text[i] == '%' && i + 2 < text.size() && hex_value(text[i + 1]) >= 0 && hex_value(text[i + 2]) >= 0) {
      result += static_cast<char>(hex_value(text[i + 1]) << 4 | hex_value(text[i + 2]));
      i += 2;
    } else {
      result += plus_is_space && text[i] == '+' ? ' ' : text[i];
    }
  }
  return result;
}

std::string base64_encode(std::string_view bytes) {
  // Every three bytes, or what is left of three, take four characters: 4 bytes need (4 + 2) / 3 *
  // 4 = 8.
  std::string text((bytes.size() + 2) / 3 * 4, '\0');
  // The library writes a closing zero as well: the string has room for it.
  EVP_EncodeBlock(reinterpret_cast<unsigned char*>(text.data()),
                  reinterpret_cast<const unsigned char*>(bytes.data()), static_cast<int>(bytes.size()));
  return text;
}

std::optional<std::string> base64_decode(std::string_view text) {
  static constexpr auto values = [] {
    std::array<int8_t, 256> table;
    table.fill(-1);
    constexpr std::string_view alphabet = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
    for (size_t i = 0; i < alphabet.size(); ++i)
      table[static_cast<unsigned char>(alphabet[i])] = static_cast<int8_t>(i);
    return table;
  }();
  if (text.size() % 4 != 0) return std::nullopt;
  const size_t padding = text.ends_with("==") ? 2 : text.ends_with('=') ? 1 : 0;
  // At most two signs are removed; any other = isn't in the table and makes the text invalid.
  text.remove_suffix(padding);
  std::string bytes;
  bytes.reserve(text.size() * 3 / 4);
  uint32_t bits = 0;
  int count = 0;
  for (const unsigned char c : text) {
    if (values[c] < 0) return std::nullopt;
    bits = bits << 6 | static_cast<uint32_t>(values[c]);
    count += 6;
    if (count >= 8) {
      // Six bits come in and eight go out, with the rest kept for the next round. For "TWE=", T
      // and W make 12 bits: 8 give M and 4 stay, which with E give a and two zero bits.
      count -= 8;
      bytes += static_cast<char>(bits >> count);
      bits &= (1u << count) - 1;
    }
  }
  // Left-over bits must be zero, so that a byte string has only one accepted form: "TWE=" is read
  // as "Ma", but "TWF=" is refused.
  if (bits != 0) return std::nullopt;
  return bytes;
}

std::string base64url_encode(std::string_view bytes) {
  std::string text = base64_encode(bytes);
  // For an empty text the search answers npos, and adding 1 wraps to 0. Without its padding the
  // result may no longer suit base64_decode, which wants a multiple of four.
  text.resize(text.find_last_not_of('=') + 1);
  std::ranges::replace(text, '+', '-');
  std::ranges::replace(text, '/', '_');
  return text;
}

// Gives the 32 raw bytes, not text; sha256_hex makes them readable.
std::string sha256(std::string_view bytes) {
  std::string digest(SHA256_DIGEST_LENGTH, '\0');
  SHA256(reinterpret_cast<const unsigned char*>(bytes.data()), bytes.size(),
         reinterpret_cast<unsigned char*>(digest.data()));
  return digest;
}

std::string sha256_hex(std::string_view bytes) {
  return hex_encode_lower(sha256(bytes));
}

std::string sha1(std::string_view bytes) {
  std::string digest(SHA_DIGEST_LENGTH, '\0');
  SHA1(reinterpret_cast<const unsigned char*>(bytes.data()), bytes.size(),
       reinterpret_cast<unsigned char*>(digest.data()));
  return digest;
}

bool equals_in_constant_time(std::string_view a, std::string_view b) {
  // The comparison takes equally long wherever the bytes differ. Only a difference in length is
  // answered early.
  return a.size() == b.size() && CRYPTO_memcmp(a.data(), b.data(), a.size()) == 0;
}

}  // namespace corvid
