// For what happens once in a process, or can't be taken back.
#pragma once

#include <gtest/gtest.h>
#include <sys/resource.h>
#include <unistd.h>

#include <cstdlib>
#include <fstream>
#include <iostream>
#include <optional>
#include <string>

namespace ozr::test {

// Gives a variable of the environment a value, or none, while the object lives.
class environment_scope {
 public:
  environment_scope(const char* name, const char* value) : name_(name) {
    if (const char* before = std::getenv(name)) before_ = before;
    set(value);
  }
  ~environment_scope() { set(before_ ? before_->c_str() : nullptr); }
  environment_scope(const environment_scope&) = delete;

 private:
  void set(const char* value) const { value ? setenv(name_, value, 1) : unsetenv(name_); }

  const char* name_;
  std::optional<std::string> before_;
};

// Starts the test program anew, with the present environment, and runs the current test there up to
// this call, then body(). What fails there fails here, and so does a crash, a hang, or a word on the
// error channel.
template <class Body>
void in_new_process(const Body& body) {
  const auto run = [&] {
    constexpr unsigned patience = 200;  // seconds
    alarm(patience);
    body();
    const testing::TestResult& result = *testing::UnitTest::GetInstance()->current_test_info()->result();
    for (int i = 0; i < result.total_part_count(); ++i) std::cerr << result.GetTestPartResult(i);
    std::exit(result.Failed());
  };
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  EXPECT_EXIT(run(), testing::ExitedWithCode(0), testing::Eq(""));
}

// Leaves the process so much address space beside what it has mapped. Answers the new limit.
inline rlim_t limit_address_space(rlim_t room) {
  rlim_t pages = 0;
  std::ifstream("/proc/self/statm") >> pages;
  rlimit limit;
  getrlimit(RLIMIT_AS, &limit);
  limit.rlim_cur = pages * getpagesize() + room;
  EXPECT_EQ(setrlimit(RLIMIT_AS, &limit), 0);
  return limit.rlim_cur;
}

}  // namespace ozr::test
