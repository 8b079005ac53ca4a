#include "base/shared_text.h"

#include <algorithm>
#include <cstring>

namespace corvid {

void SharedText::append(std::string_view piece) {
  if (piece.empty()) return;
  const size_t end = size_ + piece.size();
  size_t mine = size_;
  // The room behind the text belongs to whoever claims it first; nobody reads there yet.
  const bool claimed =
      buffer_ && end <= buffer_->capacity && buffer_->used.compare_exchange_strong(mine, end);
  if (!claimed) {
    // A first text is mostly a whole one, so it gets no room to grow.
    const size_t capacity = buffer_ ? std::max(2 * size_, end) : end;
    boost::intrusive_ptr<Buffer> larger(new (capacity) Buffer(capacity));
    if (size_ > 0) std::memcpy(larger->text(), buffer_->text(), size_);
    larger->used = end;
    std::memcpy(larger->text() + size_, piece.data(), piece.size());
    buffer_ = std::move(larger);
  } else {
    std::memcpy(buffer_->text() + size_, piece.data(), piece.size());
  }
  size_ = end;
}

}  // namespace corvid
