/*
 * Replaces each image in a message's content by one that fits, or by a sentence that says why it
 * was left out. The blocks keep their order, and notes about an image come right behind it. The
 * work is done by a module loaded at run time, and all calls in the process share one turn for it.
 */
#include "tools/inline_images.h"

#include <condition_variable>
#include <mutex>

#include "base/text.h"
#include "images/fit_image.h"
#include "os/module.h"
#include "tools/image_type.h"

namespace corvid {
namespace {

// One image at a time: each may take half a gigabyte, and use all processors.
class Turn {
 public:
  explicit Turn(const CancelToken& cancel) {
    std::unique_lock lock(mutex_);
    // False when cancelled while another has the turn. The destructor then leaves taken_ alone, as
    // it isn't this object's to clear.
    has_it_ = changed_.wait(lock, cancel.stop_token(), [] { return !taken_; });
    taken_ |= has_it_;
  }
  ~Turn() {
    if (!has_it_) return;
    const std::lock_guard lock(mutex_);
    taken_ = false;
    changed_.notify_one();
  }
  Turn(const Turn&) = delete;
  Turn& operator=(const Turn&) = delete;

 private:
  static inline std::mutex mutex_;
  static inline std::condition_variable_any changed_;
  static inline bool taken_ = false;
  bool has_it_;
};

Result<FittedImage> fit_image(const ImageModule& module, std::string_view bytes, const CancelToken& cancel) {
  const Turn turn(cancel);
  // Needed after the wait: a cancelled one ends without the turn, and the image must not be worked
  // on then.
  if (cancel.cancelled()) return fail_cancelled();
  return module.fit_image({.bytes = bytes,
                           .mime_type = detect_image_mime(bytes).value_or(""),
                           .cancelled = [&] { return cancel.cancelled(); }});
}

// Puts what the image became at the end of `content`.
Result<> add_fitted(const ImageModule& module, ImageContent image, std::vector<Content>& content,
                    const CancelToken& cancel) {
  const auto bytes = base64_decode(image.data);
  if (!bytes) return fail("its data is not valid base64");
  FittedImage fitted = TRY(fit_image(module, *bytes, cancel));
  // Without new bytes the data stays as it was, but the type still becomes the one that was found.
  if (fitted.bytes) image.data = base64_encode(*fitted.bytes);
  image.mime_type = std::move(fitted.mime_type);
  // Appended only after all steps that can fail, so that on an error the caller's sentence stands
  // in the image's place.
  content.emplace_back(std::move(image));
  for (std::string& note : fitted.notes) content.emplace_back(TextContent{.text = std::move(note)});
  return {};
}

}  // namespace

Result<std::vector<Content>> fit_inline_images(std::vector<Content> content, const CancelToken& cancel) {
  // A failure here fails the whole call, even for content without images.
  const auto* module =
      static_cast<const ImageModule*>(TRY(find_in_module("corvid-images.so", image_module_name)));
  std::vector<Content> fitted;
  for (Content& block : content) {
    auto* image = std::get_if<ImageContent>(&block);
    if (!image) {
      fitted.push_back(std::move(block));
    } else if (const auto added = add_fitted(*module, std::move(*image), fitted, cancel); !added) {
      fitted.emplace_back(TextContent{.text = fmt::format("[Image omitted: {}.]", added.error().message)});
    }
  }
  return fitted;
}

}  // namespace corvid
