// The factor in a file, as callers of the front door meet it.
#include "tests/support/door.h"

#include <sys/resource.h>
#include <sys/wait.h>

#include <csignal>
#include <filesystem>

#include "platform/core/services.h"
#include "src/tembrix/door/door_call.h"
#include "src/tembrix/door/window_plan.h"
#include "tests/support/failures.h"
#include "tests/support/new_process.h"
#include "tests/support/supernodal.h"

namespace ozr::test {
namespace {

namespace fs = std::filesystem;
using ozr_core::tuned_answer;

template <class T = double, class Int = std::int64_t>
struct door_to_file : door<T, Int> {
  explicit door_to_file(const typed_matrix<T>& a) : door<T, Int>(a) {
    // Apart from this entry the door is the ordinary one, so the tests can make the same calls on
    // both and compare.
    this->control[OZR_TEMBRIX_OUT_OF_CORE] = 2;
  }
};

// The files of the solver that this process has open.
std::vector<fs::path> open_files() {
  std::vector<fs::path> found;
  for (const auto& entry : fs::directory_iterator("/proc/self/fd")) {
    std::error_code gone;
    // With the error code, a descriptor that has closed in the meantime gives an empty path
    // instead of an exception. Linux adds its mark for a deleted file at the end of the name, so
    // the prefix still matches.
    if (fs::read_symlink(entry, gone).filename().string().starts_with("ozr_")) found.push_back(entry);
  }
  return found;
}

void limit_files(rlim_t bytes) {
  // The hard limit stays unlimited so that a later call can raise the soft one again. Exceeding
  // the limit raises SIGXFSZ, whose default action dumps core, and the second limit prevents that
  // file.
  const rlimit size{bytes, RLIM_INFINITY}, none{0, 0};
  setrlimit(RLIMIT_FSIZE, &size);
  setrlimit(RLIMIT_CORE, &none);
}

template <class Build>
class DoorToFile : public watched_memory {};
TYPED_TEST_SUITE(DoorToFile, all_builds);

TYPED_TEST(DoorToFile, GivesTheSolutionsOfTheRoadInMemory) {
  using T = TypeParam::element;
  using Int = TypeParam::integer;
  const tuned_answer narrow("widest panel", 6);
  for (const int type : matrix_types<T>()) {
    const auto a = typed_matrix<T>::grid(type, 8, 7, 6, 1, 5);
    door<T, Int> in_memory(a);
    ASSERT_TRUE(in_memory.solves(a, 2, OZR_TEMBRIX_ANALYSE_FACTORISE_SOLVE));
    // The size of the factor in memory sets the scale for the windows: one byte, a quarter of the
    // factor, and twice the factor.
    const std::int64_t factor =
        static_cast<ozr::tembrix::door::handle_owner*>(in_memory.handle[0])->factor_bytes();
    int turn = 0;
    for (const std::int64_t bytes : {std::int64_t{1}, factor / 4, 2 * factor}) {
      SCOPED_TRACE(testing::Message() << "type " << type << ", windows of " << bytes);
      const tuned_answer windows("panel window bytes", bytes);
      door_to_file<T, Int> d(a);
      d.control[OZR_TEMBRIX_PIVOTING] = turn % 2;
      // The increment here must follow the use of turn above. The three turns give pivoting 0, 1,
      // 0 and matching 0, 1, 1, so the first runs without either.
      d.control[OZR_TEMBRIX_MATCHING] = turn++ > 0;
      ASSERT_EQ(d.solve(in_memory.b, OZR_TEMBRIX_ANALYSE_FACTORISE_SOLVE), 0);
      // If the library never asked for this value, the three sizes would test the same thing
      // without anyone noticing.
      ASSERT_TRUE(windows.asked());
      EXPECT_TRUE(close(d.x, in_memory.x, tolerance<T>(10, 10)));
      // The count must not depend on where the factor is kept, nor on the matching and pivoting
      // that differ between the two doors.
      EXPECT_EQ(d.control[OZR_TEMBRIX_NEGATIVE_PIVOTS], in_memory.control[OZR_TEMBRIX_NEGATIVE_PIVOTS]);

      for (const int op : {0, 1, 2}) {
        d.control[OZR_TEMBRIX_OPERATION] = op;
        // The measure would mend a first solve that went wrong, at the price of a step.
        for (const int steps : {0, 1}) {
          d.control[OZR_TEMBRIX_REFINEMENT_STEPS] = steps;
          EXPECT_TRUE(d.solves(a, 1, OZR_TEMBRIX_FACTORISE_SOLVE));
          EXPECT_EQ(d.control[OZR_TEMBRIX_STEPS_MADE], steps);
        }
        const std::vector<T> whole = d.x;
        // The three stages run in place on a copy of b, each taking the result of the one before,
        // and together must equal the whole solve for the same operation.
        d.x = d.b;
        for (const int stage : {OZR_TEMBRIX_FORWARD, OZR_TEMBRIX_DIAGONAL, OZR_TEMBRIX_BACKWARD})
          EXPECT_EQ(d.solve(d.x, stage), 0);
        EXPECT_TRUE(close(d.x, whole, tolerance<T>(10, 10)));
      }
    }
  }
}

// No tree of sixteen levels cuts a long chain of full panels.
TEST(DoorToFileChains, AreFactorisedInSequence) {
  typed_matrix<double> a(11, 60);
  const std::vector<double> numbers = random_numbers<double>(60 * 60, 3);
  for (int k = 0; k < 60 * 60; ++k) a.set(k / 60, k % 60, numbers[k]);
  a.dominate();
  // Panels one column wide turn the full matrix of order 60 into a chain of 60 panels, and the
  // window of one byte leaves no room to spare.
  const tuned_answer narrow("widest panel", 1), windows("panel window bytes", 1);
  // Static because the progress interface takes a plain function pointer, which a capturing lambda
  // cannot become.
  static int last_per_cent;
  const auto before =
      ozr_serv_set_progress_interface([](const int32_t*, const int32_t* per_cent, const char*, int64_t) {
        last_per_cent = *per_cent;
        return 0;
      });
  EXPECT_TRUE(door_to_file<>(a).solves(a, 1, OZR_TEMBRIX_ANALYSE_FACTORISE_SOLVE));
  EXPECT_EQ(last_per_cent, 99);
  ozr_serv_set_progress_interface(before);
}

TEST(WindowPlan, KeepsToItsBytesWithEverySourceUnderItsTarget) {
  using namespace ozr::tembrix::door;
  for (const unsigned seed : {1, 2, 3}) {
    // A random forest, whose numbering is no postorder.
    std::mt19937 source(seed);
    std::vector<std::set<std::int32_t>> below(300);
    for (int s = 0; s < 299; ++s) {
      // Supernodes are two columns wide, so supernode t, counted from 0, starts at row 2t + 1. For
      // s = 10 and a draw of 2, t is 13 and the row is 27. About one in twenty stays a root, and
      // the last one is a root by construction.
      if (source() % 20 != 0) below[s].insert(2 * std::min<int>(s + 1 + source() % 4, 299) + 1);
    }
    const supernodal_structure<std::int32_t> forest(std::vector(300, 2), below);
    const auto shape = forest.shape();
    std::vector<std::int32_t> parent;
    // The first two rows of a supernode are its own, so row_list[2] is the first one below, and
    // the supernode holding that column is the parent. Zero stands for a root.
    for (std::int64_t s = 1; s <= 300; ++s)
      parent.push_back(shape.shape(s).below() > 0 ? forest.column_supernode[shape.shape(s).row_list[2] - 1]
                                                  : 0);

    const window_lengths all = window_lengths::of(shape, shape.all());
    // An eighth of what the whole forest takes, at 4 bytes for a row number and 16 for a value, so
    // the plan is forced to cut.
    const std::int64_t bytes = (all.rows * 4 + all.values * 16) / 8;
    const window_plan plan = plan_windows(shape, parent.data(), 16, bytes);
    EXPECT_LE(plan.windows.rows * 4 + plan.windows.values * 16, bytes);
    ASSERT_GT(plan.levels(), 2);
    ASSERT_EQ(plan.node_end.back(), 300);
    // node_end holds the last supernode of each tree node in postorder; node 0 stands for the
    // place before the first.
    const auto end_of = [&](std::int64_t node) { return node == 0 ? 0 : plan.node_end[node - 1]; };
    // At each level, under is the number of leaves below a node, and leaf is the last of them. The
    // sizes 1, 2, 4 follow the levels up to the root.
    for (std::int64_t level = 1, under = 1; level <= plan.levels(); ++level, under *= 2) {
      for (std::int64_t leaf = under; leaf <= 1 << (plan.levels() - 1); leaf += under) {
        // A subtree has 2 * under - 1 nodes, numbered without gaps and ending with its root. With
        // three levels, leaf 4 on level 2 is node 6, its subtree is nodes 4 to 6, and before is
        // the end of node 3.
        const std::int64_t node = postorder_number(leaf, level), before = end_of(node - (2 * under - 1));
        EXPECT_TRUE(window_lengths::of(shape, {end_of(node - 1) + 1, end_of(node)}).fits(plan.windows));
        for (auto k = forest.update_src_ptr[end_of(node - 1)]; k < forest.update_src_ptr[end_of(node)]; ++k)
          EXPECT_GT(forest.update_src_list[k], before);
      }
    }
  }
}

class DoorToFileFailures : public testing::Test {
 protected:
  const typed_matrix<double> a = typed_matrix<double>::grid(11, 9, 8);
  // As members, both answers hold for the whole test body, including later factorisations.
  const tuned_answer narrow{"widest panel", 4}, windows{"panel window bytes", 4000};
};

TEST_F(DoorToFileFailures, TwoHandlesDoNotMix) {
  const auto other = typed_matrix<double>::grid(11, 9, 8, 1, 1, 0, 2);
  door_to_file<> first(a), second(other);
  ASSERT_EQ(first.call(OZR_TEMBRIX_ANALYSE_FACTORISE), 0);
  // Both factors exist before either is used, so a file or buffer shared by the handles would give
  // the first one wrong numbers.
  ASSERT_EQ(second.call(OZR_TEMBRIX_ANALYSE_FACTORISE), 0);
  EXPECT_TRUE(first.solves(a));
  EXPECT_TRUE(second.solves(other));
  // A refinement step could hide a mix-up, so none may have been made.
  EXPECT_EQ(first.control[OZR_TEMBRIX_STEPS_MADE] + second.control[OZR_TEMBRIX_STEPS_MADE], 0);
}

TEST_F(DoorToFileFailures, EachAllocationIsRefusedOnce) {
  // With one thread the allocations come in the same order on every run, so the numbered refusals
  // reach the same places.
  const budget_scope alone(1);
  for_each_refused_allocation([&] {
    door_to_file<> d(a);
    const testing::AssertionResult result = d.solves(a, 1, OZR_TEMBRIX_ANALYSE_FACTORISE_SOLVE);
    if (result) return;
    EXPECT_STREQ(result.message(), "error -2");
    // A refusal may leave no handle at all, but a handle that remains must still factorise and
    // solve.
    EXPECT_TRUE(!d.handle[0] || d.solves(a, 1, OZR_TEMBRIX_FACTORISE_SOLVE));
  });
  // The doors are destroyed inside the lambda, so by now a file still open would be a leak.
  EXPECT_TRUE(open_files().empty());
}

// The second request belongs to the smaller windows that the first refusal asks for.
TEST_F(DoorToFileFailures, TwoRefusedRequestsLeaveAHandleThatWorks) {
  const budget_scope alone(1);
  door_to_file<> d(a);
  ASSERT_EQ(d.call(OZR_TEMBRIX_ANALYSE), 0);
  // The outer loop ends when the first refusal was never reached, which means that first has
  // passed the last request of a factorisation.
  for (std::int64_t first = 1, refused = 1; refused; ++first) {
    for (std::int64_t second = first + 1; second < first + 20; ++second) {
      SCOPED_TRACE(testing::Message() << "requests " << first << " and " << second << " refused");
      {
        const ozr_core::allocation_watch watch(first);
        const ozr_core::thread_refusal again(second);
        const int error = d.call(OZR_TEMBRIX_FACTORISE);
        // Success is allowed after a refusal, since the factorisation may go on with smaller
        // windows.
        EXPECT_TRUE(error == 0 || error == OZR_TEMBRIX_NO_MEMORY) << error;
        refused = watch.refused();
      }
      // Both refusals end with the inner block, so here the handle has to recover with memory
      // available.
      EXPECT_TRUE(d.solves(a, 1, OZR_TEMBRIX_FACTORISE_SOLVE));
    }
  }
}

TEST_F(DoorToFileFailures, StopsAndIndefiniteMatricesLeaveNoFactor) {
  static int stop_from;
  // A nonzero answer from the progress function stops the call; the threshold moves that point
  // from the first report to the last.
  const auto before =
      ozr_serv_set_progress_interface([](const int32_t*, const int32_t* per_cent, const char*,
                                         int64_t) -> int32_t { return *per_cent >= stop_from; });
  for (const int type : {2, 11}) {
    door_to_file<> d(typed_matrix<double>::grid(type, 9, 8));
    for (const int per_cent : {0, 50, 100}) {
      stop_from = per_cent;
      EXPECT_EQ(d.call(OZR_TEMBRIX_ANALYSE_FACTORISE), OZR_TEMBRIX_STOPPED);
      // A stopped factorisation leaves nothing to solve with, so the solve is refused as a wrong
      // call. The grid of 9 by 8 has 72 unknowns.
      EXPECT_EQ(d.solve(std::vector(72, 1.0)), OZR_TEMBRIX_WRONG_CALL);
    }
  }
  ozr_serv_set_progress_interface(before);

  door_to_file<> indefinite(typed_matrix<double>::grid(-2, 9, 8));
  // The numbers of an indefinite matrix are declared positive definite, so the factorisation must
  // meet a pivot that it cannot accept.
  indefinite.type = 2;
  EXPECT_EQ(indefinite.call(OZR_TEMBRIX_ANALYSE_FACTORISE), OZR_TEMBRIX_SINGULAR);
}

TEST_F(DoorToFileFailures, TroubleWithTheFileGivesItsCode) {
  // File size limits apply to the whole process, so they are set in one of their own.
  in_new_process([&] {
    door_to_file<> d(a);
    {
      const environment_scope folder("TMPDIR", "/no/such/folder");
      EXPECT_EQ(d.call(OZR_TEMBRIX_ANALYSE), OZR_TEMBRIX_FILE_NOT_CREATED);
      // A failed analysis must leave the handle as empty as before the first call.
      EXPECT_EQ(d.handle, decltype(d.handle){});
    }
    limit_files(4000);
    EXPECT_EQ(d.call(OZR_TEMBRIX_ANALYSE), OZR_TEMBRIX_FILE_NOT_CREATED);
    limit_files(RLIM_INFINITY);
    ASSERT_EQ(d.call(OZR_TEMBRIX_ANALYSE_FACTORISE), 0);

    limit_files(4000);
    // The file exists by now, so the same limit shows as a failed write. The old factor is lost
    // with it, but the handle works again once the limit is lifted.
    EXPECT_EQ(d.call(OZR_TEMBRIX_FACTORISE), OZR_TEMBRIX_FILE_NOT_WRITTEN);
    EXPECT_EQ(d.solve(std::vector(72, 1.0)), OZR_TEMBRIX_WRONG_CALL);
    limit_files(RLIM_INFINITY);
    EXPECT_TRUE(d.solves(a, 1, OZR_TEMBRIX_FACTORISE_SOLVE));

    // Cutting the file through its descriptor leaves the handle believing in its factor, so the
    // error appears in the solve.
    fs::resize_file(open_files().at(0), 4000);
    EXPECT_EQ(d.solve(std::vector(72, 1.0)), OZR_TEMBRIX_FILE_NOT_READ);
  });
}

// Whichever process factorises first, the other keeps its factor or is told that it has lost it.
TEST_F(DoorToFileFailures, AForkLeavesEachProcessItsOwnFactor) {
  const auto other = typed_matrix<double>::grid(11, 9, 8, 1, 1, 0, 2);
  const std::vector<double> b(72, 1.0);
  door_to_file<> d(a);
  ASSERT_TRUE(d.solves(a, 1, OZR_TEMBRIX_ANALYSE_FACTORISE_SOLVE));
  const std::vector<double> right = (d.solve(b), d.x);
  int ready[2];
  ASSERT_EQ(pipe(ready), 0);
  // Staged solves may report that the factor cannot be read, and that counts as right; a wrong
  // solution does not.
  const auto stages_are_right = [&]() -> bool {
    d.x = b;
    for (const int stage : {OZR_TEMBRIX_FORWARD, OZR_TEMBRIX_DIAGONAL, OZR_TEMBRIX_BACKWARD}) {
      if (const int error = d.solve(d.x, stage)) return error == OZR_TEMBRIX_FILE_NOT_READ;
    }
    return static_cast<bool>(close(d.x, right, 1e-12));
  };
  const pid_t child = fork();
  if (child == 0) {
    const bool before = stages_are_right() && d.solve(b) == 0 && close(d.x, right, 1e-12);
    d.give(other);
    const bool own = d.solves(other, 1, OZR_TEMBRIX_FACTORISE_SOLVE);
    d.give(a);
    // _exit skips the exit handlers and destructors, so the child does not end the test a second
    // time.
    _exit(before && own && d.solves(a, 1, OZR_TEMBRIX_FACTORISE_SOLVE) ? 0 : 1);
  }
  int outcome = 0;
  ASSERT_EQ(waitpid(child, &outcome, 0), child);
  EXPECT_EQ(outcome, 0);
  EXPECT_EQ(d.solve(b), 0);
  // Exact equality: two factorisations in the child must not have touched a bit of the parent's
  // factor.
  EXPECT_TRUE(close(d.x, right, 0));

  const pid_t late = fork();
  if (late == 0) {
    char word;
    // The read blocks until the parent writes its byte, which it does after replacing the factor,
    // so the child's solve comes surely later.
    const bool told = read(ready[0], &word, 1) == 1;
    _exit(told && d.solve(b) == OZR_TEMBRIX_FILE_NOT_READ ? 0 : 1);
  }
  d.give(other);
  EXPECT_EQ(d.call(OZR_TEMBRIX_FACTORISE), 0);
  ASSERT_EQ(write(ready[1], "", 1), 1);
  ASSERT_EQ(waitpid(late, &outcome, 0), late);
  EXPECT_EQ(outcome, 0);
}

TEST_F(DoorToFileFailures, NeitherReleaseNorDeathLeavesAFile) {
  // The process that dies runs this test again, and inherits the folder.
  std::string folder = std::getenv("OZR_TEST_FOLDER") ? std::getenv("OZR_TEST_FOLDER") : "";
  if (folder.empty()) {
    // mkdtemp writes the final name into the string it is given, so folder then holds the real
    // path.
    ASSERT_TRUE(mkdtemp((folder = testing::TempDir() + "folder_XXXXXX").data()));
  }
  const environment_scope inherited("OZR_TEST_FOLDER", folder.c_str());
  door_to_file<> d(a);
  {
    // The folder is needed for the analysis alone, as the file is created there.
    const environment_scope place("TMPDIR", folder.c_str());
    ASSERT_EQ(d.call(OZR_TEMBRIX_ANALYSE), 0);
  }
  ASSERT_EQ(open_files().size(), 1);
  EXPECT_EQ(fs::read_symlink(open_files()[0]).parent_path(), fs::canonical(folder));
  EXPECT_EQ(fs::status(open_files()[0]).permissions(), fs::perms::owner_read | fs::perms::owner_write);

  const auto die_while_factorising = [&] {
    ozr_serv_set_progress_interface(
        [](const int32_t*, const int32_t*, const char*, int64_t) -> int32_t { return std::raise(SIGKILL); });
    // Runs just in the child of the death test, so the progress function of this process stays as
    // it is.
    d.call(OZR_TEMBRIX_FACTORISE);
  };
  // In this style the child starts the program afresh and repeats the test up to the death, hence
  // the folder passed on through the environment.
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  EXPECT_EXIT(die_while_factorising(), testing::KilledBySignal(SIGKILL), "");
  d.call(OZR_TEMBRIX_RELEASE);
  EXPECT_TRUE(open_files().empty());
  // SIGKILL allows no cleanup, so the folder can be empty only if the dead process had already
  // removed the name of its file.
  EXPECT_TRUE(fs::is_empty(folder));
  fs::remove_all(folder);
}

}  // namespace
}  // namespace ozr::test
