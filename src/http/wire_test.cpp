/*
 * Feeds whole requests to the reader in pieces of each size, from one byte up to all at once, and
 * expects the same outcome. As on a connection, bytes that the reader leaves are kept and offered
 * again with the next piece.
 */
#include "http/wire.h"

#include <gtest/gtest.h>

#include "base/json.h"

namespace corvid::http {
namespace {

// What a request says, when so many bytes of it arrive at a time.
std::string read_in_pieces(std::string_view bytes, size_t size) {
  Request request;
  RequestReader reader(request, 100);
  std::string input;
  while (true) {
    std::string_view rest = input;
    const RequestReader::Event event = reader.read(rest);
    input.erase(0, input.size() - rest.size());
    if (event == RequestReader::Event::done)
      return fmt::format("{} {} {} {}", request.method, request.path, request.headers.size(), request.body);
    if (event == RequestReader::Event::head) continue;
    // Wanting more after the last byte counts as refused too, which also ends the loop.
    if (event != RequestReader::Event::need_more || bytes.empty()) return "refused";
    input += bytes.substr(0, size);
    bytes.remove_prefix(std::min(size, bytes.size()));
  }
}

TEST(RequestReader, ReadsTheSameWhereverPacketsEnd) {
  const std::string chunked = "POST /a HTTP/1.1\r\nTransfer-Encoding: chunked\r\n\r\n";
  // Chunk extensions and trailers leave no trace, so the third case still has one header. The last
  // has a trailer without a colon.
  const std::pair<std::string, std::string> cases[] = {
      {"POST /a HTTP/1.1\r\nContent-Length: 2\r\n\r\nhi", "POST /a 1 hi"},
      {chunked + "0\r\n\r\n", "POST /a 1 "},
      {chunked + "1\r\nh\r\n1;x=y\r\ni\r\n0\r\nTrailer: 1\r\n\r\n", "POST /a 1 hi"},
      {chunked + "0\r\nx\r\n\r\n", "refused"},
  };
  for (const auto& [bytes, expected] : cases)
    for (size_t size = 1; size <= bytes.size(); ++size)
      EXPECT_EQ(read_in_pieces(bytes, size), expected) << write_json(Json(bytes)) << " by " << size;
}

}  // namespace
}  // namespace corvid::http
