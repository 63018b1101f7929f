// The analysis of a matrix whose rows lie on several ranks, in a factor record. It knows no values.
#pragma once

#include "src/tembrix/door/door_call.h"
#include "src/tembrix/door/owning_record.h"

namespace ozr::tembrix::door {

// A record that has taken its rows, and whose control array says whether rows are grouped, gets all that the
// layer's steps with values read of the structure. `marks` is the caller's perm.
// Collective: a failure is thrown on all ranks.
template <class Int>
void analyse_record(const communicator& ranks, const settings& chosen, const Int* marks,
                    owning_record<Int>& record);

}  // namespace ozr::tembrix::door
