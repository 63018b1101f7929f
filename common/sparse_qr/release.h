// The one list of what the state of a sparse QR factorisation owns.
#pragma once

#include <initializer_list>

#include "common/core/services.h"
#include "common/sparse_qr/records.h"

namespace ozr::sparse_qr {

// Takes null, and a state that is half made.
template <class I>
void release(sparse_qr_state<I>* state) {
  // The handle's release passes `qr_state` on unchecked, and the list below reads fields through
  // the pointer at once.
  if (!state) return;
  // The list copies the pointers before the first release, so freeing `state` itself cuts off no
  // later read. `values` is left out because the caller or the matrix owns it, and a front's
  // `factor` or `cols` because they point into blocks listed here.
  for (void* block : std::initializer_list<void*>{state->front_pattern_ptr, state->row_slot_ptr,
                                                  state->front_parent,      state->front_pattern,
                                                  state->col_perm,          state->col_iperm,
                                                  state->row_position,      state->front_first_col,
                                                  state->col_row_start,     state->front_children,
                                                  state->rows_by_lead,      state->front_schedule,
                                                  state->front_row_slots,   state->front_reflector_ix,
                                                  state->front_row_aux,     state->dead_flags,
                                                  state->r_store,           state->house_store,
                                                  state->solve_work,        state->solve_carry,
                                                  state->front_records,     state}) {
    // Fields not yet made come through here as null, so a half made state must have them zeroed,
    // not uninitialised.
    core::release(block);
  }
}

}  // namespace ozr::sparse_qr
