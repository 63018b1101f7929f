/*
 * Checks that the thread budget belongs to each thread, starts as all cores of the machine, and
 * ignores the settings made for the whole process. A local setting may exceed the cores, and a
 * negative one brings back the full budget.
 */
#include "src/runtime/budget.h"

#include <gtest/gtest.h>

#include <thread>

namespace {

TEST(Budget, EachThreadHasItsOwn) {
  const int everything = ozr_serv_get_ncpus() * ozr_serv_get_ncorespercpu();
  EXPECT_GE(everything, 1);
  EXPECT_EQ(ozr_serv_get_max_threads(), everything);
  EXPECT_EQ(ozr_serv_set_num_threads_local(3), 0);
  EXPECT_EQ(ozr_serv_get_max_threads(), 3);
  std::thread([&] { EXPECT_EQ(ozr_serv_get_max_threads(), everything); }).join();
  // The setter returns the local setting that it replaces, and 0 where there was none.
  EXPECT_EQ(ozr_serv_set_num_threads_local(1000), 3);
  EXPECT_EQ(ozr_serv_get_max_threads(), 1000);
  {
    const ozr::single_thread_scope sequential;
    EXPECT_EQ(ozr_serv_get_max_threads(), 1);
  }
  // Getting 1000 back shows that the scope restored the setting when it ended.
  EXPECT_EQ(ozr_serv_set_num_threads_local(-2), 1000);
  EXPECT_EQ(ozr_serv_get_max_threads(), everything);
  // The old setting comes back as it was given, -2, and not as the budget that it led to. The 0
  // clears it for later tests.
  EXPECT_EQ(ozr_serv_set_num_threads_local(0), -2);
}

TEST(Budget, SettingsForTheProcessHaveNoEffect) {
  const int before = ozr_serv_get_max_threads();
  ozr_serv_set_num_threads(before + 1);
  EXPECT_EQ(ozr_serv_domain_set_num_threads(before + 1, 1), 1);
  ozr_serv_set_dynamic(0);
  EXPECT_EQ(ozr_serv_get_max_threads(), before);
  EXPECT_EQ(ozr_serv_domain_get_max_threads(1), 1);
  EXPECT_EQ(ozr_serv_get_dynamic(), 1);
  EXPECT_EQ(ozr_serv_omp_in_parallel(), 0);
}

}  // namespace
