// Handles by which tests steer the core. Each holds while the object lives, for the whole process.
#pragma once

#include <cstdint>
#include <string>

#include "ozr/types.h"

namespace ozr_core {

// Counts the core's blocks from its construction on, and refuses one request for memory. To see that a call
// survives every failed request:
//
//   for (int64_t n = 1;; ++n) {
//     allocation_watch watch(n);
//     call();  // must report the failure, or succeed by another road
//     EXPECT_EQ(watch.live_blocks(), 0);
//     if (!watch.refused()) break;
//   }
class OZR_API allocation_watch {
 public:
  explicit allocation_watch(int64_t refuse = 0);  // the n-th request from now; 0 for none
  ~allocation_watch();
  allocation_watch(const allocation_watch&) = delete;

  int64_t live_blocks() const;
  int64_t requests() const;
  bool refused() const;
};

// Refuses one request for memory of the calling thread alone, for ranks that are threads.
class OZR_API thread_refusal {
 public:
  explicit thread_refusal(int64_t refuse);  // the thread's n-th request from now; 0 for none
  ~thread_refusal();
  thread_refusal(const thread_refusal&) = delete;

  bool refused() const;

 private:
  int64_t refuse_;
};

// Has one message, or the calling thread's part of a collective one, fail for it alone, as a message-passing library
// reports it.
class OZR_API message_loss {
 public:
  explicit message_loss(int64_t lose);  // the thread's n-th from now; 0 for none
  ~message_loss();
  message_loss(const message_loss&) = delete;

  bool happened() const;

 private:
  int64_t lose_;
};

// Sets the core's answer to a question, such as "processor class". The questions stand where the core
// asks `tuned`.
class OZR_API tuned_answer {
 public:
  tuned_answer(const char* question, int64_t answer) : tuned_answer(question, 0, answer) {}
  tuned_answer(const char* question, int64_t detail, int64_t answer);
  ~tuned_answer();
  tuned_answer(const tuned_answer&) = delete;

  // Whether anybody asked: a misspelt question steers nothing.
  bool asked() const;

 private:
  std::string question_;
  int64_t detail_;
};

// Takes what the core prints, on all channels, instead of the standard streams.
class OZR_API captured_output {
 public:
  captured_output();
  ~captured_output();
  captured_output(const captured_output&) = delete;

  std::string text() const;
};

}  // namespace ozr_core

// Starts `count` threads as the ranks of one communicator, calls the body on each with its handle of it, and
// waits for them. Returns the number of communicators that they made and didn't free.
extern "C" {
typedef void (*ozr_test_rank_body)(int32_t handle, int32_t rank, void* data);
OZR_API int64_t ozr_test_run_ranks(int32_t count, ozr_test_rank_body body, void* data);
}
