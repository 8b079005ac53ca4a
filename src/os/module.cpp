/*
 * Loads a shared library from the folder of the running program and looks up one symbol in it.
 */
#include "os/module.h"

#include <dlfcn.h>

#include "os/path.h"

namespace corvid {

Result<const void*> find_in_module(const std::string& file, const char* name) {
  const std::string path = join_path(parent_path(absolute_normalized_path("/proc/self/exe")), file);
  void* module = dlopen(path.c_str(), RTLD_NOW | RTLD_LOCAL | RTLD_NODELETE);
  const void* found = module ? dlsym(module, name) : nullptr;
  if (!found) {
    // dlerror() has nothing to tell when the symbol exists but its value is null.
    const char* reason = dlerror();
    return fail("Cannot load {}: {}", path, reason ? reason : "nothing of that name in it");
  }
  // RTLD_NODELETE keeps the module mapped, so `found` stays valid after this.
  dlclose(module);  // only counts down
  return found;
}

}  // namespace corvid
