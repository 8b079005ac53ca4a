// Notices when code runs that no input has reached before. The compiler adds a call of this to every branch.
#include <stdint.h>

int corvid_reached_new_code = 0;

__attribute__((no_sanitize_coverage, no_sanitize_address, no_sanitize_undefined)) void __sanitizer_cov_trace_pc(void) {
  static unsigned char reached[1 << 20];
  static uintptr_t last;
  const uintptr_t place = (uintptr_t)__builtin_return_address(0);
  unsigned char* const known = &reached[(place ^ last) & (sizeof reached - 1)];
  last = place >> 1;
  if (*known) return;
  *known = 1;
  corvid_reached_new_code = 1;
}
