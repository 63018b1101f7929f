// The records to which the slots of a handle lead: views of one analysis and its factors, for the drivers of
// the layer that take the handle. They own only what the analysis doesn't have in that form.
#pragma once

#include <cstdint>

#include "common/tembrix/sweeps.h"
#include "src/tembrix/door/analysis.h"

namespace ozr::tembrix::door {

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

}  // namespace ozr::tembrix::door
