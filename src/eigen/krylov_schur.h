// Eigenpairs at one end of a spectrum, by the Krylov-Schur method.
#pragma once

#include "src/eigen/linear_operator.h"
#include "src/eigen/request.h"

namespace ozr::eigen {

// Finds as many as are wanted; at the iteration limit, the best approximations. Writes the request's arrays
// only when it succeeds.
template <class T>
outcome krylov_schur(linear_operator<T>& op, const request<T>& asked);

}  // namespace ozr::eigen
