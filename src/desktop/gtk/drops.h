// Files that somebody drops on a page.
#pragma once

#include <glib-object.h>

namespace corvid::desktop {

/// A web view whose page gets dropped files as in a browser, folders too. By itself the library would give it
/// only their addresses.
GType page_type();

}  // namespace corvid::desktop
