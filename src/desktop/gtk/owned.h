// A reference to an object of GTK's family, given back at its end.
#pragma once

#include <glib-object.h>

#include <memory>

namespace corvid::desktop {

template <class Type>
struct Unref {
  void operator()(Type* object) const { g_object_unref(object); }
};
template <class Type>
using Owned = std::unique_ptr<Type, Unref<Type>>;

}  // namespace corvid::desktop
