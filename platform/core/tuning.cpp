// Answers to the questions that steer the layer and the kernels. The core's own stand where it asks; this is
// how tests set others.
#include <atomic>
#include <map>
#include <mutex>
#include <string>
#include <utility>

#include "platform/core/core.h"
#include "platform/core/test_hooks.h"

namespace ozr_core {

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

}  // namespace ozr_core

extern "C" OZR_API int64_t ozr_core_tuned(const char* question, int64_t answer) {
  return ozr_core::tuned(question, answer);
}
