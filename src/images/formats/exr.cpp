// OpenEXR images, read by the library of that name.
#include <half.h>
#include <openexr.h>

#include <algorithm>
#include <cstdlib>

#include "images/formats/decoders.h"

namespace corvid {
namespace {

// Gives the library what is left if it asks for more, so a read at the end may be short. The
// offset is checked first because copy throws when it lies beyond the end.
int64_t read_bytes(exr_const_context_t, void* bytes, void* target, uint64_t size, uint64_t offset,
                   exr_stream_error_func_ptr_t) {
  const auto& all = *static_cast<const std::string_view*>(bytes);
  return offset > all.size() ? -1 : static_cast<int64_t>(all.copy(static_cast<char*>(target), size, offset));
}

int64_t count_bytes(exr_const_context_t, void* bytes) {
  return static_cast<int64_t>(static_cast<const std::string_view*>(bytes)->size());
}

// What a damaged file leaves out must not show what was in memory before.
void* allocate(size_t size) {
  return std::calloc(1, size);
}

uint8_t byte_of_half(Imath::half light) {
  // A half has just 65536 bit patterns, so the conversion is worked out once for all of them, on
  // the first call, and then looked up by bits. Infinities and NaN have their places in the table
  // as well.
  static const auto bytes = [] {
    std::array<uint8_t, 65536> made;
    for (uint32_t bits = 0; bits < made.size(); ++bits)
      made[bits] = byte_of_light(Imath::half(Imath::half::FromBits, static_cast<uint16_t>(bits)));
    return made;
  }();
  return bytes[light.bits()];
}

// The library writes straight into these fields, with the size of the struct as its stride. A
// channel the file lacks keeps its value from here: black for colours, opaque for alpha.
struct Light {
  Imath::half red{0.F}, green{0.F}, blue{0.F}, alpha{1.F};

  // The colours are multiplied by alpha.
  Pixel to_pixel() const {
    if (alpha >= 1) return {byte_of_half(red), byte_of_half(green), byte_of_half(blue)};
    // Written this way round so that NaN ends here too, and the divisions below have a divisor
    // above zero.
    if (!(alpha > 0)) return {.alpha = 0};
    // The quotient is a float and so bypasses the table. Red 0.25 at alpha 0.5 is light of 0.5,
    // and that alpha becomes 128.
    return {byte_of_light(red / alpha), byte_of_light(green / alpha), byte_of_light(blue / alpha),
            static_cast<uint8_t>(std::lround(alpha * 255))};
  }
};

// Owns the library's context for one picture, so that it is closed on whichever path decode
// returns. The library keeps a pointer to bytes_, and a copy would close the same context twice;
// therefore copying is ruled out.
class Decoder {
 public:
  explicit Decoder(std::string_view bytes) : bytes_(bytes) {}
  ~Decoder() { exr_finish(&file_); }
  Decoder(const Decoder&) = delete;
  Decoder& operator=(const Decoder&) = delete;

  Result<Picture> decode() {
    exr_context_initializer_t start = EXR_DEFAULT_CONTEXT_INITIALIZER;
    // Without a handler the library would print its messages; failures are seen from the results
    // instead.
    start.error_handler_fn = [](exr_const_context_t, exr_result_t, const char*) {};
    start.alloc_fn = allocate;
    start.free_fn = std::free;
    start.user_data = &bytes_;
    start.read_fn = read_bytes;
    start.size_fn = count_bytes;
    exr_storage_t storage{};
    exr_attr_box2i_t window{};
    // The window comes from the file and may start anywhere, even below zero. Both ends belong to
    // it, so one that is turned around is refused before sizes are computed.
    if (exr_start_read(&file_, "image", &start) != EXR_ERR_SUCCESS ||
        exr_get_storage(file_, 0, &storage) != EXR_ERR_SUCCESS ||
        exr_get_data_window(file_, 0, &window) != EXR_ERR_SUCCESS || window.max.x < window.min.x ||
        window.max.y < window.min.y)
      return damaged_picture();
    // The other kinds of storage hold a varying number of samples for a pixel.
    if (storage != EXR_STORAGE_SCANLINE && storage != EXR_STORAGE_TILED) return unsupported_picture();
    // Subtracted in 64 bits, as the ends can lie further apart than 32 bits with a sign can hold.
    // From -2 to 5 there are 8 columns.
    const auto width = static_cast<uint64_t>(int64_t{window.max.x} - window.min.x + 1);
    const auto height = static_cast<uint64_t>(int64_t{window.max.y} - window.min.y + 1);
    // No picture is compressed that well.
    if (width * height / 4096 > bytes_.size()) return damaged_picture();
    picture_ = TRY(make_picture(width, height));
    // Rows are asked for by their place in the window, tiles by their index from zero, so only
    // read_rows needs the start.
    const bool complete = storage == EXR_STORAGE_TILED ? read_tiles() : read_rows(window.min.y);
    if (!complete) return damaged_picture();
    return std::move(picture_);
  }

