// The records by which the layer describes matrix products to the core's block kernels. The core reads and
// fills them, so that both sides include this file, and the places of their fields are fixed. Words that this
// library has no use for are gaps.
#pragma once

#include <cstddef>
#include <cstdint>

#include "common/share.h"
#include "ozr/types.h"

namespace ozr {

// A matrix, or a block of one.
struct gemm_kernel_matrix {
  // Bits of `storage`.
  static constexpr std::int32_t plain = 1, transposed = 2, conjugated = 4, lower = 8, upper = 16;

  char* data;
  std::int64_t rows, columns, ld;
  std::int64_t gap_32[2];
  std::int64_t order;  // rows of the whole matrix
  std::int64_t element_size;
  std::int32_t storage;
  char* (*address)(std::int64_t row, std::int64_t column, const gemm_kernel_matrix* matrix);
};
static_assert(sizeof(gemm_kernel_matrix) == 80);
static_assert(offsetof(gemm_kernel_matrix, order) == 48 && offsetof(gemm_kernel_matrix, address) == 72);

inline gemm_kernel_matrix block(gemm_kernel_matrix matrix, range rows, range columns) {
  matrix.data = matrix.address(rows.begin, columns.begin, &matrix);
  matrix.rows = rows.size();
  matrix.columns = columns.size();
  return matrix;
}

// What a block kernel computes. Rank-2k updates come as two products, each into the same triangle; their
// blocks on the diagonal have a kind of their own.
enum class gemm_kernel_kind : std::int32_t {
  gemm = 0,
  syrk = 3,
  herk = 4,
  syr2k = 5,
  her2k = 6,
  gemmt = 9,
  syr2k_block = 12,
  her2k_block = 14
};

// The operation. Letters come with their codes: "N", "T" and "C" are 0, 1 and 2, "U" and "L" 0 and 1.
inline constexpr std::int32_t no_letter = 2;

template <class T>
struct gemm_kernel_op {
  const char* side;
  const char* uplo;
  const char* diag;
  const char* transa;
  const char* transb;
  T alpha;
  T beta;
  std::int32_t side_code = no_letter;
  std::int32_t uplo_code = no_letter;
  std::int32_t diag_code = no_letter;
  std::int32_t transa_code;
  std::int32_t transb_code;
  gemm_kernel_kind kind;
};
static_assert(sizeof(gemm_kernel_op<float>) == 72 && offsetof(gemm_kernel_op<float>, kind) == 68);
static_assert(sizeof(gemm_kernel_op<double>) == 80 && offsetof(gemm_kernel_op<double>, kind) == 76);

// What the core chooses for the thread and the operation. It alone reads that.
struct gemm_kernel_map {
  std::int64_t core_words[12];
};
static_assert(sizeof(gemm_kernel_map) == 96);

// The core's operations. The map follows directly.
template <class T>
struct gemm_kernel_info {
  std::int64_t gap_0[11];
  // C := alpha op(A) op(B) + beta C on a block, or on the triangle of a block on the diagonal.
  void (*multiply)(const gemm_kernel_op<T>& op, const gemm_kernel_matrix& a, const gemm_kernel_matrix& b,
                   const gemm_kernel_matrix& c);
  std::int64_t gap_96;
  // The same for columns of a triangle, in which the diagonal of the whole matrix lies where column - row is
  // `diagonal`. Answers 0 when it has computed them; else the caller cuts them into blocks.
  std::int32_t (*multiply_columns)(const gemm_kernel_op<T>& op, const gemm_kernel_matrix& a,
                                   const gemm_kernel_matrix& b, const gemm_kernel_matrix& c,
                                   const std::int64_t* diagonal, std::int64_t always_0,
                                   const gemm_kernel_info& info);
  gemm_kernel_map map;
};
static_assert(offsetof(gemm_kernel_info<double>, multiply) == 88 &&
              offsetof(gemm_kernel_info<double>, multiply_columns) == 104 &&
              offsetof(gemm_kernel_info<double>, map) == 112);

// The thread that computes, and the team it belongs to. It holds addresses of its own words, so it stays
// where it was made.
template <class T>
struct gemm_kernel_thread {
  std::int32_t processor_class;
  std::int32_t member;
  std::int32_t threads;
  std::int32_t members;
  std::int32_t gap_16[9];
  std::int32_t always_1 = 1;
  std::int32_t gap_56[6];
  std::int32_t level;  // 5 for updates of triangles
  std::int32_t gap_84[4];
  std::int32_t always_3 = 3;
  std::int32_t gap_104[2];
  void* team;     // what the members share
  void* barrier;  // where they wait for each other
  std::int64_t gap_128[3];
  std::int64_t* core_words = own_core_words;
  std::int64_t own_core_words[20];
  std::int32_t* arithmetic = own_arithmetic;
  std::int32_t own_arithmetic[4];  // the second word is the caller's floating-point control word
  // Computes one product together with the other members, all of which run it at the same time.
  void (*cooperate)(const gemm_kernel_op<T>& op, const gemm_kernel_matrix& a, const gemm_kernel_matrix& b,
                    const gemm_kernel_matrix& c, const gemm_kernel_thread& thread,
                    const gemm_kernel_info<T>& info);

  gemm_kernel_thread() = default;
  gemm_kernel_thread(const gemm_kernel_thread&) = delete;
};
static_assert(sizeof(gemm_kernel_thread<double>) == 352);
static_assert(offsetof(gemm_kernel_thread<double>, always_1) == 52 &&
              offsetof(gemm_kernel_thread<double>, level) == 80 &&
              offsetof(gemm_kernel_thread<double>, always_3) == 100 &&
              offsetof(gemm_kernel_thread<double>, team) == 112 &&
              offsetof(gemm_kernel_thread<double>, core_words) == 152 &&
              offsetof(gemm_kernel_thread<double>, arithmetic) == 320 &&
              offsetof(gemm_kernel_thread<double>, cooperate) == 344);

}  // namespace ozr
