#include "images/image.h"

#include <vips/vips.h>

#include <algorithm>

#include "images/formats.h"

namespace corvid {
namespace {

// The library's words, without the name of its part in front.
std::string take_library_error() {
  std::string text = vips_error_buffer();
  vips_error_clear();
  text.resize(std::min(text.find('\n'), text.size()));
  const size_t part = text.find(": ");
  return part == std::string::npos ? text : text.substr(part + 2);
}

// It has readers for much else, not all of them fit for bytes from strangers.
constexpr std::string_view readers[] = {"VipsForeignLoadPng", "VipsForeignLoadJpeg", "VipsForeignLoadNsgif",
                                        "VipsForeignLoadWebp", "VipsForeignLoadTiff"};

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
  if (!started) return fail("the image library does not start: {}", take_library_error());
  return {};
}

template <class Object>
struct Unref {
  void operator()(Object* object) const { g_object_unref(object); }
};

void stop_if_cancelled(VipsImage* image, VipsProgress*, const CancelCheck* cancelled) {
  if ((*cancelled)()) vips_image_set_kill(image, TRUE);
}

std::unexpected<Error> decoding_failed(const CancelCheck& cancelled) {
  const std::string reason = take_library_error();
  if (cancelled()) return fail_cancelled();
  return fail(ErrorKind::invalid, "the image is damaged ({})", reason);
}

// Where encoded bytes go. Refuses more than the limit, which ends the encoding.
struct Output {
  std::string bytes;
  size_t limit;
  const CancelCheck& cancelled;
  bool too_large = false;

  static gint64 write(VipsTargetCustom*, const void* data, gint64 size, Output* output) {
    output->too_large = output->bytes.size() + static_cast<size_t>(size) > output->limit;
    if (output->too_large || output->cancelled()) return -1;
    output->bytes.append(static_cast<const char*>(data), static_cast<size_t>(size));
    return size;
  }
};

Result<std::optional<std::string>> encode(std::string_view format, size_t limit, const CancelCheck& cancelled,
                                          const std::function<int(VipsTarget*)>& save) {
  Output output{.bytes = {}, .limit = limit, .cancelled = cancelled};
  const std::unique_ptr<VipsTargetCustom, Unref<VipsTargetCustom>> target(vips_target_custom_new());
  g_signal_connect(target.get(), "write", G_CALLBACK(Output::write), &output);
  const bool saved = save(VIPS_TARGET(target.get())) == 0;
  const std::string reason = take_library_error();
  if (output.too_large) return std::nullopt;
  if (cancelled()) return fail_cancelled();
  if (!saved) return fail("Failed to encode {}: {}", format, reason);
  return std::move(output.bytes);
}

}  // namespace

void Image::Release::operator()(VipsImage* image) const {
  g_object_unref(image);
}

Result<Image> Image::from_picture(Picture picture) {
  const auto kept = std::make_unique<Picture>(std::move(picture)).release();
  VipsImage* image = vips_image_new_from_memory(kept->pixels.data(), kept->pixels.size() * sizeof(Pixel),
                                                static_cast<int>(kept->width), static_cast<int>(kept->height),
                                                sizeof(Pixel), VIPS_FORMAT_UCHAR);
  if (!image) {
    delete kept;
    return fail("{}", take_library_error());
  }
  image->Type = VIPS_INTERPRETATION_sRGB;
  g_signal_connect(image, "postclose", G_CALLBACK(+[](VipsImage*, Picture* picture) { delete picture; }),
                   kept);
  return Image(image);
}

Result<Image> Image::open(std::string_view bytes) {
  TRY(start_library());
  if (const auto png = find_png_in_icon(bytes)) bytes = *png;
  if (const PictureFormat* format = find_picture_format(bytes))
    return from_picture(TRY(format->decode(bytes)));
  const std::unique_ptr<VipsSource, Unref<VipsSource>> source(
      vips_source_new_from_memory(bytes.data(), bytes.size()));
  const char* found = vips_foreign_find_load_source(source.get());
  vips_error_clear();
  if (std::ranges::none_of(readers,
                           [&](auto reader) { return found && std::string_view(found).starts_with(reader); }))
    return fail(ErrorKind::not_supported, "the image format is unknown");
  VipsImage* image = vips_image_new_from_source(source.get(), "", "access", VIPS_ACCESS_SEQUENTIAL, "fail-on",
                                                VIPS_FAIL_ON_ERROR, nullptr);
  if (!image) return fail(ErrorKind::invalid, "the image is damaged ({})", take_library_error());
  Image opened(image);
  TRY(check_picture_size(vips_image_get_width(image), vips_image_get_height(image),
                         VIPS_IMAGE_SIZEOF_PEL(image)));
  return opened;
}

ImageSize Image::size() const {
  const ImageSize size{vips_image_get_width(image_.get()), vips_image_get_height(image_.get())};
  return vips_image_get_orientation_swap(image_.get()) ? ImageSize{size.height, size.width} : size;
}

bool Image::upright() const {
  return vips_image_get_orientation(image_.get()) == 1;
}

Result<Image> Image::in_memory(Image image, const CancelCheck& cancelled) {
  vips_image_set_progress(image.image_.get(), TRUE);
  g_signal_connect(image.image_.get(), "eval", G_CALLBACK(stop_if_cancelled),
                   const_cast<CancelCheck*>(&cancelled));
  Image copy(vips_image_copy_memory(image.image_.get()));
  if (!copy.image_) return decoding_failed(cancelled);
  return copy;
}

Result<> Image::check(const CancelCheck& cancelled) const {
  g_object_ref(image_.get());
  TRY(in_memory(Image(image_.get()), cancelled));
  return {};
}

Result<Image> Image::resize(ImageSize size, const CancelCheck& cancelled) const {
  VipsImage* resized = nullptr;
  const auto resize_from = [&](const char* profile) {
    return vips_thumbnail_image(image_.get(), &resized, static_cast<int>(size.width), "height",
                                static_cast<int>(size.height), "size", VIPS_SIZE_FORCE, "export-profile",
                                profile, nullptr) == 0;
  };
  // Its colours may be of another kind, which its profile tells. Some profiles are of no use.
  const bool has_profile = vips_image_get_typeof(image_.get(), VIPS_META_ICC_NAME) != 0;
  if (!(has_profile && resize_from("srgb")) && !resize_from(nullptr)) return decoding_failed(cancelled);
  return in_memory(Image(resized), cancelled);
}

Result<Image> Image::without_alpha(const CancelCheck& cancelled) const {
  const std::unique_ptr<VipsArrayDouble,
                        decltype([](VipsArrayDouble* array) { vips_area_unref(VIPS_AREA(array)); })>
      white(vips_array_double_newv(1, 255.0));
  VipsImage* flat = nullptr;
  if (vips_flatten(image_.get(), &flat, "background", white.get(), nullptr) != 0)
    return decoding_failed(cancelled);
  return in_memory(Image(flat), cancelled);
}

Result<std::optional<std::string>> Image::encode_png(size_t limit, const CancelCheck& cancelled) const {
  return encode("PNG", limit, cancelled, [&](VipsTarget* target) {
    return vips_pngsave_target(image_.get(), target, "strip", TRUE, nullptr);
  });
}

Result<std::optional<std::string>> Image::encode_jpeg(int quality, size_t limit,
                                                      const CancelCheck& cancelled) const {
  return encode("JPEG", limit, cancelled, [&](VipsTarget* target) {
    return vips_jpegsave_target(image_.get(), target, "Q", quality, "strip", TRUE, nullptr);
  });
}

}  // namespace corvid
