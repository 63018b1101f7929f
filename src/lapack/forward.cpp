// Routines that the core does on the calling thread, after a check or with their scalars by address. Those
// that only hand their arguments on need no source: they stand in the export list.

#include "common/core/lapack.h"
#include "common/core/option_letters.h"
#include "src/lapack/invalid.h"

namespace ozr::lapack {
namespace {

// Solves with the factors of a tridiagonal matrix. An order of 0 goes with a leading dimension of 0.
template <class T>
void dttrsb(const char* trans, const std::int64_t* n, const std::int64_t* nrhs, const T* dl, const T* d,
            const T* du, T* b, const std::int64_t* ldb, std::int64_t* info) {
  // The arguments are tested in the order of the list, and the first that fails gives its
  // position, counted from 1. With n = 5 and ldb = 4 that is 8. With n = -1 the answer is 2,
  // whatever nrhs and ldb are. The arrays dl, d, du and b, at positions 4 to 7, aren't examined.
  const std::int64_t invalid = !core::transpositions.have(*trans) ? 1
                               : *n < 0                           ? 2
                               : *nrhs < 0                        ? 3
                               : *ldb < *n                        ? 8
                                                                  : 0;
  *info = invalid == 0 ? 0 : refuse<T>("DTTRSB", invalid);
  // Without unknowns or right-hand sides the call ends with the info of 0 set above, and b stays
  // untouched. Otherwise the core gets the address of info too, so what the caller sees in the end
  // may come from there.
  if (invalid == 0 && *n > 0 && *nrhs > 0)
    core::by_address<T>::dttrsb(trans, n, nrhs, dl, d, du, b, ldb, info);
}

// The first k steps of an LU factorisation without interchanges.
template <class T>
void getrfnpi(const std::int64_t* m, const std::int64_t* n, const std::int64_t* k, T* a,
              const std::int64_t* lda, std::int64_t* info) {
  *info = 0;
  // Only sizes of exactly 0 end the call here, with an info of 0. The test is for zero and not for
  // "less than 1", so negative sizes go on to the core instead of passing for an empty matrix.
  if (*m != 0 && *n != 0 && *k != 0) core::by_address<T>::getrfnpi(m, n, k, a, lda, info);
}

// A step of the factorisation of an indefinite matrix, which takes two columns at least.
template <class Kernel, class... Rest>
void factor_columns(Kernel* kernel, const char* uplo, const std::int64_t* n, const std::int64_t* nb,
                    Rest*... rest) {
  // A pivot of an indefinite factorisation can be a block of order 2, which a panel of one column
  // couldn't hold. With n = 5 and nb = 1, for example, the kernel isn't called. Then nothing is
  // written through the pointers in rest, neither kb nor info, so a caller that wants info to be
  // defined has to set it beforehand, as lasyf does below. The kernel must take its arguments in
  // the order uplo, n, nb and then rest.
  if (*n > 0 && *nb >= 2) kernel(uplo, n, nb, rest...);
}

// The same in packed storage, which the core doesn't offer for the option "T".
template <class Kernel, class... Rest>
void factor_packed_columns(Kernel* kernel, std::int64_t* info, const char* option, Rest*... rest) {
  *info = is_letter(*option, 'T') ? 1 : 0;
  // With "T" the caller finds an info of 1 and the kernel isn't called; with other options info is
  // 0 before the kernel gets its address. The kernels take info as their last argument, but here
  // it stands before the pack, because a parameter pack can only be deduced at the end of a
  // parameter list.
  if (*info == 0) kernel(option, rest..., info);
}

}  // namespace
}  // namespace ozr::lapack

using namespace ozr;

