#include "base/json_scratch.h"

#include <boost/json/monotonic_resource.hpp>

namespace corvid {

struct JsonScratch::State {
  std::vector<unsigned char> buffer;
  std::optional<boost::json::monotonic_resource> memory;  // begins anew in the buffer for each value
  std::optional<Json> value;
};

JsonScratch::JsonScratch() : state_(std::make_unique<State>()) {}
JsonScratch::~JsonScratch() = default;

Result<const Json*> JsonScratch::parse(std::string_view text, JsonReadOptions options) {
  State& state = *state_;
  state.value.reset();
  const size_t size = std::max<size_t>(4 * text.size(), 64 << 10);
  if (state.buffer.size() < size) state.buffer.resize(size);
  state.memory.emplace(state.buffer.data(), state.buffer.size());
  options.storage = &*state.memory;
  state.value.emplace(TRY(parse_json(text, options)));
  return &*state.value;
}

}  // namespace corvid
