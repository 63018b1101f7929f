// What a handle of the front doors holds.
#pragma once

#include <complex>
#include <cstdint>
#include <type_traits>

#include "src/tembrix/door/call_report.h"
#include "src/tembrix/door/door_call.h"

namespace ozr::tembrix::door {

// Whichever door made it, and with whichever integers, either can release it.
struct handle_owner {
  virtual ~handle_owner() = default;
  virtual matrix_figures figures() const = 0;  // of several processes, rank 0 has them
  // Of the factors in memory, for solvers that keep many handles.
  virtual int64_t factor_bytes() const { return 0; }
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
