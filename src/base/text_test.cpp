#include "base/text.h"

#include <gmock/gmock.h>

#include "base/ids.h"
#include "base/time.h"

namespace corvid {
namespace {

TEST(Text, BadSequencesAreReplacedOneByOne) {
  const std::pair<std::string_view, std::string_view> cases[] = {
      {"plain", "plain"},
      {"é€😀", "é€😀"},
      {"a\x80z", "a\uFFFDz"},
      {"\xE2\x82", "\uFFFD"},                  // cut off
      {"\xE2\x82(", "\uFFFD("},                // broken off
      {"\xC0\xAF", "\uFFFD\uFFFD"},            // overlong
      {"\xED\xA0\x80", "\uFFFD\uFFFD\uFFFD"},  // surrogate
      {"\xF4\x90\x80\x80", "\uFFFD\uFFFD\uFFFD\uFFFD"},
  };
  for (const auto& [bytes, text] : cases) {
    EXPECT_EQ(to_utf8(bytes), text);
    EXPECT_EQ(is_utf8(bytes), bytes == text);
  }
}

TEST(Text, CutsBetweenCharacters) {
  EXPECT_EQ(first_bytes("aé€", 2), "a");
  EXPECT_EQ(first_bytes("aé€", 3), "aé");
  EXPECT_EQ(last_bytes("aé€", 4), "€");
  EXPECT_EQ(first_chars("aé€x", 3), "aé€");
  EXPECT_EQ(count_chars("aé€"), 3u);
  const std::pair<const char*, size_t> ends[] = {
      {"", 0},         {"a", 0},    {"\xC3", 1}, {"a\xF0\x9F\x98", 3},
      {"\xC3\xA9", 0}, {"\xFF", 0}, {"\xC0", 0}, {"\xA9", 0},
  };
  for (const auto& [text, size] : ends) EXPECT_EQ(unfinished_char_size(text), size) << text;
}

TEST(Text, SmallHelpers) {
  EXPECT_EQ(trim("\u3000 \ta b\u00A0\n"), "a b");
  EXPECT_EQ(trim(" \n"), "");
  EXPECT_EQ(to_lower("ÄB"), "äb");
  EXPECT_EQ(split("a,,b", ','), (std::vector<std::string_view>{"a", "", "b"}));
  EXPECT_EQ(replace_all("aXbX", "X", "--"), "a--b--");
  EXPECT_EQ(hex_encode_lower(std::string_view("\x00\x0F\xAB", 3)), "000fab");
  EXPECT_EQ(percent_encode("Az09-._~ /é"), "Az09-._~%20%2F%C3%A9");
  EXPECT_EQ(percent_encode("/a b", "/"), "/a%20b");
  EXPECT_EQ(percent_decode("a%2Fb%zz+%4"), "a/b%zz+%4");
  EXPECT_EQ(percent_decode("a+b%2B", true), "a b+");
  EXPECT_EQ(sha256_hex("abc"), "ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad");
}

TEST(Text, Base64IsStrict) {
  for (const std::string_view bytes : {"", "a", "ab", "abc", "\xFF\xFE\x00z"})
    EXPECT_EQ(base64_decode(base64_encode(bytes)), bytes);
  for (const std::string_view text : {"YQ", "YQ=", "YR==", "Y Q=", "YQ==YQ==", "=", "===="})
    EXPECT_EQ(base64_decode(text), std::nullopt) << text;
}

TEST(Time, ReadsWhatItWritesAndOffsets) {
  EXPECT_EQ(format_iso_time(1798707900123), "2026-12-31T09:05:00.123Z");
  EXPECT_EQ(parse_iso_time("2026-12-31T09:05:00.123Z"), 1798707900123);
  EXPECT_EQ(parse_iso_time("2026-12-31T11:05:00.1239+02:00"), 1798707900123);
  EXPECT_EQ(parse_iso_time("2024-02-29T00:00:00Z"), 1709164800000);
  for (const auto* bad :
       {"", "2026-12-31", "2026-02-30T00:00:00Z", "2026-12-31T09:05:00", "2026-12-31T09:05:00Zx"})
    EXPECT_EQ(parse_iso_time(bad), std::nullopt) << bad;
}

TEST(Ids, TimeUuidsSortInTheOrderTheyWereMade) {
  std::string last;
  for (int i = 0; i < 10'000; ++i) {
    const std::string id = time_uuid();
    ASSERT_GT(id, last);
    ASSERT_EQ(id[14], '7');
    last = id;
  }
  EXPECT_THAT(random_uuid(),
              testing::MatchesRegex("[0-9a-f]+-[0-9a-f]+-4[0-9a-f]+-[89ab][0-9a-f]+-[0-9a-f]+"));
}

TEST(Text, ReadsVersions) {
  using Numbers = std::vector<uint64_t>;
  EXPECT_EQ(parse_version_numbers(" v1.2.3-beta.4 "), (Numbers{1, 2, 3}));
  EXPECT_EQ(parse_version_numbers("2.0+build.7"), (Numbers{2, 0}));
  for (const char* text : {"", "v", "V1.2", "1..2", "1.2.", "1.x", "+1", "18446744073709551616"})
    EXPECT_EQ(parse_version_numbers(text), std::nullopt) << text;
}

}  // namespace
}  // namespace corvid
