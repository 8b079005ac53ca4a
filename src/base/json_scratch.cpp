#include "base/json_scratch.h"

#include <simdjson.h>

#include <deque>

#include <boost/json/monotonic_resource.hpp>
#include <boost/json/value_stack.hpp>

namespace corvid {
namespace {

using Element = simdjson::dom::element;
using simdjson::dom::element_type;

/// Asked for each member of all that is read: of one length there are few.
class Keys {
 public:
  explicit Keys(std::span<const std::string_view> keys) {
    for (const std::string_view key : keys) {
      by_size_.resize(std::max(by_size_.size(), key.size() + 1));
      by_size_[key.size()].push_back(key);
    }
  }
  /// Without keys all members count.
  bool include(std::string_view key) const {
    if (by_size_.empty()) return true;
    return key.size() < by_size_.size() &&
           std::ranges::find(by_size_[key.size()], key) != by_size_[key.size()].end();
  }

 private:
  std::vector<std::vector<std::string_view>> by_size_;
};

void push(boost::json::value_stack& stack, Element element, const Keys& keys) {
  size_t count = 0;
  switch (element.type()) {
    case element_type::ARRAY:
      for (const Element item : simdjson::dom::array(element)) {
        push(stack, item, keys);
        ++count;
      }
      return stack.push_array(count);
    case element_type::OBJECT:
      for (const auto& member : simdjson::dom::object(element)) {
        if (!keys.include(member.key)) continue;
        stack.push_key(member.key);
        push(stack, member.value, keys);
        ++count;
      }
      return stack.push_object(count);
    case element_type::STRING:
      return stack.push_string(std::string_view(element));
    case element_type::INT64:
      return stack.push_int64(int64_t(element));
    case element_type::UINT64:
      return stack.push_uint64(uint64_t(element));
    case element_type::DOUBLE:
      return stack.push_double(double(element));
    case element_type::BOOL:
      return stack.push_bool(bool(element));
    case element_type::NULL_VALUE:
      return stack.push_null();
  }
}

}  // namespace

struct JsonScratch::State {
  State(size_t max_depth, std::span<const std::string_view> keys) : max_depth(max_depth), keys(keys) {}

  const size_t max_depth;
  const Keys keys;
  simdjson::dom::parser parser;
  boost::json::value_stack stack;
  // They begin anew in the buffer whenever room is made.
  size_t size = 0;
  std::unique_ptr<unsigned char[]> buffer;
  std::optional<boost::json::monotonic_resource> memory;
  std::deque<Json> values;
};

JsonScratch::JsonScratch(size_t max_depth) : JsonScratch(max_depth, {}) {}
JsonScratch::JsonScratch(size_t max_depth, std::span<const std::string_view> keys)
    : state_(std::make_unique<State>(max_depth, keys)) {
  if (state_->parser.allocate(64 << 10, max_depth) != simdjson::SUCCESS) throw std::bad_alloc();
}
JsonScratch::~JsonScratch() = default;

void JsonScratch::make_room(size_t text_size) {
  State& state = *state_;
  state.values.clear();
  if (state.size < 4 * text_size) {
    state.size = std::max<size_t>(8 * text_size, 64 << 10);
    state.memory.reset();
    state.buffer = std::make_unique_for_overwrite<unsigned char[]>(state.size);
  }
  state.memory.emplace(state.buffer.get(), state.size);
}

Result<Json*> JsonScratch::add(std::string_view text) {
  State& state = *state_;
  Element root;
  if (state.parser.parse(text.data(), text.size()).get(root) == simdjson::SUCCESS) {
    state.stack.reset(&*state.memory);
    push(state.stack, root, state.keys);
    return &state.values.emplace_back(state.stack.release());
  }
  // Says what is wrong with the text, and reads the few things that are sound all the same, such as whole
  // numbers beyond 64 bits.
  Json value = TRY(parse_json(text, {.storage = &*state.memory, .max_depth = state.max_depth}));
  return &state.values.emplace_back(std::move(value));
}

}  // namespace corvid
