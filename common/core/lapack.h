// Sequential LAPACK kernels of the core, one overload per element type. Options are enums, scalars go by
// value, and `info` is the result.
#pragma once

#include <cstdint>

#include "common/core/tuning.h"
#include "common/element.h"
#include "common/options.h"
#include "ozr/lapack.h"

// Turns the core's C functions into inline C++ overloads picked by element type. Each macro
// declares the core's symbols for one type and wraps them: the wrapper holds scalars by value,
// hands their addresses on, and gives back `info` or a success flag. A driver first asks tuning
// for sizes, naming the routine with routine_name, then factors blocks with the local kernels and
// carries the pivots on with laswp. For repeated products one pointer goes through the gemm_step
// calls in the order of packed_step. Routines with long argument lists are not wrapped but reached
// as function pointers through by_address and hermitian_by_address.
extern "C" std::int64_t core_ozr_lapack_ilaenv_dt(std::int64_t type, std::int64_t query, std::int64_t what,
                                                  std::int64_t m, std::int64_t n);
// Declaring through decltype gives the core's function exactly the type of the public routine, so
// the two can't drift apart. The public name is not evaluated here, which means that this
// declaration alone doesn't make a program link against it.
extern "C" decltype(ozr_lapack_ilaenv) core_ozr_lapack_ilaenv;

namespace ozr::core {

// What `info` says when a kernel had to give up.
inline constexpr std::int64_t kernel_failed = -1002;

// A routine's name in capitals, as the core's services know it: the letter of the element type, then
// the rest.
template <class T>
class routine_name {
 public:
  // For an element type with index 1 and the rest "GETRF", the text becomes "DGETRF". The rest and
  // the end together may have at most six characters, because the type's letter and the closing
  // zero take the other two places of text_. type_index has to count the types in the order S, D,
  // C, Z.
  constexpr explicit routine_name(const char* rest, const char* end = "") {
    // Both loops move this one pointer, so that the end starts right where the rest has stopped,
    // with no gap between them.
    char* next = text_;
    // The type's letter is written in the loop's first clause, before the rest is looked at. An
    // empty rest therefore still leaves a name of one letter.
    for (*next++ = "SDCZ"[type_index<T>]; *rest; ++rest) *next++ = *rest;
    // The second part lets a caller put a name together from a shared stem and an ending that
    // varies: "GETR" and "F" give the same text as "GETRF" alone. With the default, an empty text,
    // the loop does nothing.
    for (; *end; ++end) *next++ = *end;
  }
  // Being implicit, this lets a routine_name stand directly where tuning expects its routine. The
  // pointer leads into the object itself. A temporary made in the argument list lives until the
  // call is over, but a pointer kept from it beyond that statement would dangle.
  constexpr operator const char*() const { return text_; }

