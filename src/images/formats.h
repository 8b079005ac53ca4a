// The formats that the image library doesn't read, or not from strangers: each has a small decoder in
// formats/.
#pragma once

#include <optional>

#include "images/picture.h"

namespace corvid {

struct PictureFormat {
  bool (*matches)(std::string_view bytes);
  Result<Picture> (*decode)(std::string_view bytes);
};

/// The format that the first bytes tell; null for all else.
const PictureFormat* find_picture_format(std::string_view bytes);

/// The file that an icon has in place of a bitmap, if it does.
std::optional<std::string_view> find_png_in_icon(std::string_view bytes);

}  // namespace corvid
