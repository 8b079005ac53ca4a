// The portable pixmaps: black and white, grey or coloured, as text or as bytes, and their successor
// with a header of named lines.
#include <algorithm>

#include "images/formats/decoders.h"

namespace corvid {
namespace {

constexpr std::string_view white_space = " \t\r\n\v\f";

struct Header {
  uint32_t width = 0;
  uint32_t height = 0;
  uint32_t channels = 1;
  uint32_t most = 1;  // what a channel can be
};

// Reads the header from the front of `text_`. Pixels written as text go on consuming `text_`,
// while those in bytes come through a `ByteReader` over what the header left. Trouble is gathered
// in `damaged_`, which ends the loops and makes `decode` refuse the picture. `bytes` must hold at
// least two characters.
class Decoder {
 public:
  explicit Decoder(std::string_view bytes) : kind_(bytes[1]), text_(bytes.substr(2)) {}

  Result<Picture> decode() {
    if (kind_ == '7')
      read_named_lines();
    else
      read_numbers();
    if (damaged_ || header_.most == 0 || header_.most > 65535 || header_.channels == 0 ||
        header_.channels > 4)
      return damaged_picture();
    // A channel written as text takes at least one character, so the bound holds for text too.
    // Input that passes and still ends early is caught row by row below.
    if (smallest_size() > text_.size()) return damaged_picture();
    Picture picture = TRY(make_picture(header_.width, header_.height));
    ByteReader input(text_);
    for (uint32_t y = 0; y < picture.height && !damaged_; ++y) {
      read_row(input, &picture.at(0, y));
      damaged_ |= input.missed_some();
    }
    if (damaged_) return damaged_picture();
    return picture;
  }

 private:
  bool is_text() const { return kind_ <= '3'; }
  bool is_bitmap() const { return kind_ == '1' || kind_ == '4'; }

  // Before memory is taken for the pixels.
  uint64_t smallest_size() const {
    // Numbers have at most 9 digits and channels are at most 4 by now, so the product stays below
    // 4 * 10^18 and fits. Bitmap rows in bytes are rounded up: 10 pixels take (10 + 7) / 8 = 2
    // bytes.
    const uint64_t row = uint64_t{header_.width} * header_.channels;
    return header_.height * (kind_ == '4' ? (row + 7) / 8 : row);
  }

  void read_numbers() {
    header_.width = number();
    header_.height = number();
    // A bitmap has no such number in its header and keeps the 1 from `Header`.
    if (!is_bitmap()) header_.most = number();
    if (kind_ == '3' || kind_ == '6') header_.channels = 3;
    // Just one character parts the header from the bytes. Skipping all white space would eat
    // pixels that happen to have such values.
    if (!is_text()) text_.remove_prefix(std::min<size_t>(text_.size(), 1));
  }

  // Lines may come in any order, and an unknown name is passed over word by word. Without ENDHDR,
  // `word` comes back empty at the end of the text and sets `damaged_`, which ends the loop. A
  // width or height that was not given stays 0 and is refused by `make_picture`.
  void read_named_lines() {
    while (!damaged_) {
      const std::string_view name = word();
      if (name == "ENDHDR") break;
      if (name == "WIDTH") header_.width = number();
      if (name == "HEIGHT") header_.height = number();
      if (name == "DEPTH") header_.channels = number();
      if (name == "MAXVAL") header_.most = number();
      if (name == "TUPLTYPE") word();
    }
    text_.remove_prefix(std::min<size_t>(text_.size(), 1));
  }

  std::string_view word() {
    while (true) {
      // Searches that find nothing give `npos`, so they are cut to the size. A comment is dropped
      // up to its line break, which the next round skips as white space.
      text_.remove_prefix(std::min(text_.find_first_not_of(white_space), text_.size()));
      if (!text_.starts_with('#')) break;
      text_.remove_prefix(std::min(text_.find('\n'), text_.size()));
    }
    const std::string_view word = text_.substr(0, text_.find_first_of(white_space));
    text_.remove_prefix(word.size());
    damaged_ |= word.empty();
    return word;
  }

  uint32_t number() {
    const std::string_view digits = word();
    uint32_t value = 0;
    // Nine digits give at most 999999999, which fits 32 bits. Longer numbers are marked as
    // damaged, and only their first nine digits are worked out.
    damaged_ |= digits.size() > 9;
    for (const char digit : digits.substr(0, 9)) {
      damaged_ |= digit < '0' || digit > '9';
      value = value * 10 + static_cast<uint32_t>(digit - '0');
    }
    return value;
  }

  uint32_t channel(ByteReader& input) {
    if (kind_ == '1') {  // its digits may stand without space between them
      text_.remove_prefix(std::min(text_.find_first_not_of(white_space), text_.size()));
      const char digit = text_.empty() ? '?' : text_.front();
      damaged_ |= digit != '0' && digit != '1';
      text_.remove_prefix(std::min<size_t>(text_.size(), 1));
      // In bitmaps 0 is white and 1 is black. With `most` at 1, the 1 returned for white becomes
      // 255 in `read_row`.
      return digit == '0' ? 1 : 0;
    }
    if (is_text()) return number();
    return header_.most < 256 ? input.byte() : input.big16();
  }

  void read_row(ByteReader& input, Pixel* row) {
    uint32_t bits = 0;
    for (uint32_t x = 0; x < header_.width && !damaged_; ++x) {
      if (kind_ == '4') {
        // The highest bit is the leftmost pixel, and shifting brings the next one under 0x80. Each
        // row begins with a new byte, so unused bits at the end of the row before are dropped.
        bits = x % 8 == 0 ? input.byte() : bits << 1;
        const uint8_t grey = bits & 0x80 ? 0 : 255;
        row[x] = {grey, grey, grey};
        continue;
      }
      std::array<uint8_t, 4> channels = {};
      // Values above `most` are cut to it, then scaled to 255: 7 of 15 becomes 7 * 255 / 15 = 119.
      // Even 65535 * 255 fits 32 bits.
      for (uint32_t i = 0; i < header_.channels; ++i)
        channels[i] = static_cast<uint8_t>(std::min(channel(input), header_.most) * 255 / header_.most);
      const bool grey = header_.channels < 3;
      // Two channels are grey and alpha, four are colours and alpha; alpha comes last.
      const bool has_alpha = header_.channels % 2 == 0;
      row[x] = {channels[0], channels[grey ? 0 : 1], channels[grey ? 0 : 2],
                has_alpha ? channels[header_.channels - 1] : uint8_t{255}};
    }
  }

  const char kind_;
  std::string_view text_;
  Header header_;
  bool damaged_ = false;
};

}  // namespace

Result<Picture> decode_pnm(std::string_view bytes) {
  return Decoder(bytes).decode();
}

}  // namespace corvid
