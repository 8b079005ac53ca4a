/*
 * Checks compression by undoing it with zlib and comparing the text. `compressed` sends a response
 * through `compress` as if a client had asked for it; streamed bodies then run into a `Client`
 * that collects the bytes, and a `Reader` inflates them. The reader keeps its place in the gzip
 * stream between calls, so a test can tell what was readable at a given moment and whether the
 * stream came to its end.
 */
#include "http/compress.h"

#include <gmock/gmock.h>
#include <zlib.h>

#include "os/file.h"
#include "os/temporary_folder.h"

namespace corvid::http {
namespace {

// What a client can read of a gzip stream that has arrived so far.
class Reader {
 public:
  // 16 asks for the gzip frame, 15 allows a window of up to 32 KiB, which covers both sizes that
  // `Gzip` uses.
  Reader() { inflateInit2(&stream_, 16 + 15); }
  ~Reader() { inflateEnd(&stream_); }

  std::string read(std::string_view bytes) {
    // One call of `inflate` has to find room for all the new text. The longest here has 488,880
    // characters.
    std::string text(10'000'000, '\0');
    stream_.next_in = reinterpret_cast<Bytef*>(const_cast<char*>(bytes.data()));
    stream_.avail_in = bytes.size();
    stream_.next_out = reinterpret_cast<Bytef*>(text.data());
    stream_.avail_out = text.size();
    ended = inflate(&stream_, Z_SYNC_FLUSH) == Z_STREAM_END;
    return text.substr(0, text.size() - stream_.avail_out);
  }
  bool ended = false;

 private:
  z_stream stream_{};
};

struct Client : BodyWriter {
  bool write(std::string_view bytes) override {
    received += bytes;
    return true;
  }
  std::string received;
};

Request request_accepting(const char* encodings) {
  Request request;
  request.headers = {{"accept-encoding", encodings}};
  return request;
}

Response compressed(Response response, const char* encodings = "gzip, deflate, br") {
  compress(request_accepting(encodings), response);
  return response;
}

TEST(Compress, OnlyWhereItHelps) {
  // Well above the 32 bytes that are worth compressing, so in the cases with a header only that
  // decides.
  const std::string text(200, 'a');
  const auto answer = [&](const char* name, const char* value) {
    return Response{.headers = {{name, value}}, .body = text};
  };
  struct Case {
    Response response;
    bool shrinks;
  };
  // The 31 characters are one too few, the static body has no ready form, and the stream has
  // `keep_alive` set.
  const Case cases[] = {
      {answer("Content-Type", "application/json"), true},
      {answer("Content-Type", "image/svg+xml"), true},
      {answer("Content-Type", "image/png"), false},
      {answer("Content-Type", "text/event-stream"), false},
      {answer("Content-Range", "bytes 0-199/300"), false},
      {answer("Content-Encoding", "br"), false},
      {text_response(200, text.substr(0, 31)), false},
      {{.body = StaticBody{text}}, false},
      {{.body = StreamBody{[](BodyWriter&) {}, true}}, false},
  };
  for (const Case& wanted : cases) {
    const bool shrunk = compressed(wanted.response).headers.get("Content-Encoding") == "gzip";
    EXPECT_EQ(shrunk, wanted.shrinks) << &wanted - cases;
  }
}

TEST(Compress, ChangesTheHeadersWithTheBody) {
  const std::string text(100'000, 'a');
  const Response response =
      compressed({.headers = {{"Content-Length", "100000"}, {"Accept-Ranges", "bytes"}}, .body = text});
  EXPECT_THAT(response.headers, testing::UnorderedElementsAre(testing::Pair("Content-Encoding", "gzip"),
                                                              testing::Pair("Vary", "accept-encoding")));
  EXPECT_EQ(Reader().read(std::get<std::string>(response.body)), text);

  // Not real gzip, which shows that the ready form is passed on untouched.
  const Response embedded = compressed({.body = StaticBody{text, "gzipped by the build"}});
  EXPECT_EQ(std::get<StaticBody>(embedded.body).bytes, "gzipped by the build");
}

TEST(Compress, AStreamArrivesPieceByPiece) {
  Client client;
  Reader reader;
  size_t seen = 0;
  const auto arrived = [&] {
    // Feeds the reader only what came since the last call, as `seen` moves on to the present end.
    return reader.read(std::string_view(client.received).substr(std::exchange(seen, client.received.size())));
  };
  // Runs at `write` below, not in `compress`. Each piece must be readable before the next is
  // written.
  const Response response = compressed({.body = StreamBody{[&](BodyWriter& writer) {
                                          for (const char* piece : {"first\n", "second\n"}) {
                                            EXPECT_TRUE(writer.write(piece));
                                            EXPECT_EQ(arrived(), piece);
                                          }
                                        }}});
  std::get<StreamBody>(response.body).write(client);
  // What `finish` adds is the end of the stream, without text.
  EXPECT_EQ(arrived(), "");
  EXPECT_TRUE(reader.ended);
}

TEST(Compress, AFileThatShrankMeanwhileIsNotTakenForWhole) {
  const TemporaryFolder folder;
  std::string text;
  for (int i = 0; i < 100'000; ++i) text += std::to_string(i);
  ASSERT_TRUE(write_file(folder / "file", text));
  const auto descriptor = std::make_shared<const Descriptor>(open_file(folder / "file").value().descriptor);
  for (const size_t missing : {0, 1}) {
    // Starts after the first 10 bytes. With `missing` at 1 the body promises a byte more than the
    // file has: the eighth read wants 30,129 bytes where 30,128 are left.
    const Response response = compressed({.body = FileBody{descriptor, 10, text.size() - 10 + missing}});
    Client client;
    Reader reader;
    const auto& write = std::get<StreamBody>(response.body).write;
    if (missing) {
      EXPECT_THROW(write(client), std::runtime_error);
    } else {
      write(client);
      EXPECT_EQ(reader.read(client.received), text.substr(10));
      EXPECT_TRUE(reader.ended);
    }
  }
}

TEST(Compress, TheClientChooses) {
  const std::pair<const char*, bool> cases[] = {
      {"gzip", true},
      {"br, X-GZip ; Q=0.5", true},
      {"gzip;q=0", false},
      {"gzip;q=0.5, identity", false},
      {"identity;q=1, *;q=0", false},
      {"br", false},
      {"", false},
  };
  for (const auto& [encodings, accepted] : cases)
    EXPECT_EQ(accepts_gzip(request_accepting(encodings)), accepted) << encodings;
}

}  // namespace
}  // namespace corvid::http
