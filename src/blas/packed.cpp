// Products with packed operands. An operand that serves several products is copied once, into a buffer of the
// caller's: as an ordinary matrix, which the threaded products take.

#include <algorithm>

#include "common/core/extents.h"
#include "common/core/packed_operand.h"
#include "common/element.h"
#include "common/options.h"
#include "ozr/blas.h"

namespace ozr::blas {
namespace {

// to := alpha op(from). Elements of low precision keep their bits and have no alpha.
template <class E>
void copy(transpose trans, std::int64_t rows, std::int64_t columns, E alpha, const E* from, std::int64_t ld,
          E* to, std::int64_t ld_to) {
  // A zero alpha yields zeros whatever the source holds; multiplying would turn an infinity or NaN
  // in it into NaN. For low precision the alpha handed in is ignored.
  const auto scaled = [alpha](E element) {
    if constexpr (std::is_floating_point_v<E>) {
      return alpha == 0 ? E(0) : alpha * element;
    } else {
      return element;
    }
  };
  constexpr std::int64_t lines_in_cache = 64;  // that a transposed column is read from
  // Rows are done in strips, 150 of them as 0 to 63, 64 to 127 and 128 to 149. In the transposed
  // case the elements of one column of the copy lie ld apart, each on a cache line of its own when
  // ld is large. The next column needs their neighbours, which are still in cache because a strip
  // touches just 64 such lines; whole columns could push them out before they are used.
  for (std::int64_t first = 0; first < rows; first += lines_in_cache) {
    const std::int64_t end = std::min(first + lines_in_cache, rows);
    for (std::int64_t j = 0; j < columns; ++j) {
      E* const column = to + j * ld_to;
      if (trans == transpose::no) {
        for (std::int64_t i = first; i < end; ++i) column[i] = scaled(from[i + j * ld]);
      } else {
        // A conjugate transpose lands here too, which is right because the element types packed in
        // this file are real.
        for (std::int64_t i = first; i < end; ++i) column[i] = scaled(from[j + i * ld]);
      }
    }
  }
}

// E is the element type of the operand or, for low precision, an integer of its size.
template <class E>
void pack(char identifier, char letter, std::int64_t m, std::int64_t n, std::int64_t k, E alpha,
          const E* source, std::int64_t ld, void* buffer) {
  // With m = 4, n = 3 and k = 5, A is packed as 4 by 5 and B as 5 by 3, both after transposition.
  // The exported routines have checked the letter, so one that is not A means B.
  const bool is_a = is_letter(identifier, 'A');
  const std::int64_t rows = is_a ? m : k, columns = is_a ? k : n;
  const std::int64_t first = first_packed_element(buffer, sizeof(E));
  // The start is kept in the buffer's header, counted in elements of E, and `operand` reads it
  // from there. Packing and product must therefore use elements of the same size.
  packed_header::of(buffer).first_element = first;
  // The leading dimension is not stored: it is derived again in `operand` from the row count. The
  // product must be given the same m for a packed A, and the same k for a packed B, as the packing
  // was.
  copy(parse_transpose<E>(letter), rows, columns, alpha, source, ld, static_cast<E*>(buffer) + first,
       packed_ld(rows, sizeof(E)));
}

// Whether a size, or the leading dimension `ld` of what is to be packed, is too small.
bool refuses_source(const char* routine, char identifier, char trans, std::int64_t m, std::int64_t n,
                    std::int64_t k, std::int64_t position_of_ld, std::int64_t ld) {
  const bool is_a = is_letter(identifier, 'A');
  // The fixed positions 3, 4 and 5 hold for all packing routines; only that of ld varies, being 8
  // where alpha precedes the source and 7 where there is none.
  return core::refuses_extents(routine, core::size_at(3, m), core::size_at(4, n), core::size_at(5, k),
                               core::leading_or_0_at(position_of_ld, ld, trans, is_a ? m : k, is_a ? k : n));
}

// An operand as the products find it.
template <class E>
struct operand {
  transpose trans;
  // Points into the caller's matrix or buffer and owns nothing, so that memory must last until the
  // product is done.
  const E* data;
  // Held by value because the exported products take it by address; the operand has to outlive
  // that call.
  std::int64_t ld;

  // A packed one has a copy of `rows` rows, and nobody reads its leading dimension.
  operand(char letter, const void* source, const std::int64_t* source_ld, std::int64_t rows)
      : trans(parse_transpose<float>(letter)), data(static_cast<const E*>(source)) {
    if (is_letter(letter, 'P')) {
      // The copy already has op applied, so the product must not transpose it again. The letter
      // parsed in the initializer is replaced here.
      trans = transpose::no;
      data += packed_header::of(source).first_element;
      ld = packed_ld(rows, sizeof(E));
    } else {
      ld = *source_ld;
    }
  }
};

}  // namespace
}  // namespace ozr::blas

using namespace ozr::core;

// P is accepted by the compute routines alone; the packing routines check their letter against
// `transpositions`.
constexpr letters operands("AB"), packed_or_not("NTCP");

