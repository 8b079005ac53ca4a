/*
 * Decides whether a picture can go to a model as it is, and otherwise makes a smaller or converted
 * copy. fit() turns away early with no bytes if nothing has to change; else it scales to the
 * largest side and alternates between encoding and shrinking until the result is small enough. The
 * rest of the program reaches this through the table at the end.
 */
#include "images/fit_image.h"

#include <algorithm>
#include <cmath>

#include "images/image.h"
#include "os/memory.h"

namespace corvid {
namespace {

constexpr int64_t largest_side = 2000;
// As base64 that stays below 4.5 MiB, which model services take.
constexpr size_t most_bytes = 3'538'941;
// A square of 2000 is tried at 2000, 1500, 1125, 843, 632, 474, 355 and 266 pixels.
constexpr int most_attempts = 8;
constexpr int jpeg_qualities[] = {85, 70, 50};
constexpr std::string_view usable_types[] = {"image/png", "image/jpeg", "image/gif", "image/webp"};

// The largest size of the same shape that fits into a box, never a larger one than it was.
ImageSize size_within(ImageSize size, ImageSize box) {
  // Both sides are rounded, to 1 at least, and the smaller of the two ratios then counts for both.
  // 5000x1 in a box of 2000 has the ratios 0.4 and 1, takes 0.4 and becomes 2000x1.
  const auto width = static_cast<double>(size.width), height = static_cast<double>(size.height);
  const double scale =
      std::min({static_cast<double>(box.width) / width, static_cast<double>(box.height) / height, 1.0});
  // Thin lines keep their length.
  const double ratio = std::min(std::max(std::round(width * scale), 1.0) / width,
                                std::max(std::round(height * scale), 1.0) / height);
  return {std::max(std::llround(ratio * width), 1LL), std::max(std::llround(ratio * height), 1LL)};
}

struct Encoded {
  std::string bytes;
  std::string mime_type;
};

// The first encoding that is small enough, best first.
Result<std::optional<Encoded>> encode_small_enough(const Image& image) {
  // An empty result means too many bytes and leads to the next encoding; a real error ends the
  // search through TRY.
  if (auto png = TRY(image.encode_png(most_bytes))) return Encoded{*std::move(png), "image/png"};
  const Image opaque = TRY(image.without_alpha());
  for (const int quality : jpeg_qualities)
    if (auto jpeg = TRY(opaque.encode_jpeg(quality, most_bytes)))
      return Encoded{*std::move(jpeg), "image/jpeg"};
  return std::nullopt;
}

std::vector<std::string> describe_changes(std::string_view old_type, std::string_view type,
                                          ImageSize old_size, ImageSize size) {
  std::vector<std::string> notes;
  if (!old_type.empty() && old_type != type)
    notes.push_back(fmt::format("[Image converted from {} to {}.]", old_type, type));
  if (old_size != size)
    notes.push_back(fmt::format("[Image resized from {}x{} to {}x{}.]", old_size.width, old_size.height,
                                size.width, size.height));
  return notes;
}

Result<FittedImage> fit(const FitRequest& request) {
  const Image original = TRY(Image::open(request.bytes, request.cancelled));
  const ImageSize old_size = original.size();
  ImageSize size = size_within(old_size, {largest_side, largest_side});
  if (std::ranges::find(usable_types, request.mime_type) != std::end(usable_types) && size == old_size &&
      original.upright() && request.bytes.size() <= most_bytes) {
    // The original bytes are about to be passed on, so damage has to be found here.
    TRY(original.check());
    return FittedImage{.mime_type = std::string(request.mime_type)};
  }
  Image image = TRY(original.resize(size));
  for (int attempt = 0; attempt < most_attempts; ++attempt) {
    if (auto encoded = TRY(encode_small_enough(image)))
      return FittedImage{.bytes = std::move(encoded->bytes),
                         .mime_type = encoded->mime_type,
                         .notes = describe_changes(request.mime_type, encoded->mime_type, old_size, size)};
    // Notes compare with `old_size`, so several rounds of shrinking still give a single note.
    size = size_within(size,
                       {std::max<int64_t>(size.width * 3 / 4, 1), std::max<int64_t>(size.height * 3 / 4, 1)});
    image = TRY(image.resize(size));
  }
  return fail("Image could not be resized below the inline image size limit");
}

Result<FittedImage> fit_image(const FitRequest& request) {
  auto fitted = fit(request);
  // Runs after fit() has returned, when its images are already freed.
  return_small_blocks();  // tens of megabytes in pieces would stay with the program for good
  return fitted;
}

}  // namespace

extern "C" [[gnu::visibility("default")]] const ImageModule corvid_image_module_1{.fit_image = fit_image};

}  // namespace corvid
