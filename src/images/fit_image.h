// Makes a picture fit for a model: small enough, upright, and in a format that model services take.
//
// This folder is a module of its own, loaded at the first image. Others include only this header, and
// find `image_module_name` in it.
#pragma once

#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/result.h"

namespace corvid {

struct FitRequest {
  std::string_view bytes;
  std::string_view mime_type;       // as its first bytes say; empty if they say nothing
  std::function<bool()> cancelled;  // asked often, from any thread
};

struct FittedImage {
  std::optional<std::string> bytes;  // absent: those given are fit as they are
  std::string mime_type;
  std::vector<std::string> notes;  // what was changed, for the model
};

/// What the module offers. A program may meet a newer module than its own: whoever changes one of these
/// types counts up the number in the name.
struct ImageModule {
  /// Fails with what is wrong with the picture, to stand in a sentence.
  Result<FittedImage> (*fit_image)(const FitRequest& request);
};
extern "C" const ImageModule corvid_image_module_1;
constexpr const char* image_module_name = "corvid_image_module_1";

}  // namespace corvid
