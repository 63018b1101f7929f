// Each request for memory refused once, in everything that builds on a handle.
#include <functional>

#include "src/sparse/diagonal.h"
#include "src/sparse/order.h"
#include "src/sparse/triangle.h"
#include "tests/sparse/matrices.h"
#include "tests/support/failures.h"

namespace {

using namespace ozr::test;
using namespace ozr::sparse;
using ozr::operation;

using T = ozr_complex16;
using I = std::int32_t;
using call = calls<T, I>;

constexpr descriptor solve = {matrix_type::triangular, fill_mode::lower, diagonal_kind::stored};
constexpr descriptor block_solve = {matrix_type::block_diagonal, fill_mode::lower, diagonal_kind::stored};

// The test can run a step twice on one handle, first with a request refused and then with memory
// at hand. So run must be repeatable; it returns 0 for success and another status for failure.
struct step {
  const char* name;
  std::vector<storage_format> formats;
  std::function<int(call::matrix*)> run;  // also checks that a failure hands out nothing
};

// A handle must come back exactly when the status is 0. After a failure destroy gets the null
// pointer that the step started with, and the status passes through so that a step can end with
// this call.
int made_handle(int status, call::matrix* made) {
  EXPECT_EQ(made != nullptr, status == 0);
  call::destroy(made);
  return status;
}

const std::vector<step>& steps() {
  using enum storage_format;
  static const std::vector<step> all = {
      {"transposition",
       {csr, csc, bsr},
       [](auto* m) { return call::transpose(m, 11) | call::transpose(m, 12); }},
      {"own arrays", {csr, csc, bsr}, [](auto* m) { return call::own_arrays(m); }},
      {"sorted rows", {csr, csc, bsr}, [](auto* m) { return static_cast<int>(ensure_sorted<I>(*m)); }},
      {"triangle",
       {csr, bsr},
       [](auto* m) {
         const T* values = nullptr;
         return static_cast<int>(ensure_hermitian<T, I>(*m, fill_mode::lower, diagonal_kind::unit, values));
       }},
      {"diagonal",
       {csr, bsr},
       [](auto* m) {
         // A single | runs both calls even if the first one fails. As long as just one of them
         // fails, the result is still that call's own status, as 2 | 0 is 2.
         return static_cast<int>(ensure_diagonal<I>(*m, *m->storage, solve)) |
                static_cast<int>(ensure_diagonal<I>(*m, *m->storage, block_solve));
       }},
      {"export",
       {coo, csr, csc, bsr},
       [](auto* m) {
         const exported<T, I> arrays(m, operation::conj_transposed);
         EXPECT_EQ(arrays.values != nullptr, arrays.status == 0);
         // Only CSR and CSC may lend their own arrays as a view. COO and BSR must not report one
         // even on success, and after a failure no form may.
         EXPECT_EQ(arrays.is_view == 1, arrays.status == 0 && (m->format == csr || m->format == csc));
         return arrays.status;
       }},
      {"conversion to CSR",
       {coo, csr, csc, bsr},
       [](auto* m) {
         call::matrix* made = nullptr;
         const int status = call::convert_csr(m, 10, &made);
         return made_handle(status, made);
       }},
      {"larger blocks",
       {bsr},
       [](auto* m) {
         call::matrix* made = nullptr;
         const int status = call::resize_blocks(m, 4, OZR_SPARSE_ROW_MAJOR, 10, &made);
         return made_handle(status, made);
       }},
      {"smaller blocks",
       {bsr},
       [](auto* m) {
         call::matrix* made = nullptr;
         const int status = call::resize_blocks(m, 1, OZR_SPARSE_ROW_MAJOR, 10, &made);
         return made_handle(status, made);
       }},
      {"transposed blocks",
       {bsr},
       [](auto* m) {
         call::matrix* made = nullptr;
         const int status = call::transpose_bsr(m, 0, 0, 11, &made);
         return made_handle(status, made);
       }},
      {"a sum",
       {csr, bsr},
       [](auto* m) {
         call::matrix* made = nullptr;
         const int status = call::add(12, m, T(2), m, &made);
         return made_handle(status, made);
       }},
      {"a product",
       {csr, bsr},
       [](auto* m) {
         call::matrix* made = nullptr;
         const int status = call::spmm(12, m, m, &made);
         return made_handle(status, made);
       }},
      {"a product into a dense matrix",
       {csr, csc},
       [](auto* m) {
         // Eight rows with a stride of 8 take 64 elements. They start unset and nobody reads them,
         // since only the status counts here.
         T c[64];
         constexpr ozr_sparse_descriptor general = {OZR_SPARSE_GENERAL, 0, OZR_SPARSE_STORED_DIAGONAL};
         return call::sp2md(11, general, m, 12, general, m, 1, 0, c, OZR_SPARSE_ROW_MAJOR, 8);
       }},
      {"an analysis",
       {csr, bsr},
       [](auto* m) {
         constexpr ozr_sparse_descriptor symmetric = {OZR_SPARSE_SYMMETRIC, OZR_SPARSE_LOWER,
                                                      OZR_SPARSE_STORED_DIAGONAL};
         int status = 0;
         // The rounds share one handle, so later hints meet what earlier analyses left. After a
         // failure the status stays nonzero: hints are still given, but optimize is not called
         // again, so no later success can hide the failure.
         for (const I expected_calls : {100, 199, 299}) {
           status |= call::set_mv_hint(m, 12, {OZR_SPARSE_GENERAL, 0, 0}, expected_calls);
           status |= call::set_mv_hint(m, 10, symmetric, expected_calls);
           if (status == 0) status = call::optimize(m);
         }
         return status;
       }},
      {"a hint",
       {csr},
       [](auto* m) {
         return ozr_sparse_set_mv_hint_i4(m, 10, {OZR_SPARSE_GENERAL, 0, 0}, 1);
       }},
  };
  return all;
}

TEST(Memory, RefusedOnceChangesNothingAndLeaksNothing) {
  const dense<T> model = random_matrix<T>(8, 8, 3, 16);
  const ozr_core::captured_output quiet;
  for (const step& one : steps()) {
    for (const form& how : all_forms()) {
      if (std::find(one.formats.begin(), one.formats.end(), how.format) == one.formats.end()) continue;
      SCOPED_TRACE(testing::Message() << one.name << " of " << how);
      for_each_refused_allocation([&] {
        // Each run gets a new handle: one that an earlier run had prepared might no longer ask for
        // the memory whose refusal is being tested.
        const held_matrix<T, I> matrix(model, how);
        const int status = one.run(matrix);
        if (status == 0) return;
        EXPECT_TRUE(status == 2 || status == 3 || status == 5 || status == -2 || status == -20) << status;
        EXPECT_EQ((as_dense<T, I>(matrix)), model);
        // This is the same handle again, not a new one: a refusal must not leave half-built state
        // behind that makes the next try fail.
        EXPECT_EQ(one.run(matrix), 0);
      });
    }
  }
}

}  // namespace
