/*
 * Replaces an answer's body by its gzip form when the headers and the client allow it. `compress`
 * settles both questions first, then picks an overload of `compressed` by the kind of body. Texts
 * are compressed on the spot and embedded bytes give way to their ready form, while files and
 * streams become a `StreamBody` that compresses only as it is sent. What is compressed here goes
 * through `Gzip`, which keeps one zlib stream and passes its output to a sink.
 */
#include "http/compress.h"

#include <zlib.h>

#include <array>
#include <charconv>
#include <stdexcept>

#include "base/text.h"
#include "os/descriptor.h"

namespace corvid::http {
namespace {

// Gzip's header and trailer alone take 18 bytes, so less than this has little to gain.
constexpr size_t smallest_body = 32;

// One gzip stream, handed to `sink` in pieces. The sink answers false to stop it.
class Gzip {
 public:
  using Sink = std::function<bool(std::string_view)>;

  // With the usual window a short text takes a hundred times longer: its memory comes from the
  // system and goes back to it each time.
  explicit Gzip(Sink sink, size_t size = SIZE_MAX) : sink_(std::move(sink)) {
    // Up to 32 KiB get a window of 8 KiB (2^13) and memory level 6, anything longer 32 KiB and
    // level 8. An unknown size counts as long.
    const int window_bits = size <= 32 << 10 ? 13 : 15;
    constexpr int with_gzip_frame = 16;
    if (deflateInit2(&stream_, Z_DEFAULT_COMPRESSION, Z_DEFLATED, window_bits + with_gzip_frame,
                     window_bits - 7, Z_DEFAULT_STRATEGY) != Z_OK)
      throw std::bad_alloc();
  }
  ~Gzip() { deflateEnd(&stream_); }
  Gzip(const Gzip&) = delete;
  Gzip& operator=(const Gzip&) = delete;

  // `flush` is Z_NO_FLUSH, Z_SYNC_FLUSH to hand out all that came so far, or Z_FINISH.
  bool put(std::string_view bytes, int flush) {
    stream_.next_in = reinterpret_cast<Bytef*>(const_cast<char*>(bytes.data()));
    stream_.avail_in = bytes.size();
    std::array<char, 16 << 10> buffer;
    // A full buffer may mean that more output waits, so zlib is asked again; space left over means
    // that it has taken all input.
    do {
      stream_.next_out = reinterpret_cast<Bytef*>(buffer.data());
      stream_.avail_out = buffer.size();
      deflate(&stream_, flush);
      const std::string_view piece(buffer.data(), buffer.size() - stream_.avail_out);
      if (!piece.empty() && !sink_(piece)) return false;
    } while (stream_.avail_out == 0);
    return true;
  }

 private:
  Sink sink_;
  z_stream stream_{};
};

// Keeps a reference to `client`, which must outlive it. After the last `write`, `finish` adds the
// end of the stream.
class GzipWriter : public BodyWriter {
 public:
  explicit GzipWriter(BodyWriter& client)
      : gzip_([&client](std::string_view piece) { return client.write(piece); }) {}
  bool write(std::string_view bytes) override { return gzip_.put(bytes, Z_SYNC_FLUSH); }
  void finish() { gzip_.put({}, Z_FINISH); }

