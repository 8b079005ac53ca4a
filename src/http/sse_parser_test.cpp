/*
 * Checks that the cuts between chunks don't change the events, and that `raw` and
 * `unfinished_size` count the right bytes.
 */
#include "http/sse_parser.h"

#include <gmock/gmock.h>

namespace corvid::http {
namespace {

// One line for each event: "name|data".
std::string read_all(std::initializer_list<std::string_view> chunks) {
  SseParser parser;
  std::string events;
  const auto take = [&] {
    while (const auto event = parser.next_event())
      events.append(event->name).append("|").append(event->data).append(";");
  };
  for (const std::string_view chunk : chunks) {
    parser.add(chunk);
    take();
  }
  parser.finish();
  take();
  return events;
}

TEST(SseParser, GivesTheSameEventsWhereverTheStreamIsCut) {
  // Mixes all three line endings. The first byte order mark is dropped; the second becomes part of
  // a field name, so that line gives no event.
  const std::string_view stream =
      "\xEF\xBB\xBF"
      "data: first\n\n"
      ": a comment\r\n\r\n"
      "event: named\r\nid: 7\r\ndata:  two\r\ndata:lines \xC3\xA9\r\n\r\n"
      "event: empty\r\r"
      "data\rdata: after nothing\r\r"
      "\xEF\xBB\xBF"
      "data: not a field\n\n\n\n"
      "data: bad \xFF\xE2\x82 bytes\n\n"
      "data: without end \xE2\x82";
  const std::string expected =
      "|first;named| two\nlines \xC3\xA9;empty|;|\nafter nothing;|bad \xEF\xBF\xBD\xEF\xBF\xBD bytes;"
      "|without end \xEF\xBF\xBD;";
  EXPECT_EQ(read_all({stream}), expected);
  // The middle chunk is a single byte, so a cut also falls between "\r" and "\n" and inside
  // characters.
  for (size_t cut = 1; cut < stream.size(); ++cut)
    EXPECT_EQ(read_all({stream.substr(0, cut), stream.substr(cut, 1), stream.substr(cut + 1)}), expected)
        << cut;
}

TEST(SseParser, QuotesAnEventAsItCame) {
  SseParser parser;
  parser.add("data: a\n\n: note\r\ndata: b\r\n\r\ndata: c");
  parser.next_event();
  // The event ends at the "\r" of the empty line. The "\n" after it is left over, so the
  // unfinished rest is 1 + 7 = 8 bytes.
  EXPECT_EQ(parser.next_event()->raw, ": note\r\ndata: b\r\n\r");
  EXPECT_EQ(parser.next_event(), std::nullopt);
  EXPECT_EQ(parser.unfinished_size(), 8u);
}

}  // namespace
}  // namespace corvid::http