 private:
  // The zeros matter: the constructor never writes a terminator, and the text ends at the first
  // place it left untouched. They also let the constructor run at compile time.
  char text_[8] = {};
};

// The core's advice on a routine. What the four sizes mean stands in the core's table.
inline std::int64_t tuning(query what, const char* routine, const char* options, std::int64_t n1,
                           std::int64_t n2, std::int64_t n3, std::int64_t n4) {
  // The core gets the enumerator's numeric value, so the values of `query` are part of the
  // interface and can't be renumbered freely. It needs a variable of its own because the core
  // wants an address, and a cast has none.
  const auto number = static_cast<std::int64_t>(what);
  // The addresses are those of this call's own copies of the sizes, so a caller may pass constants
  // or expressions. The two texts go on as they are, and no length goes with them.
  return core_ozr_lapack_ilaenv(&number, routine, options, &n1, &n2, &n3, &n4);
}
// Nothing in the arguments reveals T, so the caller has to write it, as in tuning<double>(what, m,
// n). The type reaches the core as an index here, where the overload above carries it in the first
// letter of the routine's name.
template <class T>
std::int64_t tuning(tall_qr_query what, std::int64_t m, std::int64_t n) {
  // Unlike the function above, this one takes its arguments by value. The caller's question goes
  // into the third place, `what`, while the second, `query`, is 1 for each call made from here.
  return core_ozr_lapack_ilaenv_dt(type_index<T>, 1, static_cast<std::int64_t>(what), m, n);
}

// Packed operands: made once, multiplied often. The last use comes after the last product with what
// was packed.
enum class packed_step : std::int64_t { create, pack, multiply, last_use, release };

// The kernels called "local" factor a block that starts at some row of a larger matrix. Pivots and info count
// from that row. They answer false when the block couldn't be factored.

#define OZR_CORE_LU(p, T)                                                                                    \
  extern "C" decltype(ozr_lapack_##p##getrf) core_ozr_lapack_x##p##getrf;                                    \
  inline std::int64_t getrf(std::int64_t m, std::int64_t n, T* a, std::int64_t lda, std::int64_t* ipiv) {    \
    std::int64_t info = 0;                                                                                   \
    core_ozr_lapack_x##p##getrf(&m, &n, a, &lda, ipiv, &info);                                               \
    return info;                                                                                             \
  }                                                                                                          \
  extern "C" std::int64_t core_ozr_lapack_x##p##getrf_local(                                                 \
      const std::int64_t*, const std::int64_t*, T*, const std::int64_t*, std::int64_t*, std::int64_t*,       \
      const std::int64_t*, const std::int64_t*);                                                             \
  [[nodiscard]] inline bool getrf_local(std::int64_t m, std::int64_t n, T* a, std::int64_t lda,              \
                                        std::int64_t* ipiv, std::int64_t& info, std::int64_t first_row) {    \
    const std::int64_t worker = 0;                                                                           \
    return core_ozr_lapack_x##p##getrf_local(&m, &n, a, &lda, ipiv, &info, &worker, &first_row) == 0;        \
  }                                                                                                          \
  extern "C" decltype(ozr_lapack_##p##laswp) core_ozr_lapack_x##p##laswp;                                    \
  /* Interchanges k1 to k2, from the last one on when the direction is -1. */                                \
  inline void laswp(std::int64_t n, T* a, std::int64_t lda, std::int64_t k1, std::int64_t k2,                \
                    const std::int64_t* ipiv, std::int64_t direction = 1) {                                  \
    core_ozr_lapack_x##p##laswp(&n, a, &lda, &k1, &k2, ipiv, &direction);                                    \
  }                                                                                                          \
  extern "C" std::int32_t core_ozr_blas_x##p##gemm_internal(                                                 \
      const char*, const char*, const std::int64_t*, const std::int64_t*, const std::int64_t*, const T*,     \
      const T*, const std::int64_t*, const T*, const std::int64_t*, const T*, T*, const std::int64_t*,       \
      const std::int64_t*, void**);                                                                          \
  /* One step in the life of a packed operand A. */                                                          \
  [[nodiscard]] inline bool gemm_step(packed_step step, void*& packed, std::int64_t m, std::int64_t n,       \
                                      std::int64_t k, T alpha, const T* a, std::int64_t lda, const T* b,     \
                                      std::int64_t ldb, T beta, T* c, std::int64_t ldc) {                    \
    const auto code = static_cast<std::int64_t>(step);                                                       \
    return core_ozr_blas_x##p##gemm_internal("N", "N", &m, &n, &k, &alpha, a, &lda, b, &ldb, &beta, c, &ldc, \
                                             &code, &packed) == 0;                                           \
  }
// getrf_local gives two answers: the return value says whether the core could do the work, and
// `info` comes back through the reference, so a caller needs both. laswp undoes interchanges only
// in reverse order. Take rows a, b, c and pivots 3, 3: forwards they become c, b, a and then c, a,
// b. Direction -1 starts with the second interchange and gets c, b, a, then a, b, c; starting with
// the first would end in b, c, a. gemm_step passes the address of `packed`, so all steps for one
// operand have to share the same variable.
OZR_FOR_ALL_TYPES(OZR_CORE_LU)
#undef OZR_CORE_LU

