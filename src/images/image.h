// An image as the image library holds it: of any format, read only as far as somebody looks.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "images/picture.h"

typedef struct _VipsImage VipsImage;  // as the library names it

namespace corvid {

struct ImageSize {
  int64_t width = 0;
  int64_t height = 0;
  bool operator==(const ImageSize&) const = default;
};

/// Asked often, from any thread, while an image is worked on.
using CancelCheck = std::function<bool()>;

class Image {
 public:
  /// Reads only what the image says of itself, and refuses what is too large. `bytes` must outlive it.
  static Result<Image> open(std::string_view bytes);

  /// Once it is upright.
  ImageSize size() const;
  /// False when its metadata ask for it to be turned or flipped.
  bool upright() const;

  /// Decodes it to its end, and fails if anything is missing.
  Result<> check(const CancelCheck& cancelled) const;
  /// A copy that stands upright, of exactly that size, in the usual colours with 8 bits each.
  Result<Image> resize(ImageSize size, const CancelCheck& cancelled) const;
  /// A copy that lies on white.
  Result<Image> without_alpha(const CancelCheck& cancelled) const;

  /// The encoded bytes; nothing when there would be more than `limit`.
  Result<std::optional<std::string>> encode_png(size_t limit, const CancelCheck& cancelled) const;
  Result<std::optional<std::string>> encode_jpeg(int quality, size_t limit,
                                                 const CancelCheck& cancelled) const;

 private:
  struct Release {
    void operator()(VipsImage* image) const;
  };
  explicit Image(VipsImage* image) : image_(image) {}
  static Result<Image> from_picture(Picture picture);
  static Result<Image> in_memory(Image image, const CancelCheck& cancelled);

  std::unique_ptr<VipsImage, Release> image_;
};

}  // namespace corvid
