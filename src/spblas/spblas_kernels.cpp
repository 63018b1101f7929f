// Tables of the core's sparse kernels. Their names and letters
// come from the list that the core itself is made from.
#include "src/spblas/spblas_kernels.h"

#include <array>
#include <tuple>

#include "common/spblas/spblas_kernels.def"
#include "ozr/spblas.h"

namespace ozr::core {
namespace {

constexpr int structures = 6;
constexpr bool has_triangle(structure type) {
  return type != structure::general && type != structure::diagonal;
}
constexpr bool has_unit_choice(structure type) {
  return type != structure::general && type != structure::antisymmetric;
}

// A number for every code, below code_slots.
constexpr int slot(const kernel_code& code) {
  int number = static_cast<int>(code.op) - static_cast<int>(operation::plain);
  number = number * structures + static_cast<int>(code.type);
  number = number * 2 + (code.lower && has_triangle(code.type));
  number = number * 2 + (code.unit && has_unit_choice(code.type));
  number = number * 2 + code.zero_based;
  return number * 2 + code.row_major;
}
constexpr int code_slots = 4 * structures * 16;

// Reads the letters of a kernel's name.
constexpr kernel_code code_of(const char* letters) {
  kernel_code code;
  switch (letters[2]) {
    case 's':
      code.type = structure::symmetric;
      break;
    case 'h':
      code.type = structure::hermitian;
      break;
    case 't':
      code.type = structure::triangular;
      break;
    case 'a':
      code.type = structure::antisymmetric;
      break;
    case 'd':
      code.type = structure::diagonal;
      break;
  }
  const bool may_transpose = code.type == structure::general || code.type == structure::triangular;
  switch (letters[1]) {
    case 't':
      code.op = operation::transposed;
      break;
    case 'c':
      code.op = may_transpose ? operation::conj_transposed : operation::conjugated;
      break;
    case 's':
      code.op = operation::conjugated;
      break;
  }
  code.lower = letters[3] == 'l';
  code.unit = letters[4] == 'u';
  code.zero_based = letters[0] == '0';
  code.row_major = letters[5] == 'c';
  return code;
}

template <class Function>
struct named_kernel {
  const char* letters;
  Function* kernel;
};

template <class Function, std::size_t N>
class kernel_table {
 public:
  constexpr explicit kernel_table(const named_kernel<Function> (&list)[N]) {
    static_assert(N < 256);
    for (std::size_t i = 0; i < N; ++i) {
      kernels_[i] = list[i].kernel;
      place_[slot(code_of(list[i].letters))] = i + 1;
    }
  }
  constexpr bool has(const kernel_code& code) const { return place_[slot(code)]; }
  constexpr Function* find(const kernel_code& code) const {
    return has(code) ? kernels_[place_[slot(code)] - 1] : nullptr;
  }