#define OZR_CORE_CHOLESKY(p, T)                                                                        \
  extern "C" decltype(ozr_lapack_##p##potrf) core_ozr_lapack_x##p##potrf;                              \
  inline std::int64_t potrf(const char* uplo, std::int64_t n, T* a, std::int64_t lda) {                \
    std::int64_t info = 0;                                                                             \
    core_ozr_lapack_x##p##potrf(uplo, &n, a, &lda, &info);                                             \
    return info;                                                                                       \
  }                                                                                                    \
  extern "C" std::int64_t core_ozr_lapack_##p##potrf_local(const char*, const std::int64_t*, T*,       \
                                                           const std::int64_t*, std::int64_t*,         \
                                                           const std::int64_t*, const std::int64_t*);  \
  [[nodiscard]] inline bool potrf_local(triangle uplo, std::int64_t n, T* a, std::int64_t lda,         \
                                        std::int64_t& info, std::int64_t first_row) {                  \
    const std::int64_t one = 1, row_before = first_row - 1;                                            \
    return core_ozr_lapack_##p##potrf_local(letter(uplo), &n, a, &lda, &info, &one, &row_before) == 0; \
  }
OZR_FOR_ALL_TYPES(OZR_CORE_CHOLESKY)
#undef OZR_CORE_CHOLESKY

#define OZR_CORE_INVERSE(p, T)                                                                            \
  extern "C" decltype(ozr_lapack_##p##trtri) core_ozr_lapack_x##p##trtri;                                 \
  inline std::int64_t trtri(const char* uplo, const char* diag, std::int64_t n, T* a, std::int64_t lda) { \
    std::int64_t info = 0;                                                                                \
    core_ozr_lapack_x##p##trtri(uplo, diag, &n, a, &lda, &info);                                          \
    return info;                                                                                          \
  }                                                                                                       \
  extern "C" decltype(ozr_lapack_##p##getri) core_ozr_lapack_##p##getri;                                  \
  inline std::int64_t getri(std::int64_t n, T* a, std::int64_t lda, const std::int64_t* ipiv, T* work,    \
                            std::int64_t lwork) {                                                         \
    std::int64_t info = 0;                                                                                \
    core_ozr_lapack_##p##getri(&n, a, &lda, ipiv, work, &lwork, &info);                                   \
    return info;                                                                                          \
  }
OZR_FOR_ALL_TYPES(OZR_CORE_INVERSE)
#undef OZR_CORE_INVERSE

// The largest element of a matrix by its absolute value, and a product with to / from that doesn't overflow
// on the way.
#define OZR_CORE_SCALING(p, T)                                                                             \
  extern "C" real_of<T> core_ozr_lapack_##p##lange(const char*, const std::int64_t*, const std::int64_t*,  \
                                                   const T*, const std::int64_t*, real_of<T>*);            \
  inline real_of<T> largest(std::int64_t m, std::int64_t n, const T* a, std::int64_t lda) {                \
    return core_ozr_lapack_##p##lange("M", &m, &n, a, &lda, nullptr);                                      \
  }                                                                                                        \
  extern "C" void core_ozr_lapack_##p##lascl(const char*, const std::int64_t*, const std::int64_t*,        \
                                             const real_of<T>*, const real_of<T>*, const std::int64_t*,    \
                                             const std::int64_t*, T*, const std::int64_t*, std::int64_t*); \
  inline void lascl(real_of<T> from, real_of<T> to, std::int64_t m, std::int64_t n, T* a,                  \
                    std::int64_t lda) {                                                                    \
    std::int64_t band = 0, info = 0;                                                                       \
    core_ozr_lapack_##p##lascl("G", &band, &band, &from, &to, &m, &n, a, &lda, &info);                     \
  }
OZR_FOR_ALL_TYPES(OZR_CORE_SCALING)
#undef OZR_CORE_SCALING

