// A JSON value that never changes, shared by its copies.
#pragma once

#include <memory>

#include "base/json.h"

namespace corvid {

/// Null unless made from a value. A copy costs a pointer.
class SharedJson {
 public:
  SharedJson() = default;
  // The value gets memory of its own: what it is made from may live in a reader's short-lived one.
  SharedJson(const Json& value) : value_(std::make_shared<const Json>(value, boost::json::storage_ptr())) {}
  SharedJson(Json&& value)
      : value_(std::make_shared<const Json>(std::move(value), boost::json::storage_ptr())) {}

  const Json& operator*() const {
    static const Json null;
    return value_ ? *value_ : null;
  }
  const Json* operator->() const { return &**this; }
  operator const Json&() const { return **this; }

  bool operator==(const SharedJson& other) const { return value_ == other.value_ || **this == *other; }

 private:
  std::shared_ptr<const Json> value_;
};

}  // namespace corvid
