// A call of the front door, what makes it a wrong one, and what its handle holds. ozr/tembrix.h tells the contract.
#pragma once

#include <complex>
#include <cstdint>
#include <type_traits>

#include "common/tembrix/failure.h"
#include "common/tembrix/records.h"

namespace ozr::tembrix::door {

// What a phase does.
struct phase_steps {
  bool analyse = false, factorise = false, solve = false;
  int stage = stage::whole;
};

// What an analysis fixes for the life of a handle, after dropping what doesn't go together.
struct settings {
  int64_t type = 0, n = 0, factors_kept = 0;  // n as the caller counts
  bool single = false, zero_based = false, matching = false, out_of_core = false;
  bool several_processes = false;
  int64_t block_size = 1;
  int64_t similarity = 0;   // in percent; 0: rows aren't grouped
  int64_t marked_rows = 0;  // as the caller counts
  int64_t schur_mode = 0;

  bool is_complex() const { return is_complex_type(type); }
  bool unsymmetric() const { return type == 11 || type == 13; }
  bool hermitian() const { return type == 4 || type == -4; }
  bool definite() const { return type == 2 || type == 4; }
  bool has_inertia() const { return type == -2 || type == -4; }
  bool has_blocks() const { return block_size > 1 || similarity > 0; }
  bool suits_fused_drivers() const {
    return !single && !has_blocks() && !out_of_core && !several_processes && marked_rows == 0;
  }
  int64_t order() const { return n * block_size; }
};

// Which of these arrays a process has: of several processes, some have none.
struct held_arrays {
  bool b = true, x = true, schur_block = true;
};

// Both end a wrong call. The reason may show the numbers as %lld.
[[noreturn]] inline void refuse(const char* reason, int64_t number = 0, int64_t other = 0) {
  throw failure{OZR_TEMBRIX_WRONG_CALL, reason, number, other};
}
inline void require(bool holds, const char* reason) {
  if (!holds) refuse(reason);
}

// The arguments, scalars by value.
template <class Int>
struct door_call {
  Int factors_kept, factor_number, type, phase, n;
  const void* a;
  const Int *ia, *ja, *perm;
  Int nrhs;
  Int* control;
  Int message_level;
  void *b, *x;
  int64_t rank = 0;  // of several processes

  static door_call read(const Int* factors_kept, const Int* factor_number, const Int* type, const Int* phase,
                        const Int* n, const void* a, const Int* ia, const Int* ja, const Int* perm,
                        const Int* nrhs, Int* control, const Int* message_level, void* b, void* x);

  // The error with which the whole call ends. At message level 1 a line tells why: that of a refusal on the rank that
  // has its reason, all others on rank 0.
  int explained(const failure& end) const;

  // All these refuse a wrong call, and change nothing.
  phase_steps steps() const;
  // Of a call that analyses; looks at the marks in perm, not at the matrix.
  settings chosen_settings() const;
  // `rows` rows of the pattern from `first_row` on, counted from 0.
  void check_pattern(const settings& chosen, int64_t first_row, int64_t rows) const;
  // Type, sizes and positions of a factorisation or solve, against those of the analysis.
  void check_against(const settings& analysed) const;
  // Whether a, b and x are there where they are needed. The pattern has `entries` entries.
  void check_arrays(const settings& analysed, int64_t entries, held_arrays held = {}) const;

  // Whether a factorisation makes only what changed values reach.
  bool follows_changes(const settings& analysed) const {
    return control[control::low_rank] == 1 && analysed.suits_fused_drivers();
  }
  int64_t partial_mode(const settings& analysed) const {
    return analysed.marked_rows > 0 ? control[control::partial_solve] : 0;
  }
};

struct matrix_figures;  // of call_report.h

// Whichever door made it, and with whichever integers, either can release it.
struct handle_owner {
  virtual ~handle_owner() = default;
  virtual matrix_figures figures() const = 0;  // of several processes, rank 0 has them
  // Of the factors in memory, for solvers that keep many handles.
  virtual int64_t factor_bytes() const { return 0; }
};

// That of one process.
struct local_owner : handle_owner {
  // X := inv(A) B by a factor, whatever its pivots. Nobody looks at the result. Throws a `failure`.
  virtual void solve_unjudged(int64_t factor_number, int64_t columns, const void* b, void* x) const = 0;
};

template <class Int>
void release(pds_handle<Int>& handle) {
  delete static_cast<handle_owner*>(handle.owner);
  handle = {};
}

// Null unless the handle holds one of this kind.
template <class Owner, class Int>
Owner* owner_of(const pds_handle<Int>& handle) {
  return dynamic_cast<Owner*>(static_cast<handle_owner*>(handle.owner));
}

// Calls body(std::type_identity<T>) for the element type of an analysis.
template <class Body>
auto with_element(const settings& chosen, const Body& body) {
  using std::type_identity;
  if (!chosen.is_complex())
    return chosen.single ? body(type_identity<float>{}) : body(type_identity<double>{});
  return chosen.single ? body(type_identity<std::complex<float>>{})
                       : body(type_identity<std::complex<double>>{});
}

}  // namespace ozr::tembrix::door