// Copies of a triangle with its diagonal, or of a whole matrix; also transposed, with complex
// elements conjugated.
#define OZR_CORE_COPIES(p, T)                                                                               \
  extern "C" decltype(ozr_lapack_##p##lacpy) core_ozr_lapack_##p##lacpy;                                    \
  inline void lacpy(triangle uplo, std::int64_t m, std::int64_t n, const T* a, std::int64_t lda, T* b,      \
                    std::int64_t ldb) {                                                                     \
    core_ozr_lapack_##p##lacpy(letter(uplo), &m, &n, a, &lda, b, &ldb);                                     \
  }                                                                                                         \
  inline void lacpy(std::int64_t m, std::int64_t n, const T* a, std::int64_t lda, T* b, std::int64_t ldb) { \
    core_ozr_lapack_##p##lacpy("A", &m, &n, a, &lda, b, &ldb);                                              \
  }                                                                                                         \
  extern "C" void core_ozr_trans_ozr_##p##omatcopy(char, char, std::int64_t, std::int64_t, T, const T*,     \
                                                   std::int64_t, T*, std::int64_t);                         \
  inline void transpose_copy(std::int64_t m, std::int64_t n, const T* a, std::int64_t lda, T* b,            \
                             std::int64_t ldb) {                                                            \
    core_ozr_trans_ozr_##p##omatcopy('C', 'C', m, n, T(1), a, lda, b, ldb);                                 \
  }
OZR_FOR_ALL_TYPES(OZR_CORE_COPIES)
#undef OZR_CORE_COPIES

// Between a block of a triangular matrix and packed storage. Only what lies in the triangle is touched; rows
// and columns count from 1.
#define OZR_CORE_PACKED_BLOCKS(p, T)                                                                         \
  extern "C" void core_ozr_lapack_##p##pppack(const char*, T*, const std::int64_t*, const std::int64_t*,     \
                                              const std::int64_t*, const std::int64_t*, const std::int64_t*, \
                                              const T*, const std::int64_t*);                                \
  inline void pppack(triangle uplo, T* ap, std::int64_t n, std::int64_t i, std::int64_t j,                   \
                     std::int64_t rows, std::int64_t columns, const T* a, std::int64_t lda) {                \
    core_ozr_lapack_##p##pppack(letter(uplo), ap, &n, &i, &j, &rows, &columns, a, &lda);                     \
  }                                                                                                          \
  extern "C" void core_ozr_lapack_##p##ppunpack(                                                             \
      const char*, const T*, const std::int64_t*, const std::int64_t*, const std::int64_t*,                  \
      const std::int64_t*, const std::int64_t*, T*, const std::int64_t*);                                    \
  inline void ppunpack(triangle uplo, const T* ap, std::int64_t n, std::int64_t i, std::int64_t j,           \
                       std::int64_t rows, std::int64_t columns, T* a, std::int64_t lda) {                    \
    core_ozr_lapack_##p##ppunpack(letter(uplo), ap, &n, &i, &j, &rows, &columns, a, &lda);                   \
  }
OZR_FOR_ALL_TYPES(OZR_CORE_PACKED_BLOCKS)
#undef OZR_CORE_PACKED_BLOCKS

// Routines that take all their arguments by address.
template <class T>
struct by_address;

