// For tests: as long as one lives, no task can start.
#pragma once

#include <pthread.h>

#include "base/task.h"

namespace corvid {

class NoThreadLeft {
 public:
  NoThreadLeft() {
    pthread_getattr_default_np(&usual_);
    pthread_attr_t attributes = usual_;
    pthread_attr_setstacksize(&attributes, size_t{1} << 60);  // for which there is no room
    pthread_setattr_default_np(&attributes);
    while (idle_.start("taken", [over = over_] { over.sleep_for(std::chrono::hours(1)); })) {
    }
  }
  ~NoThreadLeft() {
    pthread_setattr_default_np(&usual_);
    over_.cancel();
  }
  NoThreadLeft(const NoThreadLeft&) = delete;
  NoThreadLeft& operator=(const NoThreadLeft&) = delete;

 private:
  pthread_attr_t usual_;
  const CancelToken over_;
  TaskGroup idle_;  // the threads that were there
};

}  // namespace corvid
