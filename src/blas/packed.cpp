// Products with packed operands. An operand that serves several products is copied once, into a buffer of the
// caller's, and the products read it there.
//
// A plain copy is an ordinary matrix, which the threaded products take. A caller that has one thread gets the
// copy in blocks, if the core has kernels for these: the calling thread leads them over the product.

#include "common/core/gemm_kernels.h"
#include "common/core/packed_operand.h"
#include "src/blas/drivers.h"
#include "src/blas/low_precision.h"
#include "src/blas/split.h"
#include "src/runtime/budget.h"

namespace ozr::blas {
namespace {

// Calls visit(range) for the blocks of a dimension in order.
template <class Visit>
void each_block(std::int64_t length, std::int64_t block, const Visit& visit) {
  for (std::int64_t begin = 0; begin < length; begin += block) {
    visit(range{begin, std::min(begin + block, length)});
  }
}

// to := alpha op(from). Elements of low precision keep their bits and have no alpha.
template <class E>
void copy(transpose trans, std::int64_t rows, std::int64_t columns, E alpha, const E* from, std::int64_t ld,
          E* to, std::int64_t ld_to) {
  const auto scaled = [alpha](E element) {
    if constexpr (std::is_floating_point_v<E>) {
      return alpha == 0 ? E(0) : alpha * element;
    } else {
      return element;
    }
  };
  constexpr std::int64_t lines_in_cache = 64;  // that a transposed column is read from
  each_block(rows, lines_in_cache, [&](range own) {
    for (std::int64_t j = 0; j < columns; ++j) {
      E* const column = to + j * ld_to;
      if (trans == transpose::no) {
        for (std::int64_t i = own.begin; i < own.end; ++i) column[i] = scaled(from[i + j * ld]);
      } else {
        for (std::int64_t i = own.begin; i < own.end; ++i) column[i] = scaled(from[j + i * ld]);
      }
    }
  });
}

// The length of blocks of about equal size, none larger than the core likes them.
std::int64_t even_block(std::int64_t length, std::int64_t largest) {
  constexpr std::int64_t granule = 4;  // lines that kernels compute together
  const std::int64_t blocks = (length + largest - 1) / largest;
  return round_up((length + blocks - 1) / blocks, granule);
}

// F is the family of the products, E the element type of the operand or, for low precision, an integer of its
// size.
template <class F, class E>
void pack(int kernel_version, char identifier, char letter, std::int64_t m, std::int64_t n, std::int64_t k,
          E alpha, const E* source, std::int64_t ld, void* buffer) {
  const bool is_a = is_letter(identifier, 'A');
  if (!is_a && !is_letter(identifier, 'B')) return;
  const transpose trans = parse_transpose<E>(letter);
  packed_header& header = packed_header::of(buffer);
  header.first_element = first_packed_element(buffer, sizeof(E));
  E* const to = static_cast<E*>(buffer) + header.first_element;

  if (kernel_version != 2 || thread_budget() > 1) {
    header.format = packed_header::plain;
    const std::int64_t rows = is_a ? m : k, columns = is_a ? k : n;
    return copy(trans, rows, columns, alpha, source, ld, to, packed_ld(rows, sizeof(E)));
  }

  header.format = packed_header::blocks;
  if (m <= 0 || n <= 0 || k <= 0) return;
  gemm_kernel_thread<F> thread{};
  gemm_kernel_map map{};
  thread.packed = 2;
  core::map_thread(thread, map);
  header.m_block = even_block(m, map.m_block);
  header.n_block = even_block(n, map.n_block);
  header.k_block = even_block(k, map.k_block);
  // Each row of op(A) and column of op(B) becomes a column, in pieces of the inner block.
  const transpose upright = is_a ? (trans == transpose::no ? transpose::yes : transpose::no) : trans;
  const std::int64_t lines = is_a ? m : n;
  each_block(k, header.k_block, [&](range inner) {
    copy(upright, inner.size(), lines, alpha, at(upright, source, ld, inner.begin, 0), ld,
         to + inner.begin * lines, inner.size());
  });
}

// An operand as the products find it: a matrix, also when that is a plain copy, or a copy in blocks.
template <class E>
struct operand {
  transpose trans;
  const E* data;
  std::int64_t ld;
  const packed_header* blocks = nullptr;

