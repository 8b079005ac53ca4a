/*
 * Checks the image module through its exported table, as a program would use it. Fixtures are
 * drawn as raw pixels and encoded with libvips, and results are decoded again to look at their
 * size and at single pixels. The suite's setup has to come first, because the fixtures need the
 * library that the module starts. Halves of black and white compress well and stay PNG, while
 * noise goes over the limit and forces a JPEG.
 */
#include "images/fit_image.h"

#include <gmock/gmock.h>
#include <vips/vips.h>

#include <random>

namespace corvid {
namespace {

using namespace std::literals;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

constexpr const char* converted = "[Image converted from image/jpeg to image/png.]";

// Row by row from the top, the channels of a pixel side by side, with nothing between rows.
struct Bytes {
  std::vector<uint8_t> values;
  int width, height, channels;
};

// White on the left, black on the right.
Bytes two_halves(int width, int height) {
  Bytes bytes{{}, width, height, 3};
  // Counts values, not pixels: a row of 8 pixels has 24, of which the first 12 are white.
  for (int y = 0; y < height; ++y)
    for (int x = 0; x < width * 3; ++x) bytes.values.push_back(x < width * 3 / 2 ? 255 : 0);
  return bytes;
}

Bytes noise(int width, int height, int channels) {
  Bytes bytes{{}, width, height, channels};
  // Starts from its default seed, so each run gets the same noise.
  std::minstd_rand random;
  for (int i = 0; i < width * height * channels; ++i)
    bytes.values.push_back(static_cast<uint8_t>(random() >> 8));
  return bytes;
}

// libvips reads the pixels from `bytes` without copying them, so the image must be released before
// `bytes` goes. The orientation is only noted in the file; the pixels stay where they are.
std::string encode(const Bytes& bytes, const char* format, int orientation = 1) {
  VipsImage* image = vips_image_new_from_memory(bytes.values.data(), bytes.values.size(), bytes.width,
                                                bytes.height, bytes.channels, VIPS_FORMAT_UCHAR);
  image->Type = VIPS_INTERPRETATION_sRGB;
  vips_image_set_int(image, VIPS_META_ORIENTATION, orientation);
  void* data = nullptr;
  size_t size = 0;
  EXPECT_EQ(vips_image_write_to_buffer(image, format, &data, &size, nullptr), 0) << vips_error_buffer();
  const std::string encoded(static_cast<const char*>(data), size);
  g_free(data);
  g_object_unref(image);
  return encoded;
}

// Says of itself that it is that large.
std::string png_of_size(const std::string& size) {
  // In a PNG, the width and height stand at byte 16, four bytes each with the highest first, so
  // `size` must have eight bytes.
  std::string png = encode(two_halves(8, 8), ".png");
  png.replace(16, 8, size);
  // The header's checksum has to match the new size, or the file would be refused as damaged
  // rather than as too large. It is a CRC-32 over 17 bytes, the chunk's name and its 13 bytes of
  // data, and is stored right behind them at byte 29.
  uint32_t sum = ~0U;
  for (const char byte : png.substr(12, 17)) {
    sum ^= static_cast<uint8_t>(byte);
    for (int bit = 0; bit < 8; ++bit) sum = sum >> 1 ^ (sum & 1 ? 0xEDB88320 : 0);
  }
  for (size_t i = 0; i < 4; ++i) png[29 + i] = static_cast<char>(~sum >> (24 - i * 8));
  return png;
}

struct Decoded {
  int width, height;
  std::vector<double> pixel;
};

// The point must lie within the picture. The default is one pixel in from the upper left corner.
Decoded decode(const std::string& bytes, int x = 1, int y = 1) {
  VipsImage* image = vips_image_new_from_buffer(bytes.data(), bytes.size(), "", nullptr);
  EXPECT_TRUE(image) << vips_error_buffer();
  Decoded decoded{vips_image_get_width(image), vips_image_get_height(image), {}};
  double* pixel = nullptr;
  int channels = 0;
  vips_getpoint(image, &pixel, &channels, x, y, nullptr);
  decoded.pixel.assign(pixel, pixel + channels);
  g_free(pixel);
  g_object_unref(image);
  return decoded;
}

Result<FittedImage> fit(const std::string& bytes, std::string_view type, bool cancelled = false) {
  return corvid_image_module_1.fit_image(
      {.bytes = bytes, .mime_type = type, .cancelled = [=] { return cancelled; }});
}

class FitImage : public testing::Test {
 protected:
  static void SetUpTestSuite() { (void)fit("", ""); }  // starts the library, which makes the fixtures too
};

TEST_F(FitImage, LeavesWhatFits) {
  for (const auto& [format, type] : {std::pair{".png", "image/png"}, std::pair{".jpg", "image/jpeg"},
                                     std::pair{".gif", "image/gif"}, std::pair{".webp", "image/webp"}}) {
    // 2000 is the largest side that is left alone.
    const auto fitted = fit(encode(two_halves(2000, 10), format), type);
    ASSERT_TRUE(fitted) << format << ": " << fitted.error().message;
    EXPECT_EQ(fitted->bytes, std::nullopt) << format;
    EXPECT_EQ(fitted->mime_type, type);
    EXPECT_THAT(fitted->notes, IsEmpty());
  }
}

TEST_F(FitImage, TurnsShrinksAndConverts) {
  // 2000/4001 is slightly less than a half, and the height of 149.96 is rounded to 150.
  const auto large = fit(encode(two_halves(4001, 300), ".jpg"), "image/jpeg").value();
  EXPECT_EQ(large.mime_type, "image/png");
  EXPECT_THAT(large.notes, ElementsAre(converted, "[Image resized from 4001x300 to 2000x150.]"));
  EXPECT_EQ(decode(*large.bytes).width, 2000);
  EXPECT_EQ(decode(*large.bytes).height, 150);

  // Each orientation, by where the white half gets.
  const std::pair<int, double> orientations[] = {{2, 0},   {3, 0}, {4, 255}, {5, 255},
                                                 {6, 255}, {7, 0}, {8, 0}};
  // Orientation 1 isn't among them: such a picture is left as it is, and there would be no bytes
  // to decode.
  for (const auto& [orientation, top_left] : orientations) {
    const auto turned = fit(encode(two_halves(64, 32), ".jpg", orientation), "image/jpeg").value();
    EXPECT_THAT(turned.notes, ElementsAre(converted));
    const Decoded decoded = decode(*turned.bytes);
    // Orientations from 5 on swap the sides, so 64x32 becomes 32x64.
    EXPECT_EQ(decoded.width, orientation < 5 ? 64 : 32) << orientation;
    EXPECT_NEAR(decoded.pixel[0], top_left, 3) << orientation;
  }

  const auto line = fit(encode(two_halves(5000, 1), ".png"), "image/png").value();
  EXPECT_THAT(line.notes, ElementsAre("[Image resized from 5000x1 to 2000x1.]"));

  // The caller names no type, so there is nothing to say that it was converted from.
  const auto tiff = fit(encode(two_halves(8, 8), ".tif"), "").value();
  EXPECT_EQ(tiff.mime_type, "image/png");
  EXPECT_THAT(tiff.notes, IsEmpty());
}

// Noise can't be compressed, so this one has too many bytes as PNG.
TEST_F(FitImage, TakesJpegForLargeOnes) {
  // 4.8 million bytes of noise, well over the limit of 3,538,941.
  Bytes pixels = noise(1200, 1000, 4);
  // Makes the upper left corner transparent by its fourth channel. decode() looks at a pixel
  // inside it, and the square is large enough to keep the noise around it away from that pixel.
  for (int y = 0; y < 16; ++y)
    for (int x = 0; x < 16; ++x) pixels.values[static_cast<size_t>(y * 1200 + x) * 4 + 3] = 0;
  const auto fitted = fit(encode(pixels, ".png"), "image/png").value();
  EXPECT_EQ(fitted.mime_type, "image/jpeg");
  EXPECT_THAT(fitted.notes, ElementsAre("[Image converted from image/png to image/jpeg.]"));
  EXPECT_LE(fitted.bytes->size(), 3'538'941);
  EXPECT_GT(decode(*fitted.bytes).pixel[0], 240);  // what was transparent is white
}

// A red, a green and a blue card, on noise that makes a JPEG of them.
TEST_F(FitImage, KeepsTheColoursOfPhotos) {
  // 4.95 million bytes, of which the cards replace 810,000. The noise that remains is still too
  // much for a PNG.
  Bytes pixels = noise(1500, 1100, 3);
  for (int y = 0; y < 300; ++y)
    for (int x = 0; x < 900; ++x)
      for (int channel = 0; channel < 3; ++channel)
        pixels.values[static_cast<size_t>(y * 1500 + x) * 3 + channel] = x / 300 == channel ? 250 : 5;
  const auto fitted = fit(encode(pixels, ".png"), "image/png").value();
  ASSERT_EQ(fitted.mime_type, "image/jpeg");
  for (int card = 0; card < 3; ++card) {
    // The middle of each card, at 150, 450 and 750, far from the edges where JPEG mixes colours.
    const auto colour = decode(*fitted.bytes, card * 300 + 150, 150).pixel;
    for (int channel = 0; channel < 3; ++channel)
      EXPECT_NEAR(colour.at(channel), channel == card ? 250 : 5, 25);
  }
}

TEST_F(FitImage, ReadsAJpegWithoutItsLastMark) {
  // A JPEG ends with a marker of two bytes. The type at the end shows that the file was accepted
  // as it is, since a picture this small would otherwise become a PNG.
  const std::string photo = encode(noise(64, 64, 3), ".jpg");
  const auto fitted = fit(photo.substr(0, photo.size() - 2), "image/jpeg");
  ASSERT_TRUE(fitted) << fitted.error().message;
  EXPECT_EQ(fitted->mime_type, "image/jpeg");
}

TEST_F(FitImage, SaysWhatIsWrong) {
  // 0x7530 is 30000. The suffix makes a string of all eight bytes, where a plain literal would end
  // at the first zero.
  const std::string huge = png_of_size("\0\0\x75\x30\0\0\x75\x30"s);
  const std::string photo = encode(noise(64, 64, 3), ".jpg");
  const std::string small = encode(two_halves(64, 64), ".png");
  const std::tuple<std::string, std::string, std::string> cases[] = {
      {"", "", "the image format is unknown"},
      {"<svg xmlns=\"http://www.w3.org/2000/svg\" width=\"1\" height=\"1\"/>", "",
       "the image format is unknown"},
      {huge, "image/png", "its 30000x30000 pixels take more than 512 MiB"},
      {photo.substr(0, photo.size() / 2), "image/jpeg", "the image is damaged ("},
      {small.substr(0, small.size() / 2), "image/png", "the image is damaged ("},
  };
  for (const auto& [bytes, type, message] : cases) {
    const auto fitted = fit(bytes, type);
    ASSERT_FALSE(fitted) << message;
    EXPECT_THAT(fitted.error().message, HasSubstr(message));
  }
  // Wider than 2000, so that there is scaling to cancel.
  EXPECT_EQ(fit(encode(noise(2500, 20, 3), ".png"), "image/png", true).error().kind, ErrorKind::cancelled);
}

}  // namespace
}  // namespace corvid
