// Where programs are looked for: in the folders of PATH, and in those that only the person's shell knows.
#pragma once

#include <string>

#include "base/cancel.h"
#include "base/task.h"

namespace corvid {

/// As PATH is written. What the shell has added stands behind ours.
std::string search_path();
/// Without those that lead into whatever project a program starts in: relative ones, and the empty one that a
/// colon too much leaves.
std::string absolute_folders(std::string_view path);

/// Whoever is started from the desktop's menu lacks what the shell's own start-up files add. This asks it, as
/// somebody who types there would, in a task that takes a few seconds at most.
void learn_search_path(const std::string& shell, TaskGroup& tasks);
/// For whoever starts what people have installed for themselves: returns once the shell has answered, or has
/// had time for it.
void await_search_path(const CancelToken& cancel = CancelToken::none());
/// Whether the shell has nothing more to add: what isn't found until then may be found later.
bool is_search_path_whole();

}  // namespace corvid
