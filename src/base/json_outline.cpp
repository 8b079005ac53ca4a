#include "base/json_outline.h"

#include <boost/json/basic_parser_impl.hpp>

namespace corvid {
namespace {

constexpr size_t longest_text = 256;

class OutlineHandler {
 public:
  static constexpr size_t max_object_size = SIZE_MAX;
  static constexpr size_t max_array_size = SIZE_MAX;
  static constexpr size_t max_key_size = SIZE_MAX;
  static constexpr size_t max_string_size = SIZE_MAX;
  using error_code = boost::json::error_code;
  using string_view = boost::json::string_view;

  JsonObject found;

  bool on_document_begin(error_code&) { return true; }
  bool on_document_end(error_code&) { return true; }
  bool on_array_begin(error_code&) { return go_in(); }
  bool on_array_end(size_t, error_code&) { return go_out(); }
  bool on_object_begin(error_code&) { return go_in(); }
  bool on_object_end(size_t, error_code&) { return go_out(); }
  bool on_key_part(string_view part, size_t, error_code&) { return collect(key_, part); }
  bool on_key(string_view part, size_t, error_code&) { return collect(key_, part); }
  bool on_string_part(string_view part, size_t, error_code&) { return collect(text_, part); }
  bool on_string(string_view part, size_t, error_code&) {
    collect(text_, part);
    if (text_.size() <= longest_text) return keep(string_view(text_));
    return forget();
  }
  bool on_number_part(string_view, error_code&) { return true; }
  bool on_int64(int64_t value, string_view, error_code&) { return keep(value); }
  bool on_uint64(uint64_t value, string_view, error_code&) { return keep(value); }
  bool on_double(double value, string_view, error_code&) { return keep(value); }
  bool on_bool(bool value, error_code&) { return keep(value); }
  bool on_null(error_code&) { return keep(nullptr); }
  bool on_comment_part(string_view, error_code&) { return true; }
  bool on_comment(string_view, error_code&) { return true; }

 private:
  bool go_in() {
    ++depth_;
    return forget();
  }
  bool go_out() {
    --depth_;
    return forget();
  }
  // One more than the longest tells that a text is too long.
  bool collect(std::string& text, string_view part) const {
    if (depth_ == 1) text.append(part.substr(0, longest_text + 1 - std::min(text.size(), longest_text + 1)));
    return true;
  }
  bool keep(const Json& value) {
    if (depth_ == 1 && key_.size() <= longest_text) found[string_view(key_)] = value;
    return forget();
  }
  bool forget() {
    key_.clear();
    text_.clear();
    return true;
  }

  size_t depth_ = 0;
  std::string key_, text_;
};

}  // namespace

class JsonOutline::Impl {
 public:
  boost::json::basic_parser<OutlineHandler> parser{{.max_depth = 1024}};
  boost::json::error_code fault;
};

JsonOutline::JsonOutline() : impl_(std::make_unique<Impl>()) {}
JsonOutline::~JsonOutline() = default;

void JsonOutline::add(std::string_view piece) {
  if (!impl_->fault && !impl_->parser.done())
    impl_->parser.write_some(true, piece.data(), piece.size(), impl_->fault);
}

JsonObject JsonOutline::take() {
  JsonObject found = std::move(impl_->parser.handler().found);
  impl_ = std::make_unique<Impl>();
  return found;
}

}  // namespace corvid
