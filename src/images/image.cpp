#include "images/image.h"

#include <vips/vips.h>

#include <algorithm>

#include "images/formats.h"

// Stands in for the library's own. Its threads leave after 15 seconds without work, and one that is just
// leaving can still be given some: then nobody does it, and whoever waits for the image waits for ever. Here
// they stay.
extern "C" [[gnu::visibility("default")]] int vips_semaphore_down_timeout(VipsSemaphore* work, gint64) {
  return vips_semaphore_down(work);
}

// The library sets a variable when it starts. Other threads read the environment meanwhile, and what they
// start would inherit it.
extern "C" [[gnu::visibility("default")]] gboolean g_setenv(const gchar*, const gchar*, gboolean) {
  return TRUE;
}

namespace corvid {
namespace {

// It has readers for much else, not all of them fit for bytes from strangers.
constexpr std::string_view readers[] = {"VipsForeignLoadPng", "VipsForeignLoadJpeg", "VipsForeignLoadNsgif",
                                        "VipsForeignLoadWebp", "VipsForeignLoadTiff"};

// The library's words, without the name of its part in front.
std::string take_library_error() {
  std::string text = vips_error_buffer();
  vips_error_clear();
  text.resize(std::min(text.find('\n'), text.size()));
  const size_t part = text.find(": ");
  return part == std::string::npos ? text : text.substr(part + 2);
}

std::unexpected<Error> damaged() {
  return fail(ErrorKind::invalid, "the image is damaged ({})", take_library_error());
}

Result<> start_library() {
  static const bool started = [] {
    if (vips_init("corvid") != 0) return false;
    // Each image comes once, so remembered results would only take memory.
    vips_cache_set_max(0);
    vips_concurrency_set(2);  // more threads take more memory and are hardly quicker
    vips_operation_block_set("VipsForeignLoad", TRUE);
    for (const std::string_view reader : readers) vips_operation_block_set(reader.data(), FALSE);
    // It would tell the terminal of each damaged image.
    g_log_set_handler(
        "VIPS", G_LOG_LEVEL_WARNING, [](const char*, GLogLevelFlags, const char*, void*) {}, nullptr);
    return true;
  }();
  if (!started) return fail("the image library does not start ({})", take_library_error());
  vips_error_clear();
  return {};
}

constexpr std::string_view jpeg_start = "\xFF\xD8", jpeg_scan = "\xFF\xDA", jpeg_end = "\xFF\xD9";

// Some programs leave out the mark behind the last pixel.
bool is_jpeg_without_end(std::string_view bytes) {
  const size_t scan = bytes.starts_with(jpeg_start) ? bytes.rfind(jpeg_scan) : bytes.npos;
  return scan != bytes.npos && bytes.find(jpeg_end, scan) == bytes.npos;
}

// With the mark, the library only leaves a word about missing pixels.
VipsSource* source_with_jpeg_end(std::string_view bytes) {
  const std::string whole = std::string(bytes) + std::string(jpeg_end);
  VipsBlob* blob = vips_blob_copy(whole.data(), whole.size());
  VipsSource* source = vips_source_new_from_blob(blob);
  vips_area_unref(VIPS_AREA(blob));
  return source;
}

template <class Object>
struct Unref {
  void operator()(Object* object) const { g_object_unref(object); }
};

// Where encoded bytes go. Refuses more than the limit, which ends the encoding.
struct Output {
  std::string bytes;
  size_t limit;
  const CancelCheck& cancelled;
  bool too_large = false;

