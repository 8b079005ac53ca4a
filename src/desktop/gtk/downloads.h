// What pages give the person as files.
#pragma once

#include <webkit2/webkit2.h>

namespace corvid::desktop {

/// Each gets a free name in the person's folder for downloads. One that fails leaves nothing there. The page
/// hears of both by the event "corvid-download", whose detail is the file's path or empty.
void keep_downloads(WebKitWebContext* context);

}  // namespace corvid::desktop
