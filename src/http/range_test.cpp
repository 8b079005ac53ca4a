#include "http/range.h"

#include <gmock/gmock.h>

namespace corvid::http {
namespace {

TEST(Range, CutsFilesAndTexts) {
  struct Case {
    const char* range;
    int status;
    const char* content_range;
    uint64_t offset = 0;
    uint64_t length = 0;
  };
  const Case cases[] = {
      {nullptr, 200, "", 7, 1000},
      {"bytes=\xE4", 200, "", 7, 1000},
      {"bytes=0-", 206, "bytes 0-999/1000", 7, 1000},
      {"bytes=+5-+9", 206, "bytes 5-9/1000", 12, 5},
      {"bytes=990-5000", 206, "bytes 990-999/1000", 997, 10},
      {"bytes=-100", 206, "bytes 900-999/1000", 907, 100},
      {"bytes=-5000", 206, "bytes 0-999/1000", 7, 1000},
      {"bytes=-0", 416, "bytes */1000"},
      {"bytes=-", 416, "bytes */1000"},
      {"bytes=500-100", 416, "bytes */1000"},
      {"bytes=1000-", 416, "bytes */1000"},
      {"bytes=0-1,4-5", 416, "bytes */1000"},
      {"bytes= 5-9", 416, "bytes */1000"},
      {"items=0-9", 416, "bytes */1000"},
  };
  for (const Case& wanted : cases) {
    SCOPED_TRACE(wanted.range ? wanted.range : "no range");
    Request request;
    if (wanted.range) request.headers.set("Range", wanted.range);
    const Response answer =
        answer_range(request, {.headers = {{"Content-Type", "video/mp4"}}, .body = FileBody{{}, 7, 1000}});
    EXPECT_EQ(answer.status, wanted.status);
    EXPECT_EQ(answer.headers.get("Content-Range"), wanted.content_range);
    EXPECT_EQ(answer.headers.get("Content-Type"), wanted.status == 416 ? "" : "video/mp4");
    if (const auto* file = std::get_if<FileBody>(&answer.body)) {
      EXPECT_EQ(answer.headers.get("Accept-Ranges"), "bytes");
      EXPECT_EQ(file->offset, wanted.offset);
      EXPECT_EQ(file->length, wanted.length);
    }
  }
  Request request;
  request.headers.set("Range", "bytes=2-3");
  EXPECT_EQ(std::get<std::string>(answer_range(request, text_response(200, "abcdef")).body), "cd");
  EXPECT_EQ(answer_range(request, text_response(200, "")).status, 416);
}

}  // namespace
}  // namespace corvid::http
