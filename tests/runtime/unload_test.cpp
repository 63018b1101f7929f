/*
 * Checks that callbacks for unloading run once, in reverse order, and that there is room for eight
 * of them.
 */
#include "src/runtime/unload.h"

#include <gtest/gtest.h>

#include <vector>

namespace {

std::vector<int> calls;

void note(void* number) { calls.push_back(*static_cast<int*>(number)); }

TEST(Unload, CallbacksRunOnceLastOneFirstWithThoseThatTheyRegister) {
  static int numbers[] = {0, 1, 2};
  // Runs what others may have registered, so that the record holds this test's calls alone.
  ozr::run_unload_callbacks();
  calls.clear();
  ozr::at_unload(note, &numbers[0]);
  // Registers a callback while the callbacks run. It comes next, before the older one, which puts
  // 1 between 2 and 0.
  ozr::at_unload([](void* next) { ozr::at_unload(note, next); }, &numbers[1]);
  ozr::at_unload(note, &numbers[2]);
  ozr::run_unload_callbacks();
  ozr::run_unload_callbacks();
  EXPECT_EQ(calls, (std::vector{2, 1, 0}));
}

TEST(UnloadDeathTest, TheNinthRegistrationEndsTheProcess) {
  ozr::run_unload_callbacks();
  int number = 0;
  const auto register_callbacks = [&](int count) {
    for (int i = 0; i < count; ++i) ozr::at_unload(note, &number);
  };
  register_callbacks(8);
  EXPECT_EXIT(register_callbacks(1), testing::ExitedWithCode(3), "");
  // The ninth registration ended a child process, so the eight are still waiting here. They point
  // to a local number and must run before it goes.
  ozr::run_unload_callbacks();
}

}  // namespace