// The first four routines borrow their types from the public header, but the compact ones have
// theirs written out here. Names with C linkage don't carry parameter types, so the linker won't
// notice when such a list differs from the core's: a change there has to be repeated here by hand.
// The compact routines also mix widths. Their leading options are 32-bit integers and the sizes
// are 64-bit ones, so each needs a variable of the right type to point to. The members are plain
// constant pointers, and calling one costs no extra layer.
#define OZR_CORE_BY_ADDRESS(p, T)                                                                            \
  extern "C" decltype(ozr_lapack_##p##lasyf) core_ozr_lapack_x##p##lasyf;                                    \
  extern "C" decltype(ozr_lapack_##p##dttrsb) core_ozr_lapack_ps_x##p##dttrsb;                               \
  extern "C" decltype(ozr_lapack_##p##getrfnpi) core_ozr_lapack_x##p##getrfnpi;                              \
  extern "C" decltype(ozr_lapack_##p##laspf) core_ozr_lapack_x##p##laspf;                                    \
  extern "C" void core_ozr_lapack_ps_##p##getrfnp_compact_ps(                                                \
      const std::int32_t*, const std::int64_t*, const std::int64_t*, T*, const std::int64_t*, std::int64_t*, \
      const std::int64_t*, const std::int64_t*);                                                             \
  extern "C" void core_ozr_lapack_ps_##p##geqrf_compact_ps(                                                  \
      const std::int32_t*, const std::int64_t*, const std::int64_t*, T*, const std::int64_t*, T*, T*,        \
      const std::int64_t*, std::int64_t*, const std::int64_t*, const std::int64_t*);                         \
  extern "C" void core_ozr_lapack_ps_##p##getrinp_compact_ps(                                                \
      const std::int32_t*, const std::int64_t*, T*, const std::int64_t*, T*, const std::int64_t*,            \
      std::int64_t*, const std::int64_t*, const std::int64_t*);                                              \
  extern "C" void core_ozr_lapack_ps_##p##potrf_compact_ps(                                                  \
      const std::int32_t*, const std::int32_t*, const std::int64_t*, T*, const std::int64_t*, std::int64_t*, \
      const std::int64_t*, const std::int64_t*);                                                             \
  template <>                                                                                                \
  struct by_address<T> {                                                                                     \
    static constexpr auto lasyf = core_ozr_lapack_x##p##lasyf;                                               \
    static constexpr auto dttrsb = core_ozr_lapack_ps_x##p##dttrsb;                                          \
    static constexpr auto getrfnpi = core_ozr_lapack_x##p##getrfnpi;                                         \
    static constexpr auto laspf = core_ozr_lapack_x##p##laspf;                                               \
    static constexpr auto getrfnp_compact = core_ozr_lapack_ps_##p##getrfnp_compact_ps;                      \
    static constexpr auto geqrf_compact = core_ozr_lapack_ps_##p##geqrf_compact_ps;                          \
    static constexpr auto getrinp_compact = core_ozr_lapack_ps_##p##getrinp_compact_ps;                      \
    static constexpr auto potrf_compact = core_ozr_lapack_ps_##p##potrf_compact_ps;                          \
  };
// This has to come before any code that uses by_address<T> for a concrete type, since the primary
// template has no definition to fall back on. The declarations stand inside a namespace, but C
// linkage keeps it out of the symbols: for p = d the linker looks for core_ozr_lapack_xdlasyf.
OZR_FOR_ALL_TYPES(OZR_CORE_BY_ADDRESS)
#undef OZR_CORE_BY_ADDRESS

template <class T>
struct hermitian_by_address;

// For complex elements symmetric and Hermitian matrices differ: the mirrored element of a
// Hermitian one is the conjugate. Complex types therefore need lahef next to lasyf, while for real
// types the two notions are the same and lasyf from by_address is enough.
#define OZR_CORE_HERMITIAN_BY_ADDRESS(p, T)                               \
  extern "C" decltype(ozr_lapack_##p##lahef) core_ozr_lapack_x##p##lahef; \
  extern "C" decltype(ozr_lapack_##p##lahpf) core_ozr_lapack_x##p##lahpf; \
  template <>                                                             \
  struct hermitian_by_address<T> {                                        \
    static constexpr auto lahef = core_ozr_lapack_x##p##lahef;            \
    static constexpr auto lahpf = core_ozr_lapack_x##p##lahpf;            \
  };
// For a real type hermitian_by_address stays an incomplete type, and naming a member of it doesn't
// compile. A template that serves real and complex elements has to choose with if constexpr, so
// that the Hermitian branch is never instantiated for real ones.
OZR_FOR_COMPLEX_TYPES(OZR_CORE_HERMITIAN_BY_ADDRESS)
#undef OZR_CORE_HERMITIAN_BY_ADDRESS

}  // namespace ozr::core
