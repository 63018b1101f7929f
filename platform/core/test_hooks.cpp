/*
 * Lets tests count and refuse the core's requests for memory, set its answers and capture its
 * output. An allocation_watch resets counters that the whole process shares, and the functions of
 * allocation_count move them on. A tuned_answer puts an entry into a map under a mutex, where
 * tuned() finds it until the object goes.
 */
#include "platform/core/test_hooks.h"

#include <atomic>
#include <map>
#include <mutex>

#include "platform/core/allocation_count.h"
#include "platform/core/core.h"
#include "platform/core/output.h"

namespace ozr_core {

namespace allocation_count {

std::atomic<bool> watched{false};

namespace {
std::atomic<int64_t> requests{0};
std::atomic<int64_t> live{0};
std::atomic<int64_t> refuse{0};
}  // namespace

// fetch_add returns the count before this request, so adding 1 gives its own number. With `refuse`
// at 3 just the third request gets true, even if threads ask at once; 0 matches none, since
// numbers start at 1.
bool refuses_next() { return requests.fetch_add(1, std::memory_order_relaxed) + 1 == refuse; }
void block_made() { live.fetch_add(1, std::memory_order_relaxed); }
void block_freed() { live.fetch_sub(1, std::memory_order_relaxed); }

}  // namespace allocation_count

allocation_watch::allocation_watch(int64_t refuse) {
  allocation_count::requests = 0;
  allocation_count::live = 0;
  allocation_count::refuse = refuse;
  // Set last, when the counters are already fresh.
  allocation_count::watched = true;
}

allocation_watch::~allocation_watch() { allocation_count::watched = false; }
int64_t allocation_watch::live_blocks() const { return allocation_count::live; }
int64_t allocation_watch::requests() const { return allocation_count::requests; }
// True once the count has reached the chosen request: with 3 chosen, two requests give false.
bool allocation_watch::refused() const {
  return allocation_count::refuse > 0 && allocation_count::requests >= allocation_count::refuse;
}

namespace {

struct set_answer {
  int64_t answer;
  bool asked;
};
std::mutex answers_mutex;
std::map<std::pair<std::string, int64_t>, set_answer> answers;  // by question and detail
std::atomic<int> answer_count{0};                               // production never takes the mutex

}  // namespace

int64_t tuned(const char* question, int64_t detail, int64_t answer) {
  if (answer_count.load(std::memory_order_relaxed) == 0) return answer;
  std::lock_guard lock(answers_mutex);
  const auto found = answers.find({question, detail});
  if (found == answers.end()) return answer;
  found->second.asked = true;
  return found->second.answer;
}

tuned_answer::tuned_answer(const char* question, int64_t detail, int64_t answer)
    : question_(question), detail_(detail) {
  std::lock_guard lock(answers_mutex);
  // Holds one entry for each question and detail: a second object for the same pair would replace
  // it, and the first to go would remove it for both.
  answers[{question_, detail_}] = {answer, false};
  answer_count = static_cast<int>(answers.size());
}

tuned_answer::~tuned_answer() {
  std::lock_guard lock(answers_mutex);
  answers.erase({question_, detail_});
  answer_count = static_cast<int>(answers.size());
}

bool tuned_answer::asked() const {
  std::lock_guard lock(answers_mutex);
  return answers.at({question_, detail_}).asked;
}

captured_output::captured_output() { start_capture(); }
captured_output::~captured_output() { end_capture(); }
std::string captured_output::text() const { return captured_text(); }

}  // namespace ozr_core