// The product runs with alpha 1 because packing has already multiplied it in. If both operands are
// packed, both factors count: 2 for A and 3 for B scale the product by 6. An operand that is not
// packed contributes no factor. The letters are checked before an operand is built, since P
// decides whether the memory is read as a packed buffer or as a matrix.
#define OZR_EXPORT_PACKED_PRODUCT(p, T)                                                                   \
  void ozr_blas_##p##gemm_pack(const char* identifier, const char* trans, const int64_t* m,               \
                               const int64_t* n, const int64_t* k, const T* alpha, const T* source,       \
                               const int64_t* ld, void* buffer) {                                         \
    if (refuses(#p "gemm_pack", option{identifier, operands}, option{trans, transpositions}) ||           \
        ozr::blas::refuses_source(#p "gemm_pack", *identifier, *trans, *m, *n, *k, 8, *ld))               \
      return;                                                                                             \
    ozr::blas::pack(*identifier, *trans, *m, *n, *k, *alpha, source, *ld, buffer);                        \
  }                                                                                                       \
  void ozr_blas_##p##gemm_compute(const char* transa, const char* transb, const int64_t* m,               \
                                  const int64_t* n, const int64_t* k, const void* a, const int64_t* lda,  \
                                  const void* b, const int64_t* ldb, const T* beta, T* c,                 \
                                  const int64_t* ldc) {                                                   \
    if (refuses(#p "gemm_compute", option{transa, packed_or_not}, option{transb, packed_or_not})) return; \
    const ozr::blas::operand<T> left(*transa, a, lda, *m), right(*transb, b, ldb, *k);                    \
    const T alpha = 1;                                                                                    \
    ozr_blas_##p##gemm(ozr::letter(left.trans), ozr::letter(right.trans), m, n, k, &alpha, left.data,     \
                       &left.ld, right.data, &right.ld, beta, c, ldc);                                    \
  }
OZR_FOR_REAL_TYPES(OZR_EXPORT_PACKED_PRODUCT)

#define OZR_EXPORT_LOW_PRECISION_PACK(name, E)                                                         \
  void ozr_blas_gemm_##name##_pack(const char* identifier, const char* trans, const int64_t* m,        \
                                   const int64_t* n, const int64_t* k, const void* source,             \
                                   const int64_t* ld, void* buffer) {                                  \
    if (refuses("gemm_" #name "_pack", option{identifier, operands}, option{trans, transpositions}) || \
        ozr::blas::refuses_source("gemm_" #name "_pack", *identifier, *trans, *m, *n, *k, 7, *ld))     \
      return;                                                                                          \
    ozr::blas::pack(*identifier, *trans, *m, *n, *k, E{}, static_cast<const E*>(source), *ld, buffer); \
  }
OZR_EXPORT_LOW_PRECISION_PACK(bf16bf16f32, ozr_bf16)
OZR_EXPORT_LOW_PRECISION_PACK(s16s16s32, int16_t)
OZR_EXPORT_LOW_PRECISION_PACK(s8u8s32, int8_t)

void ozr_blas_gemm_bf16bf16f32_compute(const char* transa, const char* transb, const int64_t* m,
                                       const int64_t* n, const int64_t* k, const float* alpha, const void* a,
                                       const int64_t* lda, const void* b, const int64_t* ldb,
                                       const float* beta, float* c, const int64_t* ldc) {
  if (refuses("gemm_bf16bf16f32_compute", option{transa, packed_or_not}, option{transb, packed_or_not}))
    return;
  // A has m rows after op and B has k, which are the row counts they were packed with.
  const ozr::blas::operand<ozr_bf16> left(*transa, a, lda, *m), right(*transb, b, ldb, *k);
  // Here alpha is the caller's, since packing left the elements unscaled. The sizes and leading
  // dimensions are checked in the called routine.
  ozr_blas_gemm_bf16bf16f32(ozr::letter(left.trans), ozr::letter(right.trans), m, n, k, alpha, left.data,
                            &left.ld, right.data, &right.ld, beta, c, ldc);
}

// Offsets and alpha come with the product and not with the packing, so one packed buffer can serve
// products that differ in them. The left operand is read as A and the right one as B.
#define OZR_EXPORT_INTEGER_COMPUTE(name, A, B)                                                            \
  void ozr_blas_gemm_##name##_compute(const char* transa, const char* transb, const char* offsetc,        \
                                      const int64_t* m, const int64_t* n, const int64_t* k,               \
                                      const float* alpha, const void* a, const int64_t* lda, const A* ao, \
                                      const void* b, const int64_t* ldb, const A* bo, const float* beta,  \
                                      int32_t* c, const int64_t* ldc, const int32_t* co) {                \
    if (refuses("gemm_" #name "_compute", option{transa, packed_or_not}, option{transb, packed_or_not},   \
                option{offsetc, letters("FRC")}))                                                         \
      return;                                                                                             \
    const ozr::blas::operand<A> left(*transa, a, lda, *m);                                                \
    const ozr::blas::operand<B> right(*transb, b, ldb, *k);                                               \
    ozr_blas_gemm_##name(ozr::letter(left.trans), ozr::letter(right.trans), offsetc, m, n, k, alpha,      \
                         left.data, &left.ld, ao, right.data, &right.ld, bo, beta, c, ldc, co);           \
  }
// The packing routine for this pair copies either operand as int8_t, while B is read here as
// uint8_t. That works because the size is the same and the bits are kept: an element 200 is copied
// as -56 and read as 200 again.
OZR_EXPORT_INTEGER_COMPUTE(s16s16s32, int16_t, int16_t)
OZR_EXPORT_INTEGER_COMPUTE(s8u8s32, int8_t, uint8_t)
