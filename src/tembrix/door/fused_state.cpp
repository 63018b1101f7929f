/*
 * Gives the fused drivers their view of an analysis and its factors. The constructor makes the
 * caller's pattern count from 1, sets the sizes in the solver record and then hangs arrays on the
 * solver and factor records, mostly by address. Later, show_factor enters or withdraws the arrays
 * of one matrix number. The analysis must therefore outlive the records, and its arrays must stay
 * where they are; copies serve where the numbering or the form differs.
 */
#include "src/tembrix/door/fused_state.h"

#include <algorithm>

namespace ozr::tembrix::door {
namespace {

// Only the address is kept, so the array must outlive the descriptor.
template <class Element, class Given>
pds_descriptor<Element>* describe(pds_descriptor<Element>& descriptor, Given* array) {
  descriptor.data = array;
  return &descriptor;
}

template <class Int>
workspace<Int> shifted(const Int* indices, int64_t count, Int by) {
  workspace<Int> copy = needed<Int>(count);
  std::transform(indices, indices + count, copy.begin(), [&](Int index) { return index + by; });
  return copy;
}

}  // namespace

template <class Int>
handle_records<Int>::handle_records(const settings& chosen, const analysis<Int>& structure, const Int* ia,
                                    const Int* ja, const solver_words& words, void* scaling, int64_t leaves)
    : words_(words) {
  // The first start tells how the caller counts. With ia = {0, 2, 3} the shift is 1 and the copy
  // {1, 3, 4}; with ia = {1, 3, 4} the shift is 0. Either way ja has 3 entries.
  ja_ = shifted<Int>(ja, ia[chosen.n] - ia[0], 1 - ia[0]);
  ia_ = shifted<Int>(ia, chosen.n + 1, 1 - ia[0]);
  index_copy_ = {ia_.data(), ja_.data()};

  // The sizes come before the steps below, which read them: describe_work needs the leaf count,
  // describe_factors the order, and fill_factor_record the order and the number of supernodes.
  solver.n = static_cast<Int>(structure.n);
  solver.supernode_count = static_cast<Int>(structure.supernode_count);
  solver.member_vector_count = solver.leaf_count = static_cast<Int>(leaves);
  solver.work_multiplier = solver.rhs_count = solver.fused_solve = 1;
  solver.words = describe(words_descriptor_, &words_);
  solver.work_buffer = &work_buffer_;
  describe_order(structure, scaling);
  describe_work(structure);
  describe_factors(chosen);
  fill_factor_record(chosen, structure);
}

template <class Int>
handle_records<Int>::~handle_records() {
  // work_buffer::reserve leaves the buffer as a bare pointer in its descriptor. This workspace
  // takes it back and frees it at the end of the scope.
  const auto buffer = workspace<char>::of_owner(static_cast<char*>(work_buffer_.data));
}

template <class Int>
void handle_records<Int>::describe_order(const analysis<Int>& structure, void* scaling) {
  solver.perm = describe(perm_, structure.unpermuted_index.data());
  solver.inverse_perm = inverse_perm_.take(from_one(structure.iperm));
  solver.column_supernode = describe(column_supernode_, structure.column_supernode.data());
  solver.supernode_first_column = describe(first_column_, structure.supernode_first_column.data());
  solver.lower_pointer = describe(lower_pointer_, structure.lower_pointer.data());
  solver.scaling = describe(scaling_, scaling);
  solver.match_perm = &match_perm_;
  solver.match_row_map = &match_row_map_;
  // Without matching both descriptors are still in the record, but they lead to no array.
  if (words_.matching_on == 0) return;

  // The matching of a symmetric matrix leaves each row with its own column.
  const workspace<Int> unmoved = counting_from<Int>(0, structure.n);
  // Gives the row matched to each column, from 0. For {2, 0, 1} the inverse is {1, 2, 0}, so the
  // two arrays become {3, 1, 2} and {2, 3, 1}.
  const workspace<Int>& matched_row = structure.aids.matched_row ? structure.aids.matched_row : unmoved;
  match_perm_.take(from_one(matched_row));
  match_row_map_.take(from_one(inverse_of(matched_row)));
}

template <class Int>
void handle_records<Int>::describe_work(const analysis<Int>& structure) {
  const int64_t supernodes = structure.supernode_count;
  solver.subtree_map =
      describe(subtree_map_, solver.leaf_count > 1 ? structure.subtree_words.data() : nullptr);
  solver.supernode_state = state_.take(needed<Int>(supernodes));

  solver.update_list = describe(update_list_, structure.update_source.data());
  solver.update_start = describe(update_start_, structure.update_start.data());

  // The solver record already points at words_, so the drivers see what is set here. The scratch
  // has to suit the supernode with the most rows below it, hence the range over all of them.
  words_.update_rows = structure.shape().most_rows_below({1, supernodes});
  words_.kernel_scratch_length = words_.update_rows * words_.value_kind;
  solver.kernel_scratch = kernel_scratch_.take(needed<int64_t>(words_.kernel_scratch_length));
}

template <class Int>
void handle_records<Int>::describe_factors(const settings& chosen) {
  const int64_t count = chosen.factors_kept;
  descriptors_ = needed<factor_descriptors>(count, {});
  solver.lower_by_matrix = lower_by_matrix_.take(needed<pds_factor_descriptor*>(count));
  solver.upper_by_matrix = upper_by_matrix_.take(needed<pds_descriptor<void>*>(count));
  solver.third_by_matrix = third_by_matrix_.take(needed<pds_descriptor<void>*>(count));
  // The tables hold addresses of elements of descriptors_, so that array may not be allocated anew
  // while the record is in use.
  for (int64_t k = 0; k < count; ++k) {
    lower_by_matrix_.data[k] = &descriptors_[k].lower;
    upper_by_matrix_.data[k] = &descriptors_[k].upper;
    third_by_matrix_.data[k] = &descriptors_[k].third;
  }
  // Only forms with a diagonal step get room for pivots, a stretch of n for each matrix number.
  const bool indefinite = form_of_type(chosen.type, 0).has_diagonal_step();
  solver.pivots = pivots_.take(needed<Int>(indefinite ? product_of(count, solver.n) : 0));
}

template <class Int>
void handle_records<Int>::fill_factor_record(const settings& chosen, const analysis<Int>& structure) {
  factor_.communicator = -1;
  factor_.process_count = factor_.thread_count = 1;
  factor_.matrix_type = static_cast<Int>(chosen.type);
  factor_.both_triangles = chosen.unsymmetric();
  factor_.dimension = factor_.local_rows = solver.n;
  factor_.last_local_row = solver.n - 1;
  // These two count from 0, as in the analysis, whereas the solver record has both from 1.
  factor_.perm = structure.perm.data();
  factor_.iperm = structure.iperm.data();

  factor_.supernode_count = solver.supernode_count;
  factor_.supernode_first_column = structure.supernode_first_column.data();
  factor_.column_supernode = structure.column_supernode.data();
  factor_.row_index_start = structure.row_index_start.data();
  factor_.row_indices = structure.row_indices.data();
  factor_.lower_pointer = structure.lower_pointer.data();
  factor_.upper_pointer = structure.upper_pointer.data();
  factor_.update_src_count = structure.update_count.data();
  factor_.update_src_ptr = structure.update_start.data();
  factor_.update_src_list = structure.update_source.data();
  factor_.update_src_rows = structure.update_rows.data();

  // The entries are null until show_factor sets them. The record points at the tables themselves,
  // so it needn't be filled again when a factor changes.
  factor_.lower_values = (lower_values_ = needed<void*>(chosen.factors_kept, nullptr)).data();
  factor_.upper_values = (upper_values_ = needed<void*>(chosen.factors_kept, nullptr)).data();
  factor_.pivots = (pivots_by_matrix_ = needed<Int*>(chosen.factors_kept, nullptr)).data();
}

template <class Int>
void handle_records<Int>::show_factor(int64_t number, void* lower, void* upper, Int* pivots,
                                      const factor_form* form) {
  const int64_t k = number - 1;
  const bool bunch_kaufman = form && form->kind == factor_kind::bunch_kaufman;
  // The address goes to the descriptor and to the factor record's table in one step, so the two
  // records agree on where the factor lies.
  descriptors_[k].lower = {form != nullptr, bunch_kaufman, 0, 0, lower_values_[k] = lower};
  descriptors_[k].upper.data = upper_values_[k] = upper;
  pivots_by_matrix_[k] = pivots;
  // This is a copy, so it is stale after a new factorisation until show_factor is called again.
  // With n = 100, the pivots of number 3 start at offset 200.
  if (bunch_kaufman) std::copy_n(pivots, solver.n, pivots_.data + k * solver.n);
  // The record has room for one number, counted from 0, so these two fields tell of the one shown
  // last. Without a form, row_interchanges is true.
  factor_.matrix_number = static_cast<Int>(k);
  factor_.row_interchanges = !bunch_kaufman;
}

template class handle_records<int64_t>;
template class handle_records<int32_t>;

}  // namespace ozr::tembrix::door
