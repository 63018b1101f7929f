// What the letters of a call say about its sparse matrix and its
// operation. They are read here, once; drivers take the answers.
#pragma once

#include <string_view>

#include "common/core/sparse_kernels.h"
#include "common/options.h"

namespace ozr::spblas {

using sparse::matrix_type;

struct matrix_case {
  matrix_type type = matrix_type::general;
  bool lower = false;
  bool unit = false;
  bool zero_based = false;  // dense operands are then stored by rows, else by columns
  bool is_known = true;     // no letter named the type: products leave the sparse matrix out
};

// The transpose of such a matrix, given by the same arrays.
constexpr matrix_case on_transpose(matrix_case of) {
  of.lower = !of.lower;
  return of;
}

// How kernels read op(A).
constexpr sparse::interpretation read(operation op, const matrix_case& of) {
  return {op, of.type, of.lower, of.unit};
}

// Asked of a matrix, or of how kernels read it.
constexpr bool is_identity(const auto& of) { return of.type == matrix_type::diagonal && of.unit; }

// The letters of the types, in the order of `matrix_type`. Those of whole blocks have none.
inline constexpr std::string_view type_letters = "GSHTD--A";
constexpr int first_type = static_cast<int>(matrix_type::general);

// Which letters of a descriptor count, and what every other letter means. Callers rely on the differences
// between formats, and between products and solves.
struct letter_rules {
  std::string_view types = type_letters;
  matrix_case otherwise = {.is_known = false};  // what all other types stand for...
  bool otherwise_described = false;             // ...with triangle and diagonal from the descriptor
  char triangle = 'L';                          // any other letter means the other triangle
  char diagonal = 'N';                          // any other letter means unit, or stored for 'U'
  bool has_base = true;
  std::string_view conjugated_by_c = type_letters;       // types that an operation "C" conjugates, too
  std::string_view conjugated_by_others = type_letters;  // the same for letters that name no operation
};

inline constexpr letter_rules csr_products, coo_products;
inline constexpr letter_rules csr_solves{
    .types = "T", .otherwise = {.type = matrix_type::diagonal}, .otherwise_described = true};
inline constexpr letter_rules coo_solves = csr_solves;

// Sums and products of two matrices take general ones, and have no descriptor.
inline constexpr letter_rules csr_sums{.conjugated_by_others = ""};

inline constexpr letter_rules dia_products{.has_base = false};
inline constexpr letter_rules dia_solves{.types = "T",
                                         .otherwise = {.type = matrix_type::diagonal},
                                         .otherwise_described = true,
                                         .has_base = false};

inline constexpr letter_rules skyline_products{.types = "SHTAD",
                                               .otherwise = {.type = matrix_type::diagonal, .unit = true},
                                               .diagonal = 'U',
                                               .has_base = false,
                                               .conjugated_by_c = "",
                                               .conjugated_by_others = ""};
inline constexpr letter_rules skyline_solves{.types = "D",
                                             .otherwise = {.type = matrix_type::triangular},
                                             .otherwise_described = true,
                                             .has_base = false,
                                             .conjugated_by_c = "",
                                             .conjugated_by_others = ""};

inline constexpr letter_rules bsr_products{.otherwise = {.type = matrix_type::symmetric, .lower = true},
                                           .triangle = 'U',
                                           .diagonal = 'U',
                                           .conjugated_by_c = "GSH",
                                           .conjugated_by_others = "H"};
inline constexpr letter_rules bsr_solves{.types = "D",
                                         .otherwise = {.type = matrix_type::triangular},
                                         .otherwise_described = true,
                                         .conjugated_by_c = "",
                                         .conjugated_by_others = ""};

constexpr matrix_case parse_matrix(const letter_rules& rules, const char* letters) {
  const char type = static_cast<char>(letters[0] & ~0x20);
  const bool is_told_apart = rules.types.find(type) != std::string_view::npos;
  matrix_case matrix = rules.otherwise;
  if (is_told_apart) matrix = {matrix_type(first_type + type_letters.find(type))};
  if (is_told_apart || rules.otherwise_described) {
    matrix.lower = is_letter(letters[1], rules.triangle) == (rules.triangle == 'L');
    matrix.unit = is_letter(letters[2], rules.diagonal) == (rules.diagonal == 'U');
  }
  matrix.zero_based = rules.has_base && is_letter(letters[3], 'C');
  return matrix;
}

constexpr operation parse_operation(const letter_rules& rules, const char* letters, char trans) {
  if (is_letter(trans, 'N')) return operation::plain;
  if (is_letter(trans, 'T')) return operation::transposed;
  const char type = type_letters[static_cast<int>(parse_matrix(rules, letters).type) - first_type];
  const auto& conjugated = is_letter(trans, 'C') ? rules.conjugated_by_c : rules.conjugated_by_others;
  return conjugated.find(type) == std::string_view::npos ? operation::transposed : operation::conj_transposed;
}

}  // namespace ozr::spblas