 private:
  Gzip gzip_;
};

void send_file_gzipped(const FileBody& file, BodyWriter& client) {
  Gzip gzip([&client](std::string_view piece) { return client.write(piece); });
  std::vector<char> buffer(64 << 10);
  for (uint64_t done = 0; done < file.length;) {
    const auto wanted = std::min<uint64_t>(buffer.size(), file.length - done);
    const auto count = read_at(*file.descriptor, file.offset + done, std::span(buffer).first(wanted));
    // Cut off here, the answer can't be taken for whole. Not all clients miss the end of the gzip stream.
    if (!count || *count < wanted) throw std::runtime_error("the file became shorter while it was sent");
    if (!gzip.put({buffer.data(), *count}, Z_NO_FLUSH)) return;
    done += *count;
  }
  gzip.put({}, Z_FINISH);
}

// Each gives the compressed form of a body, or nothing where there is none.
using Body = decltype(Response::body);

std::optional<Body> compressed(const std::string& text) {
  if (text.size() < smallest_body) return std::nullopt;
  return gzip(text);
}
std::optional<Body> compressed(const std::shared_ptr<const std::string>& text) {
  return compressed(*text);
}
std::optional<Body> compressed(const StaticBody& body) {
  if (body.gzipped.empty()) return std::nullopt;
  return StaticBody{body.gzipped};
}
// Moves the file out only after the check, so that a refused body stays whole. The closure then
// owns it, as the sending starts later.
std::optional<Body> compressed(FileBody& file) {
  if (file.length < smallest_body) return std::nullopt;
  return StreamBody{[file = std::move(file)](BodyWriter& client) { send_file_gzipped(file, client); }};
}
std::optional<Body> compressed(StreamBody& body) {
  if (body.keep_alive) return std::nullopt;  // the server writes between the pieces
  return StreamBody{[write = std::move(body.write)](BodyWriter& client) {
    GzipWriter writer(client);
    write(writer);
    // Not reached when the handler throws, so a stream cut short lacks its end.
    writer.finish();
  }};
}
std::optional<Body> compressed(const WebSocketBody&) {
  return std::nullopt;
}

bool may_be_compressed(const Headers& headers) {
  // Ranges count bytes of the whole body, so a part can't be compressed afterwards.
  if (headers.has("Content-Encoding") || headers.has("Content-Range")) return false;
  const std::string type = to_lower_ascii(headers.get("Content-Type"));
  if (type.starts_with("image/")) return type.starts_with("image/svg+xml");
  if (type.starts_with("application/grpc")) return type.starts_with("application/grpc-web");
  return !type.starts_with("text/event-stream");
}

// The weight of one coding, as in "gzip;q=0.5".
double weight_of(const std::vector<std::string_view>& coding) {
  for (const std::string_view parameter : std::span(coding).subspan(1)) {
    const std::string text = to_lower_ascii(trim(parameter));
    if (!text.starts_with("q=")) continue;
    double weight = 0;
    // Text that is no number leaves the weight at 0, which refuses the coding.
    std::from_chars(text.data() + 2, text.data() + text.size(), weight);
    return weight;
  }
  return 1;
}

}  // namespace

std::string gzip(std::string_view bytes) {
  std::string result;
  Gzip gzip([&](std::string_view piece) { return result.append(piece), true; }, bytes.size());
  gzip.put(bytes, Z_FINISH);
  return result;
}

bool accepts_gzip(const Request& request) {
  double gzip_weight = 0, plain_weight = 0;
  for (const auto& [name, value] : request.headers) {
    if (!equals_ignoring_ascii_case(name, "Accept-Encoding")) continue;
    for (const std::string_view item : split(value, ',')) {
      const auto coding = split(item, ';');
      const std::string coding_name = to_lower_ascii(trim(coding.front()));
      if (coding_name == "gzip" || coding_name == "x-gzip")
        gzip_weight = std::max(gzip_weight, weight_of(coding));
      if (coding_name == "identity") plain_weight = weight_of(coding);
    }
  }
  // An unnamed `identity` weighs 0, so "gzip;q=0.5" alone is accepted, while "gzip;q=0.5,
  // identity" compares 0.5 with 1 and is not.
  return gzip_weight > 0 && gzip_weight >= plain_weight;
}

void compress(const Request& request, Response& response) {
  if (!may_be_compressed(response.headers) || !accepts_gzip(request)) return;
  // An overload may move from the body, but only when it returns a new one.
  auto body = std::visit([](auto& plain) { return compressed(plain); }, response.body);
  if (!body) return;
  response.body = *std::move(body);
  response.headers.set("Content-Encoding", "gzip");
  response.headers.add("Vary", "accept-encoding");
  // Both headers told of the plain bytes: their count, and that parts of them can be asked for.
  response.headers.remove("Content-Length");
  response.headers.remove("Accept-Ranges");
}

}  // namespace corvid::http
