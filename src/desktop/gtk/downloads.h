// What pages give the person as files.
#pragma once

#include <webkit2/webkit2.h>

namespace corvid::desktop {

/// Each gets a free name in the person's folder for downloads. One that fails leaves nothing there.
void keep_downloads(WebKitWebContext* context);

}  // namespace corvid::desktop
