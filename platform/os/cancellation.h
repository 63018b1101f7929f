// A program may cancel a thread of its own (pthread_cancel) while it is inside a call. The thread would end in the next
// function of the system that waits, reads or writes, and take the process with it, since a call can't be left halfway:
// other threads work for it, and its frames let nothing pass.
//
// So whatever may reach such a function, or a function of the program's own, does it in an uncancelled_section. The
// thread ends after the call. That costs some 15 nanoseconds, too much for every call.
#pragma once

#include <pthread.h>

namespace ozr::os {

class uncancelled_section {
 public:
  uncancelled_section() noexcept { pthread_setcancelstate(PTHREAD_CANCEL_DISABLE, &before_); }
  ~uncancelled_section() { pthread_setcancelstate(before_, nullptr); }
  uncancelled_section(const uncancelled_section&) = delete;
  uncancelled_section& operator=(const uncancelled_section&) = delete;

 private:
  int before_;
};

}  // namespace ozr::os
