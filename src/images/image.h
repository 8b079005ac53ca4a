// An image as the image library holds it: of any format, read only as far as somebody looks.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "images/picture.h"

// As the library names them.
typedef struct _VipsImage VipsImage;    // NOLINT(bugprone-reserved-identifier)
typedef struct _VipsTarget VipsTarget;  // NOLINT(bugprone-reserved-identifier)

namespace corvid {

struct ImageSize {
  int64_t width = 0;
  int64_t height = 0;
  bool operator==(const ImageSize&) const = default;
};

/// Asked often, from any thread, while an image is worked on. Once it says yes, the work fails.
using CancelCheck = std::function<bool()>;

/// The library has one place for its errors: work on one image at a time.
class Image {
 public:
  /// Reads only what the image says of itself, and refuses what is too large. It can then be read once.
  /// What it is given must outlive it, and all that is made of it.
  static Result<Image> open(std::string_view bytes, const CancelCheck& cancelled);

  /// Once it is upright.
  ImageSize size() const;
  /// False when its metadata ask for it to be turned or flipped.
  bool upright() const;

  /// Decodes it to its end, and fails if anything is missing.
  Result<> check() const;
  /// A copy that stands upright, of exactly that size, in the usual colours with 8 bits each.
  Result<Image> resize(ImageSize size) const;
  /// A copy that lies on white.
  Result<Image> without_alpha() const;

  /// The encoded bytes; nothing when there would be more than `limit`.
  Result<std::optional<std::string>> encode_png(size_t limit) const;
  Result<std::optional<std::string>> encode_jpeg(int quality, size_t limit) const;

 private:
  struct Release {
    void operator()(VipsImage* image) const;
  };
  Image(VipsImage* image, const CancelCheck& cancelled) : image_(image), cancelled_(&cancelled) {}
  static Result<Image> from_picture(Picture picture, const CancelCheck& cancelled);
  /// Works out all of its pixels, and keeps them where there is a copy for them.
  Result<> read_all(VipsImage* copy = nullptr) const;
  Result<Image> in_memory() const;
  Result<std::optional<std::string>> encode(std::string_view format, size_t limit,
                                            const std::function<int(VipsTarget*)>& save) const;

  std::unique_ptr<VipsImage, Release> image_;
  const CancelCheck* cancelled_;
};

}  // namespace corvid
