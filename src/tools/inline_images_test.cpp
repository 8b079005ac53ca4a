/*
 * Runs one message with good, convertible and broken images through fit_inline_images() and checks
 * every block that comes out, then does the same with a cancelled token.
 */
#include "tools/inline_images.h"

#include <gmock/gmock.h>

#include "base/text.h"

namespace corvid {
namespace {

using namespace std::literals;

TEST(InlineImages, BecomeFitOrASentence) {
  // The type given doesn't fit the bytes; the result has to carry the one the bytes show.
  const ImageContent gif{
      .data = base64_encode("GIF89a\1\0\1\0\x80\0\0\0\0\0\xFF\xFF\xFF,\0\0\0\0\1\0\1\0\0\2\2D\1\0;"s),
      .mime_type = "image/png"};
  // One pixel of 24 bits: 14 + 40 bytes of headers and 4 for the row make 58, which is the ":" in
  // the size field.
  const ImageContent bmp{
      .data = base64_encode("BM:\0\0\0\0\0\0\0\x36\0\0\0\x28\0\0\0\1\0\0\0\1\0\0\0\1\0\x18\0\0\0\0\0"
                            "\4\0\0\0\0\0\0\0\0\0\0\0\0\0\0\0\0\0\0\0\xFF\xFF\xFF\0"s)};
  const std::vector<Content> content{TextContent{.text = "Look"},
                                     gif,
                                     ImageContent{.data = "no base64"},
                                     bmp,
                                     ImageContent{.data = base64_encode("no image")},
                                     TextContent{.text = "at these"}};

  const auto fitted = fit_inline_images(content, CancelToken::none()).value();
  // Six blocks become seven, as the BMP gets a note behind it. A broken image is replaced by a
  // single text.
  ASSERT_EQ(fitted.size(), 7);
  EXPECT_EQ(fitted[0], content[0]);
  EXPECT_EQ(fitted[1], Content(ImageContent{.data = gif.data, .mime_type = "image/gif"}));
  EXPECT_EQ(fitted[2], Content(TextContent{.text = "[Image omitted: its data is not valid base64.]"}));
  EXPECT_EQ(std::get<ImageContent>(fitted[3]).mime_type, "image/png");
  EXPECT_EQ(fitted[4], Content(TextContent{.text = "[Image converted from image/bmp to image/png.]"}));
  EXPECT_EQ(fitted[5], Content(TextContent{.text = "[Image omitted: the image format is unknown.]"}));
  EXPECT_EQ(fitted[6], content[5]);

  const CancelToken cancelled;
  cancelled.cancel();
  // Cancelling doesn't fail the call, so value() works here and the image becomes a sentence.
  EXPECT_EQ(fit_inline_images({gif}, cancelled).value(),
            std::vector<Content>{TextContent{.text = "[Image omitted: operation aborted.]"}});
}

}  // namespace
}  // namespace corvid
