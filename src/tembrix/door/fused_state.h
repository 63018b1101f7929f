// What stands behind a solver record: the door's own analysis and factors, and what the fused drivers keep
// from call to call. So every road can solve with a factor that a fused driver made, and the other way round.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <utility>
#include <vector>

#include "common/tembrix/factor_form.h"
#include "common/workspace.h"
#include "src/tembrix/door/analysis.h"
#include "src/tembrix/door/problem.h"

namespace ozr::tembrix {

// The work buffer of a solver record: nothing else knows what lies where in it.
//
//   24 integers | a mark for each supernode | counters | the members' vectors | residual | correction
//
// Each vector has the columns of the call. All places follow from the record, none from a thread budget.
template <class T, class Int>
class work_buffer {
 public:
  // It has been reserved for at least so many columns.
  work_buffer(const pds_solver_record<Int>& record, std::int64_t columns)
      : record_(record), columns_(columns) {}

  // Makes room for so many columns; what the buffer held may be lost. False when memory was refused: then the
  // record is as it was.
  [[nodiscard]] static bool reserve(pds_solver_record<Int>& record, std::int64_t columns) {
    if (columns <= record.rhs_capacity) return true;
    const std::int64_t bytes_a_column =
        std::int64_t{sizeof(T)} * (record.member_vector_count + 2) * record.n * record.work_multiplier;
    std::int64_t bytes = 0;
    if (__builtin_mul_overflow(bytes_a_column, columns, &bytes) ||
        __builtin_add_overflow(bytes, end_of_marks(record) + room_for_counters, &bytes))
      return false;
    workspace<char> grown(bytes, alignment);
    if (!grown) return false;
    const auto outgrown = workspace<char>::of_owner(
        static_cast<char*>(std::exchange(record.work_buffer->data, grown.release_to_owner())));
    record.rhs_capacity = static_cast<Int>(columns);
    return true;
  }

  // 1 for a supernode that is to be made anew.
  Int* marks() const { return static_cast<Int*>(record_.work_buffer->data) + leading_words; }

  vectors<T> member(std::int64_t number) const {
    const std::int64_t start =
        end_of_marks(record_) + counter_bytes + counter_bytes_a_member * record_.member_vector_count;
    char* const first = static_cast<char*>(record_.work_buffer->data) + (start + 15) / 16 * 16;
    return {reinterpret_cast<T*>(first) + number * columns_ * record_.n, record_.n, columns_};
  }
  vectors<T> residual() const { return member(record_.member_vector_count); }
  vectors<T> correction() const { return member(record_.member_vector_count + 1); }

 private:
  static constexpr std::int32_t alignment = 128;
  static constexpr std::int64_t leading_words = 24;
  static constexpr std::int64_t counter_bytes = 8192, counter_bytes_a_member = 40;
  static constexpr std::int64_t room_for_counters = 28673;  // enough for 511 members

  static std::int64_t end_of_marks(const pds_solver_record<Int>& record) {
    return (leading_words + record.supernode_count) * std::int64_t{sizeof(Int)};
  }

  const pds_solver_record<Int>& record_;
  std::int64_t columns_;
};

}  // namespace ozr::tembrix

namespace ozr::tembrix::door {

// The records to which the slots of a handle lead: views of one analysis and its factors, for the drivers of
// the layer that take the handle. They own only what the analysis doesn't have in that form.
template <class Int>
class handle_records {
 public:
  // `ia` and `ja` are the caller's; `scaling` goes with the words. With one leaf the solver record has no
  // subtree map, else that of the analysis. The work buffer is still to be reserved.
  handle_records(const settings& chosen, const analysis<Int>& structure, const Int* ia, const Int* ja,
                 const solver_words& words, void* scaling, int64_t leaves);
  handle_records(const handle_records&) = delete;
  ~handle_records();

  // Where the factor of a matrix number, from 1, lies; `form` is null while it has none. Its copy of the
  // values counts as not made.
  void show_factor(int64_t number, void* lower, void* upper, Int* pivots, const factor_form* form);

  // Fills the slots behind the owner's.
  void lend_to(pds_handle<Int>& handle) {
    handle.solver = &solver;
    handle.factor = &factor_;
    handle.index_copy = &index_copy_;
  }

  pds_solver_record<Int> solver{};

 private:
  template <class Element>
  struct owned_array : pds_descriptor<Element> {
    workspace<Element> owner;

    pds_descriptor<Element>* take(workspace<Element> array) {
      owner = std::move(array);
      this->data = owner.data();
      return this;
    }
  };
  struct factor_descriptors {
    pds_factor_descriptor lower;
    pds_descriptor<void> upper, third;
  };

  void describe_order(const analysis<Int>& structure, void* scaling);
  void describe_work(const analysis<Int>& structure);
  void describe_factors(const settings& chosen);
  void fill_factor_record(const settings& chosen, const analysis<Int>& structure);

  pds_factor_record<Int> factor_{};
  workspace<Int> ia_, ja_;
  pds_index_copy<Int> index_copy_{};
  solver_words words_;

  pds_descriptor<solver_words> words_descriptor_{};
  pds_descriptor<Int> perm_{}, column_supernode_{}, first_column_{}, subtree_map_{}, update_list_{};
  pds_descriptor<int64_t> lower_pointer_{}, update_start_{};
  pds_descriptor<void> scaling_{}, work_buffer_{};
  owned_array<Int> inverse_perm_{}, match_perm_{}, match_row_map_{}, state_{}, pivots_{};
  owned_array<int64_t> kernel_scratch_{};

  // For each matrix number.
  workspace<factor_descriptors> descriptors_;
  owned_array<pds_factor_descriptor*> lower_by_matrix_{};
  owned_array<pds_descriptor<void>*> upper_by_matrix_{}, third_by_matrix_{};
  workspace<void*> lower_values_, upper_values_;
  workspace<Int*> pivots_by_matrix_;
};

template <class T, class Int>
struct fused_state {
  // `ia` and `ja` are the caller's.
  fused_state(const problem<T, Int>& given, std::span<kept_factor<T, Int>> factors, const Int* ia,
              const Int* ja, int64_t leaves)
      : given(given),
        factors(factors),
        records(given.chosen, given.structure, ia, ja, given.words(form_of_type(given.chosen.type, 0)),
                given.scaling.data(), leaves),
        histories(factors.size()) {
    records.solver.owner = this;
    fail_unless(work_buffer<T, Int>::reserve(records.solver, 1), OZR_TEMBRIX_NO_MEMORY);
  }

  static fused_state& behind(const pds_solver_record<Int>& record) {
    return *static_cast<fused_state*>(record.owner);
  }
  kept_factor<T, Int>& current() const { return factors[records.solver.current_matrix - 1]; }

  // To be called whenever a number, from 1, has got or lost its factor or its arrays.
  void show_factor(int64_t number) {
    const kept_factor<T, Int>& kept = factors[number - 1];
    records.show_factor(number, kept.lower.data(), kept.upper.data(), kept.pivots.data(),
                        kept.ready ? &kept.form : nullptr);
  }

  // What the last fused factorisation of a number did.
  struct history {
    workspace<std::int16_t> sizes;   // that the kept factor had
    bool sizes_moved = false;        // since then
    workspace<pivot_counts> counts;  // of each supernode
  };

  const problem<T, Int>& given;
  std::span<kept_factor<T, Int>> factors;
  handle_records<Int> records;
  std::vector<history> histories;

  std::optional<supernode_worker<T, Int>> worker;  // of every factorisation
};

}  // namespace ozr::tembrix::door
