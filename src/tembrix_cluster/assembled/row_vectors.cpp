// Columns between their whole form on rank 0 and the rows that each rank holds. One column travels at a time,
// through a work column on the other ranks. A failure comes before any data move.
#include <algorithm>

#include "common/tembrix/builds.h"
#include "common/workspace.h"
#include "ozr/types.h"
#include "src/tembrix_cluster/assembled/steps.h"
#include "src/tembrix_cluster/assembled/typed_step.h"

namespace ozr::tembrix {
namespace {

using std::int64_t;

// In scalar rows.
struct column_shape {
  int64_t length, count;
  // Counted from 0 with the end left out, since begin serves as an offset into a column. Blocks 2
  // to 5 of size 3 become scalar rows 6 to 15: nine rows, the first at offset 6.
  range own;

  // A negative nrhs counts as 0, so the loops over columns make no pass. n and the control array's
  // rows are in blocks, hence the factor on all three.
  template <class Int>
  column_shape(int64_t n, int64_t nrhs, const Int* control) : count(std::max<int64_t>(nrhs, 0)) {
    const int64_t block = block_size_of(control);
    const range rows = own_rows(control);
    length = n * block;
    own = {rows.begin * block, rows.end * block};
  }
};

}  // namespace

// Rows that several ranks hold add up; rows that none holds are 0.
template <class T, class Int>
bool assemble_vectors(const communicator& ranks, int64_t n, int64_t columns, const Int* control, const T* own,
                      void** whole) {
  const column_shape shape(n, columns, control);
  // Rank 0 sums straight into the result and needs no work column. The vote below relies on its
  // empty workspace testing true.
  const workspace<T> work(ranks.is_root() ? 0 : shape.length);
  // The ranks settle failure by vote: one that returned alone would leave the others waiting in
  // the sums.
  if (!ranks.all(static_cast<bool>(work))) return false;
  // Only rank 0 writes *whole, and the array passes to the caller.
  if (ranks.is_root()) *whole = workspace<T>(shape.length * shape.count, 128).release_to_owner();
  // The other ranks vote yes here and so learn whether rank 0 got its array.
  if (!ranks.all(!ranks.is_root() || *whole)) return false;
  for (int64_t j = 0; j < shape.count; ++j) {
    T* const column = ranks.is_root() ? static_cast<T*>(*whole) + j * shape.length : work.data();
    // The whole column goes into the sum, so rows outside the rank's own must be 0. Without this,
    // the work column would bring in the previous column's values again.
    std::fill_n(column, shape.length, T{});
    // The rank's columns lie packed, own.size() apart. With own rows 6 to 15, column 1 is read
    // from own + 9 and lands at offset 6.
    std::copy_n(own + j * shape.own.size(), shape.own.size(), column + shape.own.begin);
    ranks.sum_to(0, column, shape.length);
  }
  return true;
}

// Each whole column goes to every rank, which cuts out its rows. A row held by two ranks reaches
// both, so assembling the result again would double it.
template <class T, class Int>
bool hand_out_vectors(const communicator& ranks, int64_t n, int64_t columns, const Int* control,
                      const T* whole, T* own) {
  const column_shape shape(n, columns, control);
  const workspace<T> work(ranks.is_root() ? 0 : shape.length);
  if (!ranks.all(static_cast<bool>(work))) return false;
  for (int64_t j = 0; j < shape.count; ++j) {
    // A broadcast only reads on its root.
    T* const column = ranks.is_root() ? const_cast<T*>(whole) + j * shape.length : work.data();
    // Every rank has to come here equally often and with the same length, so n, columns and the
    // block size must agree between them.
    ranks.broadcast(column, shape.length);
    // Rank 0 takes its own rows in the same way, directly from whole.
    std::copy_n(column + shape.own.begin, shape.own.size(), own + j * shape.own.size());
  }
  return true;
}

#define OZR_INSTANTIATE(mark, field, Int, T)                                                           \
  template bool assemble_vectors(const communicator&, int64_t, int64_t, const Int*, const T*, void**); \
  template bool hand_out_vectors(const communicator&, int64_t, int64_t, const Int*, const T*, T*);
OZR_FOR_TEMBRIX_ELEMENTS(OZR_INSTANTIATE)

#define OZR_EXPORT(mark, Int, Real)                                                                      \
  extern "C" OZR_API assemble_vectors_entry<Int> ozr_pds_##mark##assemble_rhs_full;                      \
  void ozr_pds_##mark##assemble_rhs_full(const void*, const Int* n, const Int* nrhs, const Int* type,    \
                                         const Int* control, const void*, const void* own, void** whole, \
                                         int32_t handle, Int* error) {                                   \
    *error = run_typed_step<Real>(handle, *type, [&]<class T>(const communicator& ranks, T) {            \
      return assemble_vectors(ranks, *n, *nrhs, control, static_cast<const T*>(own), whole);             \
    });                                                                                                  \
  }                                                                                                      \
  extern "C" OZR_API hand_out_vectors_entry<Int> ozr_pds_##mark##distr_sol;                              \
  void ozr_pds_##mark##distr_sol(const void*, const Int* n, const Int* nrhs, const Int* type,            \
                                 const Int* control, const void* whole, void* own, int32_t handle,       \
                                 Int* error) {                                                           \
    *error = run_typed_step<Real>(handle, *type, [&]<class T>(const communicator& ranks, T) {            \
      return hand_out_vectors(ranks, *n, *nrhs, control, static_cast<const T*>(whole),                   \
                              static_cast<T*>(own));                                                     \
    });                                                                                                  \
  }
OZR_FOR_TEMBRIX_BUILDS(OZR_EXPORT)

}  // namespace ozr::tembrix