// One use defines four entry points for a type, with p as the type's letter in their names. The
// kernels come from by_address<T>, so the names in the core don't appear here. lasyf clears info
// itself because factor_columns may return without calling the kernel. laspf leaves that to
// factor_packed_columns, which sets info in either case. The void pointers of laspf go on in their
// order and unexamined; only the option is read.
#define OZR_EXPORT_CHECKED(p, T)                                                                             \
  void ozr_lapack_##p##dttrsb(const char* trans, const int64_t* n, const int64_t* nrhs, const T* dl,         \
                              const T* d, const T* du, T* b, const int64_t* ldb, int64_t* info) {            \
    lapack::dttrsb(trans, n, nrhs, dl, d, du, b, ldb, info);                                                 \
  }                                                                                                          \
  void ozr_lapack_##p##getrfnpi(const int64_t* m, const int64_t* n, const int64_t* k, T* a,                  \
                                const int64_t* lda, int64_t* info) {                                         \
    lapack::getrfnpi(m, n, k, a, lda, info);                                                                 \
  }                                                                                                          \
  void ozr_lapack_##p##lasyf(const char* uplo, const int64_t* n, const int64_t* nb, int64_t* kb, T* a,       \
                             const int64_t* lda, int64_t* ipiv, T* w, const int64_t* ldw, int64_t* info) {   \
    *info = 0;                                                                                               \
    lapack::factor_columns(core::by_address<T>::lasyf, uplo, n, nb, kb, a, lda, ipiv, w, ldw, info);         \
  }                                                                                                          \
  void ozr_lapack_##p##laspf(const char* option, void* a2, void* a3, void* a4, void* a5, void* a6, void* a7, \
                             void* a8, int64_t* info) {                                                      \
    lapack::factor_packed_columns(core::by_address<T>::laspf, info, option, a2, a3, a4, a5, a6, a7, a8);     \
  }
// The complex types are among these as well, so for them lasyf and laspf exist beside the lahef
// and lahpf defined below. The two pairs aren't interchangeable: a complex symmetric matrix equals
// its plain transpose, a Hermitian one its conjugate transpose. A new routine belongs in this list
// only if by_address<T> has it for real and complex types alike.
OZR_FOR_ALL_TYPES(OZR_EXPORT_CHECKED)

// lahef leaves info alone when it has nothing to do.
#define OZR_EXPORT_HERMITIAN(p, T)                                                                           \
  void ozr_lapack_##p##lahef(const char* uplo, const int64_t* n, const int64_t* nb, int64_t* kb, T* a,       \
                             const int64_t* lda, int64_t* ipiv, T* w, const int64_t* ldw, int64_t* info) {   \
    lapack::factor_columns(core::hermitian_by_address<T>::lahef, uplo, n, nb, kb, a, lda, ipiv, w, ldw,      \
                           info);                                                                            \
  }                                                                                                          \
  void ozr_lapack_##p##lahpf(const char* option, void* a2, void* a3, void* a4, void* a5, void* a6, void* a7, \
                             void* a8, int64_t* info) {                                                      \
    lapack::factor_packed_columns(core::hermitian_by_address<T>::lahpf, info, option, a2, a3, a4, a5, a6,    \
                                  a7, a8);                                                                   \
  }
OZR_FOR_COMPLEX_TYPES(OZR_EXPORT_HERMITIAN)

// The core reads the format's code from a wide word as well.
#define OZR_EXPORT_COMPACT(p, T)                                                                             \
  void ozr_lapack_##p##getrfnp_compact(int32_t layout, int64_t m, int64_t n, T* a, int64_t lda,              \
                                       int64_t* info, int32_t format, int64_t nm) {                          \
    const int64_t wide_format = format;                                                                      \
    core::by_address<T>::getrfnp_compact(&layout, &m, &n, a, &lda, info, &wide_format, &nm);                 \
  }                                                                                                          \
  void ozr_lapack_##p##geqrf_compact(int32_t layout, int64_t m, int64_t n, T* a, int64_t lda, T* tau,        \
                                     T* work, int64_t lwork, int64_t* info, int32_t format, int64_t nm) {    \
    const int64_t wide_format = format;                                                                      \
    core::by_address<T>::geqrf_compact(&layout, &m, &n, a, &lda, tau, work, &lwork, info, &wide_format,      \
                                       &nm);                                                                 \
  }                                                                                                          \
  void ozr_lapack_##p##getrinp_compact(int32_t layout, int64_t n, T* a, int64_t lda, T* work, int64_t lwork, \
                                       int64_t* info, int32_t format, int64_t nm) {                          \
    const int64_t wide_format = format;                                                                      \
    core::by_address<T>::getrinp_compact(&layout, &n, a, &lda, work, &lwork, info, &wide_format, &nm);       \
  }                                                                                                          \
  void ozr_lapack_##p##potrf_compact(int32_t layout, int32_t uplo, int64_t n, T* a, int64_t lda,             \
                                     int64_t* info, int32_t format, int64_t nm) {                            \
    const int64_t wide_format = format;                                                                      \
    core::by_address<T>::potrf_compact(&layout, &uplo, &n, a, &lda, info, &wide_format, &nm);                \
  }
OZR_FOR_ALL_TYPES(OZR_EXPORT_COMPACT)