  // `rows` are those of the plain copy.
  operand(char letter, const void* source, std::int64_t source_ld, std::int64_t rows)
      : trans(parse_transpose<float>(letter)), data(static_cast<const E*>(source)), ld(source_ld) {
    if (!is_letter(letter, 'P')) return;
    const packed_header& header = packed_header::of(source);
    trans = transpose::no;
    data += header.first_element;
    ld = packed_ld(rows, sizeof(E));
    if (header.format == packed_header::blocks) blocks = &header;
  }

  // Part of op(A), whose rows are its lines, or of op(B), whose columns are.
  gemm_kernel_matrix part_of_a(std::int64_t m, range rows, range inner) const {
    if (blocks)
      return describe(transpose::yes, in_blocks(m, rows, inner), inner.size(), rows.size(), inner.size());
    return describe(trans, at(trans, data, ld, rows.begin, inner.begin), ld, rows.size(), inner.size());
  }
  gemm_kernel_matrix part_of_b(std::int64_t n, range inner, range columns) const {
    if (blocks)
      return describe(transpose::no, in_blocks(n, columns, inner), inner.size(), inner.size(),
                      columns.size());
    return describe(trans, at(trans, data, ld, inner.begin, columns.begin), ld, inner.size(), columns.size());
  }
  const E* in_blocks(std::int64_t lines, range own, range inner) const {
    return data + inner.begin * lines + own.begin * inner.size();
  }
};

// An empty operand has no blocks, whatever its header says.
template <class A, class B>
bool needs_blocks(const operand<A>& a, const operand<B>& b, std::int64_t m, std::int64_t n, std::int64_t k) {
  return (a.blocks || b.blocks) && m > 0 && n > 0 && k > 0;
}

// Leads the core's kernels over the blocks of a product. `op` has the scalars and offsets of the whole;
// integers have one block along k, since their sums are rounded once.
template <class F, class A, class B, class C>
void multiply_blocks(gemm_kernel_op<F> op, const operand<A>& a, const operand<B>& b, std::int64_t m,
                     std::int64_t n, std::int64_t k, C* c, std::int64_t ldc) {
  const packed_header& header = a.blocks ? *a.blocks : *b.blocks;
  gemm_kernel_thread<F> thread{};
  gemm_kernel_info<F> info{};
  thread.packed = 2;
  set_letters(op, a.trans, b.trans);
  core::map_thread(thread, info.map);
  const range first_rows{0, std::min(m, header.m_block)}, first_columns{0, std::min(n, header.n_block)};
  const range first_inner{0, std::min(k, header.k_block)};
  core::choose_kernels(op, a.part_of_a(m, first_rows, first_inner),
                       b.part_of_b(n, first_inner, first_columns), describe(transpose::no, c, ldc, m, n),
                       info);
  const gemm_kernel_op<F> whole = op;
  each_block(m, header.m_block, [&](range rows) {
    each_block(n, header.n_block, [&](range columns) {
      if constexpr (std::is_integral_v<C>) {
        op.co = result_offsets{result_offsets::parse(*op.offsetc), whole.co}.at(rows.begin, columns.begin);
      }
      each_block(k, header.k_block, [&](range inner) {
        op.beta = inner.begin == 0 ? whole.beta : 1;
        info.multiply(
            op, a.part_of_a(m, rows, inner), b.part_of_b(n, inner, columns),
            describe(transpose::no, c + rows.begin + columns.begin * ldc, ldc, rows.size(), columns.size()));
      });
    });
  });
}

template <class F, class E, class C>
void compute(char transa, char transb, std::int64_t m, std::int64_t n, std::int64_t k, C alpha, const void* a,
             std::int64_t lda, const void* b, std::int64_t ldb, C beta, C* c, std::int64_t ldc) {
  const operand<E> left(transa, a, lda, m), right(transb, b, ldb, k);
  if (alpha == 0) k = std::min<std::int64_t>(k, 0);  // not even a NaN of the operands counts
  if (!needs_blocks(left, right, m, n, k)) {
    return gemm(left.trans, right.trans, m, n, k, alpha, left.data, left.ld, right.data, right.ld, beta, c,
                ldc);
  }
  gemm_kernel_op<F> op{};
  op.alpha = alpha;
  op.beta = beta;
  multiply_blocks(op, left, right, m, n, k, c, ldc);
}

template <class A, class B>
void compute(char transa, char transb, std::int64_t m, std::int64_t n, std::int64_t k, float alpha,
             const void* a, std::int64_t lda, const A& ao, const void* b, std::int64_t ldb, const A& bo,
             float beta, std::int32_t* c, std::int64_t ldc, const result_offsets& co) {
  const operand<A> left(transa, a, lda, m);
  const operand<B> right(transb, b, ldb, k);
  if (!needs_blocks(left, right, m, n, k)) {
    return gemm(left.trans, right.trans, m, n, k, alpha, left.data, left.ld, ao, right.data, right.ld, bo,
                beta, c, ldc, co);
  }
  gemm_kernel_op<low_precision<A, B, std::int32_t>> op{};
  op.alpha = alpha;
  op.beta = beta;
  op.ao = &ao;
  op.bo = &bo;
  op.offsetc = letter(co.kind);
  op.offsetc_code = co.kind == co.fixed ? 0 : co.kind == co.by_column ? 1 : 2;
  op.co = co.values;
  multiply_blocks(op, left, right, m, n, k, c, ldc);
}

}  // namespace
}  // namespace ozr::blas