 private:
  std::array<Function*, N> kernels_{};
  std::array<std::uint8_t, code_slots> place_{};  // 0 for none
};

// Makes a kernel that works on a range into one that does everything: `call` takes the kernel's arguments
// without the range, and its argument number `Last` is the range's end, too.
template <auto Kernel, int Last, class = decltype(Kernel)>
struct full_range;
template <auto Kernel, int Last, class I, class... Arguments>
struct full_range<Kernel, Last, void (*)(const I*, const I*, Arguments...)> {
  static void call(Arguments... arguments) {
    const I first = 1;
    Kernel(&first, std::get<Last>(std::tie(arguments...)), arguments...);
  }
};

// Where the kernel learns that argument from the range alone, the caller passes it first.
constexpr int given_first = -1;
template <auto Kernel, class I, class... Arguments>
struct full_range<Kernel, given_first, void (*)(const I*, const I*, Arguments...)> {
  static void call(const I* last, Arguments... arguments) {
    const I first = 1;
    Kernel(&first, last, arguments...);
  }
};

// What a range of each routine counts, as the number of that argument.
constexpr int csr_mv_last(const char*) { return 0; }  // rows
constexpr int csr_mm_last(const char* letters) {
  // Columns of the dense operands, but rows in general products by rows.
  const kernel_code code = code_of(letters);
  return code.row_major && code.type == structure::general && !transposes(code.op) ? 0 : 1;
}
constexpr int csr_sm_last(const char*) { return 1; }  // right-hand sides
constexpr int coo_mv_last(const char*) { return 6; }  // entries
constexpr int coo_mm_last(const char*) { return given_first; }
constexpr int coo_sm_last(const char*) { return given_first; }
constexpr int dia_mv_last(const char*) { return 0; }  // rows
constexpr int dia_mm_last(const char*) { return given_first; }
constexpr int dia_sm_last(const char*) { return given_first; }

// The type of the kernel behind a function that does everything.
template <class I, int Last, class Function>
struct ranged;
template <class I, int Last, class... Arguments>
struct ranged<I, Last, void(Arguments...)> {
  using type = void(const I*, const I*, Arguments...);
};
template <class I, class... Arguments>
struct ranged<I, given_first, void(Arguments...)> {
  using type = void(const I*, Arguments...);
};

// What the drivers of a format ask for. Conjugation alone comes from CSC arrays, read as the CSR arrays of
// the transpose. COO transposes by exchanging its index arrays. DIA always counts from 1.
enum class format { csr, coo, dia };
constexpr bool asks(format of, operation op, bool zero_based) {
  if (of == format::dia && zero_based) return false;
  return of == format::csr || op != operation::conjugated;
}

// The structures that a routine tells apart. No solve asks for the identity.
constexpr bool any(structure, bool) { return true; }
constexpr bool any_but_identity(structure type, bool unit) { return type != structure::diagonal || !unit; }
constexpr bool triangular(structure type, bool) { return type == structure::triangular; }
constexpr bool diagonal(structure type, bool unit) { return type == structure::diagonal && !unit; }
constexpr bool solvable(structure type, bool unit) { return triangular(type, unit) || diagonal(type, unit); }

template <class T, class Table>
constexpr bool is_complete(const Table& table, format of, bool (*covers)(structure, bool)) {
  using enum operation;
  for (const operation op : {plain, transposed, conj_transposed, conjugated}) {
    for (int type = 0; type < structures; ++type) {
      for (int flags = 0; flags < 8; ++flags) {
        const bool lower = flags & 1, unit = flags & 2, zero_based = flags & 4;
        const kernel_request ask = request_kernel<T>(op, static_cast<structure>(type), unit);
        if (!asks(of, op, zero_based) || !covers(ask.type, unit)) continue;
        const operation left = of == format::coo && transposes(ask.op) ? on_transpose(ask.op) : ask.op;
        if (!table.has({left, ask.type, lower, unit, zero_based, zero_based})) return false;
      }
    }
  }
  return true;
}

}  // namespace

// The jumps to the core's kernels are hidden: that makes their addresses constants.
#pragma GCC visibility push(hidden)

#define OZR_DECLARE_PAR(letters, p, T, w, I, family, f, routine)               \
  extern "C" ranged<I, family##_last(#letters), family##_function<T, I>>::type \
      core_ozr_spblas_##w##p##f##letters##__##routine##out_par;
#define OZR_DECLARE_SEQ(letters, p, T, w, I, family, f, routine) \
  extern "C" family##_function<T, I> core_ozr_spblas_##w##p##f##letters##__##routine##out_seq;
#define OZR_ENTER_PAR(letters, p, T, w, I, family, f, routine) \
  {#letters,                                                   \
   full_range<&core_ozr_spblas_##w##p##f##letters##__##routine##out_par, family##_last(#letters)>::call},
#define OZR_ENTER_SEQ(letters, p, T, w, I, family, f, routine) \
  {#letters, &core_ozr_spblas_##w##p##f##letters##__##routine##out_seq},
#define OZR_NONE(...)

// Both lists of a family, each kernel declared or entered into the table.
#define OZR_EACH(par, seq, what, a...) par(OZR_##what##_PAR, a) seq(OZR_##what##_SEQ, a)

#define OZR_LOOK_UP(p, T, w, I, family, f, routine, par, seq, covers)       \
  OZR_EACH(par, seq, DECLARE, p, T, w, I, family, f, routine)               \
  template <>                                                               \
  family##_function<T, I>* family##_kernel<T, I>(const kernel_code& code) { \
    static constexpr named_kernel<family##_function<T, I>> list[] = {       \
        OZR_EACH(par, seq, ENTER, p, T, w, I, family, f, routine)};         \
    static constexpr kernel_table table(list);                              \
    static_assert(is_complete<T>(table, format::f, covers));                \
    return table.find(code);                                                \
  }

#define OZR_LOOK_UPS(p, T, w, I)                                                              \
  OZR_LOOK_UP(p, T, w, I, csr_mv, csr, mv, OZR_CSR_MV_PAR, OZR_CSR_MV_SEQ, any)               \
  OZR_LOOK_UP(p, T, w, I, csr_mm, csr, mm, OZR_CSR_MM_PAR, OZR_CSR_MM_SEQ, any)               \
  OZR_LOOK_UP(p, T, w, I, csr_sv, csr, sv, OZR_NONE, OZR_CSR_SV_SEQ, solvable)                \
  OZR_LOOK_UP(p, T, w, I, csr_sm, csr, sm, OZR_CSR_SM_PAR, OZR_NONE, solvable)                \
  OZR_LOOK_UP(p, T, w, I, coo_mv, coo, mv, OZR_COO_MV_PAR, OZR_COO_MV_SEQ, any)               \
  OZR_LOOK_UP(p, T, w, I, coo_mm, coo, mm, OZR_COO_MM_PAR, OZR_NONE, any)                     \
  OZR_LOOK_UP(p, T, w, I, coo_sv, coo, sv, OZR_NONE, OZR_COO_SV_SEQ, solvable)                \
  OZR_LOOK_UP(p, T, w, I, coo_sm, coo, sm, OZR_COO_SM_PAR, OZR_NONE, solvable)                \
  OZR_LOOK_UP(p, T, w, I, dia_mv, dia, mv, OZR_DIA_MV_PAR, OZR_NONE, any_but_identity)        \
  OZR_LOOK_UP(p, T, w, I, dia_mm, dia, mm, OZR_DIA_MM_PAR, OZR_NONE, any_but_identity)        \
  OZR_LOOK_UP(p, T, w, I, dia_sv, dia, sv, OZR_NONE, OZR_DIA_SV_SEQ, triangular)              \
  OZR_LOOK_UP(p, T, w, I, dia_sm, dia, sm, OZR_DIA_SM_PAR, OZR_NONE, triangular)              \
  OZR_LOOK_UP(p, T, w, I, dia_diagonal_sv, dia, sv, OZR_NONE, OZR_DIA_DIAGONAL_SEQ, diagonal) \
  OZR_LOOK_UP(p, T, w, I, dia_diagonal_sm, dia, sm, OZR_NONE, OZR_DIA_DIAGONAL_SEQ, diagonal)
OZR_FOR_ALL_WIDTHS(OZR_LOOK_UPS)

#pragma GCC visibility pop

}  // namespace ozr::core
