// Routines that other cores have and this one lacks. They say so, and report the failure where they know
// the place.
#include "ozr/types.h"
#include "platform/core/core.h"

namespace {
// Only warns and returns, so the caller runs on; a definition that knows where `info` stands has
// to set it itself.
void report_missing(const char* routine) { ozr_core::warn("%s: this core lacks the routine\n", routine); }
}  // namespace

// C linkage keeps parameters out of the symbol, so callers that pass arguments still link to this
// empty list. Nothing of theirs is reached, neither results nor an `info`, and the warning alone
// tells of the failure.
#define OZR_MISSING(name) \
  OZR_API void ozr_lapack_x##name() { report_missing(#name); }
// The type's letter is joined on before OZR_MISSING makes a string of the name, so the warning for
// s reads sspffrt2.
#define OZR_MISSING_FACTORS(p, T) OZR_MISSING(p##spffrt2) OZR_MISSING(p##spffrtx)
// In gbbrdm `info` is the 17th argument, behind sixteen pointers that stay unread. Their number
// must not change, or the answer would be written through another argument.
#define OZR_MISSING_EIGEN_STEPS(p, T)                                                                   \
  OZR_MISSING(p##laeh2)                                                                                 \
  OZR_API void ozr_lapack_x##p##gbbrdm(const void*, const void*, const void*, const void*, const void*, \
                                       const void*, const void*, const void*, const void*, const void*, \
                                       const void*, const void*, const void*, const void*, const void*, \
                                       const void*, int64_t* info) {                                    \
    report_missing(#p "gbbrdm");                                                                        \
    *info = -1002;                                                                                      \
  }
#define OZR_MISSING_QZ_STEPS(p, T) OZR_MISSING(p##gghrd_applycr) OZR_MISSING(p##hgeqz_applycr)
// Differs from OZR_MISSING in the exported name alone, which has no x before the routine.
#define OZR_MISSING_BAND_STEP(name) \
  OZR_API void ozr_lapack_##name() { report_missing(#name); }
// For routines whose `info` comes ninth: the eight pointers before it are there just to hold its
// place.
#define OZR_MISSING_STEP(name)                                                                     \
  OZR_API void ozr_lapack_x##name(const void*, const void*, const void*, const void*, const void*, \
                                  const void*, const void*, const void*, int64_t* info) {          \
    report_missing(#name);                                                                         \
    *info = -1002;                                                                                 \
  }

extern "C" {
OZR_FOR_ALL_TYPES(OZR_MISSING_FACTORS)
OZR_MISSING_BAND_STEP(ssbrdb)
OZR_MISSING_BAND_STEP(dsbrdb)
OZR_MISSING_BAND_STEP(chbrdb)
OZR_MISSING_BAND_STEP(zhbrdb)
OZR_MISSING(slasr3_csd)
OZR_MISSING(dlasr3_csd)
OZR_FOR_ALL_TYPES(OZR_MISSING_EIGEN_STEPS)
OZR_MISSING(slasinc)
OZR_MISSING(dlasinc)
OZR_FOR_COMPLEX_TYPES(OZR_MISSING_QZ_STEPS)
OZR_MISSING_STEP(slaspf)
OZR_MISSING_STEP(dlaspf)
OZR_MISSING_STEP(claspf)
OZR_MISSING_STEP(zlaspf)
OZR_MISSING_STEP(clahpf)
OZR_MISSING_STEP(zlahpf)
}