#define OZR_EXPORT_PACKED_PRODUCT(p, T)                                                                   \
  void ozr_blas_##p##gemm_pack(const char* identifier, const char* trans, const int64_t* m,               \
                               const int64_t* n, const int64_t* k, const T* alpha, const T* source,       \
                               const int64_t* ld, void* buffer) {                                         \
    ozr::blas::pack<T>(ozr::core::kernel_version(), *identifier, *trans, *m, *n, *k, *alpha, source, *ld, \
                       buffer);                                                                           \
  }                                                                                                       \
  void ozr_blas_##p##gemm_compute(const char* transa, const char* transb, const int64_t* m,               \
                                  const int64_t* n, const int64_t* k, const void* a, const int64_t* lda,  \
                                  const void* b, const int64_t* ldb, const T* beta, T* c,                 \
                                  const int64_t* ldc) {                                                   \
    ozr::blas::compute<T, T>(*transa, *transb, *m, *n, *k, T(1), a, *lda, b, *ldb, *beta, c, *ldc);       \
  }
OZR_FOR_REAL_TYPES(OZR_EXPORT_PACKED_PRODUCT)

#define OZR_EXPORT_LOW_PRECISION_PACK(name, family, E, version)                                 \
  void ozr_blas_gemm_##name##_pack(const char* identifier, const char* trans, const int64_t* m, \
                                   const int64_t* n, const int64_t* k, const void* source,      \
                                   const int64_t* ld, void* buffer) {                           \
    ozr::blas::pack<ozr::family>(ozr::core::version(), *identifier, *trans, *m, *n, *k, E{},    \
                                 static_cast<const E*>(source), *ld, buffer);                   \
  }
OZR_EXPORT_LOW_PRECISION_PACK(bf16bf16f32, bf16_product, ozr_bf16, bf16_kernel_version)
OZR_EXPORT_LOW_PRECISION_PACK(s16s16s32, s16_product, int16_t, integer_kernel_version)
OZR_EXPORT_LOW_PRECISION_PACK(s8u8s32, s8_product, int8_t, integer_kernel_version)

void ozr_blas_gemm_bf16bf16f32_compute(const char* transa, const char* transb, const int64_t* m,
                                       const int64_t* n, const int64_t* k, const float* alpha, const void* a,
                                       const int64_t* lda, const void* b, const int64_t* ldb,
                                       const float* beta, float* c, const int64_t* ldc) {
  ozr::blas::compute<ozr::bf16_product, ozr_bf16>(*transa, *transb, *m, *n, *k, *alpha, a, *lda, b, *ldb,
                                                  *beta, c, *ldc);
}

#define OZR_EXPORT_INTEGER_COMPUTE(name, A, B)                                                            \
  void ozr_blas_gemm_##name##_compute(const char* transa, const char* transb, const char* offsetc,        \
                                      const int64_t* m, const int64_t* n, const int64_t* k,               \
                                      const float* alpha, const void* a, const int64_t* lda, const A* ao, \
                                      const void* b, const int64_t* ldb, const A* bo, const float* beta,  \
                                      int32_t* c, const int64_t* ldc, const int32_t* co) {                \
    ozr::blas::compute<A, B>(*transa, *transb, *m, *n, *k, *alpha, a, *lda, *ao, b, *ldb, *bo, *beta, c,  \
                             *ldc, {ozr::result_offsets::parse(*offsetc), co});                           \
  }
OZR_EXPORT_INTEGER_COMPUTE(s16s16s32, int16_t, int16_t)
OZR_EXPORT_INTEGER_COMPUTE(s8u8s32, int8_t, uint8_t)