 private:
  bool read_rows(int32_t first) {
    int32_t rows = 0;
    // The number of rows in a chunk depends on the compression. It is the step of the loop, which
    // would not end with zero.
    if (exr_get_scanlines_per_chunk(file_, 0, &rows) != EXR_ERR_SUCCESS || rows <= 0) return false;
    for (uint32_t y = 0; y < picture_.height; y += static_cast<uint32_t>(rows)) {
      exr_chunk_info_t chunk{};
      if (exr_read_scanline_chunk_info(file_, 0, first + static_cast<int32_t>(y), &chunk) !=
              EXR_ERR_SUCCESS ||
          !read_chunk(chunk, 0, y))
        return false;
    }
    return true;
  }

  bool read_tiles() {
    uint32_t width = 0, height = 0;
    exr_tile_level_mode_t levels{};
    exr_tile_round_mode_t rounding{};
    if (exr_get_tile_descriptor(file_, 0, &width, &height, &levels, &rounding) != EXR_ERR_SUCCESS ||
        width == 0 || height == 0)
      return false;
    // Counted in 64 bits, so that adding a huge tile size cannot wrap to a place inside the
    // picture again. Only level 0, the full size, is read.
    for (uint64_t y = 0; y < picture_.height; y += height)
      for (uint64_t x = 0; x < picture_.width; x += width) {
        exr_chunk_info_t chunk{};
        if (exr_read_tile_chunk_info(file_, 0, static_cast<int>(x / width), static_cast<int>(y / height), 0,
                                     0, &chunk) != EXR_ERR_SUCCESS ||
            !read_chunk(chunk, static_cast<uint32_t>(x), static_cast<uint32_t>(y)))
          return false;
      }
    return true;
  }

  bool read_chunk(const exr_chunk_info_t& chunk, uint32_t left, uint32_t top) {
    // The sizes derive from the file, so they are limited before memory is taken for the lights
    // here and for unpacking in the library.
    if (chunk.width <= 0 || chunk.height <= 0 || chunk.unpacked_size > largest_picture ||
        !check_picture_size(static_cast<uint64_t>(chunk.width), static_cast<uint64_t>(chunk.height),
                            sizeof(Light)))
      return false;
    const auto width = static_cast<uint32_t>(chunk.width), height = static_cast<uint32_t>(chunk.height);
    std::vector<Light> lights(size_t{width} * height);
    if (!decode_chunk(chunk, lights)) return false;
    // A chunk may reach over the right or lower edge, and the rest is cut off. The subtractions
    // cannot go below zero, since both callers stop before the edge.
    for (uint32_t y = 0; y < std::min(height, picture_.height - top); ++y)
      for (uint32_t x = 0; x < std::min(width, picture_.width - left); ++x)
        picture_.at(left + x, top + y) = lights[size_t{y} * width + x].to_pixel();
    return true;
  }

  bool decode_chunk(const exr_chunk_info_t& chunk, std::vector<Light>& lights) const {
    exr_decode_pipeline_t work = EXR_DECODE_PIPELINE_INITIALIZER;
    bool decoded = exr_decoding_initialize(file_, 0, &chunk, &work) == EXR_ERR_SUCCESS;
    // The pipeline has its own pair of functions for memory, apart from those of the context; they
    // have to match each other.
    work.alloc_fn = [](exr_transcoding_pipeline_buffer_id_t, size_t size) { return allocate(size); };
    work.free_fn = [](exr_transcoding_pipeline_buffer_id_t, void* buffer) { std::free(buffer); };
    bool is_grey = false;
    for (int i = 0; decoded && i < work.channel_count; ++i) {
      exr_coding_channel_info_t& channel = work.channels[i];
      const std::string_view name = channel.channel_name;
      // Grey goes into red and is spread to the other colours after decoding. Channels of other
      // names, those in named layers included, are left out.
      Imath::half Light::* target = name == "R" || name == "Y" ? &Light::red
                                    : name == "G"              ? &Light::green
                                    : name == "B"              ? &Light::blue
                                    : name == "A"              ? &Light::alpha
                                                               : nullptr;
      // A channel stored at lower resolution would not fill the grid of lights. Without a target
      // the library skips it, and the defaults stay.
      if (!target || channel.width != chunk.width || channel.height != chunk.height) continue;
      is_grey |= name == "Y";
      // Starts at this field of the first light and steps over whole lights: 8 bytes to the next
      // pixel, 64 to the next row in a chunk 8 wide.
      channel.decode_to_ptr = reinterpret_cast<uint8_t*>(&(lights.front().*target));
      channel.user_pixel_stride = sizeof(Light);
      channel.user_line_stride = chunk.width * static_cast<int32_t>(sizeof(Light));
      channel.user_bytes_per_element = sizeof(Imath::half);
      // Channels of other number types are converted by the library.
      channel.user_data_type = EXR_PIXEL_HALF;
    }
    // The routines are chosen by the targets and strides, so this has to follow the loop.
    decoded = decoded && exr_decoding_choose_default_routines(file_, 0, &work) == EXR_ERR_SUCCESS &&
              exr_decoding_run(file_, 0, &work) == EXR_ERR_SUCCESS;
    // Reached after a failure too, so that buffers are released in either case.
    exr_decoding_destroy(file_, &work);
    if (is_grey)
      for (Light& light : lights) light.green = light.blue = light.red;
    return decoded;
  }

  std::string_view bytes_;
  exr_context_t file_ = nullptr;
  Picture picture_;
};

}  // namespace

Result<Picture> decode_exr(std::string_view bytes) {
  return Decoder(bytes).decode();
}

}  // namespace corvid
