// Text is UTF-8 in std::string. Bytes from outside become text through to_utf8.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace corvid {

/// Length of the longest valid UTF-8 prefix.
size_t valid_utf8_length(std::string_view bytes);
inline bool is_utf8(std::string_view bytes) {
  return valid_utf8_length(bytes) == bytes.size();
}
/// Replaces each bad sequence by U+FFFD, to show what isn't text.
std::string to_utf8(std::string_view bytes);
/// How many bytes at the end begin a character whose rest may still arrive.
size_t unfinished_char_size(std::string_view bytes);

/// What some programs put before a text.
inline constexpr std::string_view byte_order_mark = "\uFEFF";

/// Takes a prefix away. False when the text begins otherwise.
bool skip_prefix(std::string_view& text, std::string_view prefix);

/// Number of characters (code points).
size_t count_chars(std::string_view text);
/// At most `count` characters from the start, never cutting one.
std::string_view first_chars(std::string_view text, size_t count);
/// At most `size` bytes from the start or the end, never cutting a character.
std::string_view first_bytes(std::string_view text, size_t size);
std::string_view last_bytes(std::string_view text, size_t size);

/// Without Unicode white space at both ends.
std::string_view trim(std::string_view text);
std::string_view trim_end(std::string_view text);
/// Trimmed, with a single blank for all white space between two words.
std::string collapse_whitespace(std::string_view text);
/// Full Unicode mapping, without a language's own rules.
std::string to_lower(std::string_view text);
/// Unicode normal forms: characters taken apart, and composed with look-alikes made the same.
std::string to_nfd(std::string_view text);
std::string to_nfkc(std::string_view text);
/// The beginning of a text that this form changes by itself, whatever follows: mostly one character.
std::string_view first_nfkc_piece(std::string_view text);
std::string to_lower_ascii(std::string_view text);
bool equals_ignoring_ascii_case(std::string_view a, std::string_view b);

/// Decimal digits after one "+" at most; nothing for anything else and for what 64 bits can't hold.
std::optional<uint64_t> parse_unsigned(std::string_view text);

/// The numbers of a release such as "v1.2.3-beta"; nothing when it isn't made of numbers.
std::optional<std::vector<uint64_t>> parse_version_numbers(std::string_view version);

/// The pieces between separators; always one more than there are separators.
std::vector<std::string_view> split(std::string_view text, char separator);
std::string join(const std::vector<std::string>& parts, std::string_view separator);
std::string replace_all(std::string text, std::string_view from, std::string_view to);
/// Makes every line break a line feed.
std::string unify_line_breaks(std::string text);
/// Fit to stand between tags and in attributes.
std::string xml_escape(std::string_view text);

std::string hex_encode_lower(std::string_view bytes);

/// Keeps ASCII letters, digits and "-._~"; with `keep` "/" as well, for whole paths.
std::string percent_encode(std::string_view text, std::string_view keep = "");
/// Bad escapes stay as they stand; with `plus_is_space` as in query strings.
std::string percent_decode(std::string_view text, bool plus_is_space = false);

std::string base64_encode(std::string_view bytes);
/// Strict: padding required, no white space, no stray bits.
std::optional<std::string> base64_decode(std::string_view text);

/// With "-" and "_" in place of "+" and "/", and without padding: fit for addresses.
std::string base64url_encode(std::string_view bytes);

/// The 32 bytes themselves.
std::string sha256(std::string_view bytes);
std::string sha256_hex(std::string_view bytes);
/// The 20 bytes themselves. Not safe against forgery: only for protocols that ask for it.
std::string sha1(std::string_view bytes);
/// Takes the same time wherever two texts of one length differ.
bool equals_in_constant_time(std::string_view a, std::string_view b);

}  // namespace corvid
