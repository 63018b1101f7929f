// Products with the orthogonal factor of a factorisation.
#pragma once

#include <cstdint>

#include "common/core/reflectors.h"

namespace ozr::lapack {

// C := op(Q) C or C op(Q), with the arguments of the entry points in ozr/lapack.h. The result is `info`.
template <class T>
std::int64_t apply_q(core::q_form form, const char* side_letter, const char* trans_letter, std::int64_t m,
                     std::int64_t n, std::int64_t k, const T* a, std::int64_t lda, const T* tau, T* c,
                     std::int64_t ldc, T* work, std::int64_t lwork);

}  // namespace ozr::lapack