  static gint64 write(VipsTargetCustom*, const void* data, gint64 size, Output* output) {
    output->too_large |= output->bytes.size() + static_cast<size_t>(size) > output->limit;
    if (output->too_large || output->cancelled()) return -1;
    output->bytes.append(static_cast<const char*>(data), static_cast<size_t>(size));
    return size;
  }
};

}  // namespace

void Image::Release::operator()(VipsImage* image) const {
  g_object_unref(image);
}

Result<Image> Image::from_picture(Picture picture, const CancelCheck& cancelled) {
  auto kept = std::make_unique<Picture>(std::move(picture));
  VipsImage* image = vips_image_new_from_memory(kept->pixels.data(), kept->pixels.size() * sizeof(Pixel),
                                                static_cast<int>(kept->width), static_cast<int>(kept->height),
                                                sizeof(Pixel), VIPS_FORMAT_UCHAR);
  if (!image) return fail("{}", take_library_error());
  image->Type = VIPS_INTERPRETATION_sRGB;
  g_signal_connect(image, "postclose", G_CALLBACK(+[](VipsImage*, Picture* picture) { delete picture; }),
                   kept.release());
  return Image(image, cancelled);
}

Result<Image> Image::open(std::string_view bytes, const CancelCheck& cancelled) {
  TRY(start_library());
  if (const auto png = find_png_in_icon(bytes)) bytes = *png;
  if (const PictureFormat* format = find_picture_format(bytes))
    return from_picture(TRY(format->decode(bytes)), cancelled);

  const bool without_end = is_jpeg_without_end(bytes);
  const std::unique_ptr<VipsSource, Unref<VipsSource>> source(
      without_end ? source_with_jpeg_end(bytes) : vips_source_new_from_memory(bytes.data(), bytes.size()));
  const char* found = vips_foreign_find_load_source(source.get());
  vips_error_clear();
  const std::string_view reader = found ? found : "";
  if (std::ranges::none_of(readers, [&](std::string_view each) { return reader.starts_with(each); }))
    return fail(ErrorKind::not_supported, "the image format is unknown");
  VipsImage* image = vips_image_new_from_source(source.get(), "", "access", VIPS_ACCESS_SEQUENTIAL, "fail-on",
                                                VIPS_FAIL_ON_ERROR, nullptr);
  if (!image) return damaged();
  Image opened(image, cancelled);
  TRY(check_picture_size(static_cast<uint64_t>(vips_image_get_width(image)),
                         static_cast<uint64_t>(vips_image_get_height(image)), VIPS_IMAGE_SIZEOF_PEL(image)));
  if (!without_end) return opened;
  Image whole = TRY(opened.in_memory());
  if (*vips_error_buffer() != 0) return damaged();
  return whole;
}

ImageSize Image::size() const {
  const ImageSize size{vips_image_get_width(image_.get()), vips_image_get_height(image_.get())};
  return vips_image_get_orientation_swap(image_.get()) ? ImageSize{size.height, size.width} : size;
}

bool Image::upright() const {
  return vips_image_get_orientation(image_.get()) == 1;
}

// The library has loops of its own for this, with threads, but they now and then miss an error at the end.
Result<> Image::read_all(VipsImage* copy) const {
  const std::unique_ptr<VipsRegion, Unref<VipsRegion>> region(vips_region_new(image_.get()));
  const int width = vips_image_get_width(image_.get()), height = vips_image_get_height(image_.get());
  for (int top = 0; top < height; top += 32) {
    if ((*cancelled_)()) return fail_cancelled();
    const VipsRect strip{0, top, width, std::min(32, height - top)};
    if (vips_region_prepare(region.get(), &strip) != 0) return damaged();
    for (int y = top; copy && y < top + strip.height; ++y)
      if (vips_image_write_line(copy, y, VIPS_REGION_ADDR(region.get(), 0, y)) != 0) return damaged();
  }
  return {};
}

Result<Image> Image::in_memory() const {
  Image copy(vips_image_new_memory(), *cancelled_);
  if (vips_image_pipelinev(copy.image_.get(), VIPS_DEMAND_STYLE_THINSTRIP, image_.get(), nullptr) != 0)
    return damaged();
  TRY(read_all(copy.image_.get()));
  return copy;
}

Result<> Image::check() const {
  return read_all();
}

Result<Image> Image::resize(ImageSize size) const {
  if (vips_image_get_orientation_swap(image_.get())) std::swap(size.width, size.height);
  VipsImage* resized = nullptr;
  const auto resize_from = [&](const char* profile) {
    return vips_thumbnail_image(image_.get(), &resized, static_cast<int>(size.width), "height",
                                static_cast<int>(size.height), "size", VIPS_SIZE_FORCE, "no-rotate", TRUE,
                                "export-profile", profile, nullptr) == 0;
  };
  // Its colours may be of another kind, which its profile tells. Some profiles are of no use.
  const bool has_profile = vips_image_get_typeof(image_.get(), VIPS_META_ICC_NAME) != 0;
  if (!(has_profile && resize_from("srgb")) && !resize_from(nullptr)) return damaged();
  Image lying = TRY(Image(resized, *cancelled_).in_memory());
  if (lying.upright()) return lying;
  VipsImage* turned = nullptr;
  if (vips_autorot(lying.image_.get(), &turned, nullptr) != 0) return damaged();
  return Image(turned, *cancelled_).in_memory();
}

Result<Image> Image::without_alpha() const {
  if (!vips_image_hasalpha(image_.get())) return in_memory();  // flattening would take colours for it
  const std::unique_ptr<VipsArrayDouble,
                        decltype([](VipsArrayDouble* array) { vips_area_unref(VIPS_AREA(array)); })>
      white(vips_array_double_newv(1, 255.0));
  VipsImage* flat = nullptr;
  if (vips_flatten(image_.get(), &flat, "background", white.get(), nullptr) != 0) return damaged();
  return Image(flat, *cancelled_).in_memory();
}

Result<std::optional<std::string>> Image::encode(std::string_view format, size_t limit,
                                                 const std::function<int(VipsTarget*)>& save) const {
  Output output{.bytes = {}, .limit = limit, .cancelled = *cancelled_};
  const std::unique_ptr<VipsTargetCustom, Unref<VipsTargetCustom>> target(vips_target_custom_new());
  g_signal_connect(target.get(), "write", G_CALLBACK(Output::write), &output);
  const bool saved = save(VIPS_TARGET(target.get())) == 0;
  const std::string reason = take_library_error();
  if (output.too_large) return std::nullopt;
  if ((*cancelled_)()) return fail_cancelled();
  if (!saved) return fail("Failed to encode {}: {}", format, reason);
  return std::move(output.bytes);
}

Result<std::optional<std::string>> Image::encode_png(size_t limit) const {
  return encode("PNG", limit, [&](VipsTarget* target) {
    return vips_pngsave_target(image_.get(), target, "strip", TRUE, nullptr);
  });
}

Result<std::optional<std::string>> Image::encode_jpeg(int quality, size_t limit) const {
  return encode("JPEG", limit, [&](VipsTarget* target) {
    return vips_jpegsave_target(image_.get(), target, "Q", quality, "strip", TRUE, nullptr);
  });
}

}  // namespace corvid
