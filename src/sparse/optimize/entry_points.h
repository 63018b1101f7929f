// The analyses, one for each format and routine. The optimise step calls them for every plan; their names are exported
// for callers that prepare single plans.
#pragma once

#include "common/sparse/records.h"

#define OZR_DECLARE_ANALYSIS(format, routine, w, I)                                                     \
  extern "C" OZR_API int ozr_sparse_optimize_##format##_##routine##_##w(ozr::sparse::handle<I>* matrix, \
                                                                        ozr::sparse::plan_node<I>* plan);
#define OZR_DECLARE_ANALYSES(w, I)       \
  OZR_DECLARE_ANALYSIS(csr, mv, w, I)    \
  OZR_DECLARE_ANALYSIS(csr, dotmv, w, I) \
  OZR_DECLARE_ANALYSIS(csr, mm, w, I)    \
  OZR_DECLARE_ANALYSIS(bsr, mv, w, I)    \
  OZR_DECLARE_ANALYSIS(bsr, mm, w, I)    \
  OZR_DECLARE_ANALYSIS(csr, trsv, w, I)  \
  OZR_DECLARE_ANALYSIS(csr, symgs, w, I) \
  OZR_DECLARE_ANALYSIS(bsr, trsv, w, I)  \
  OZR_DECLARE_ANALYSIS(bsr, trsm, w, I)  \
  OZR_DECLARE_ANALYSIS(bsr, lu_smoother, w, I)
OZR_FOR_BOTH_WIDTHS(OZR_DECLARE_ANALYSES)
#undef OZR_DECLARE_ANALYSES
#undef OZR_DECLARE_ANALYSIS
