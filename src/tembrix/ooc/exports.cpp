// The out-of-core drivers by their exported names.
#include "src/tembrix/factor_arguments.h"
#include "src/tembrix/ooc/drivers.h"

// Builds the C entry points from two macro lists: the builds give the mark, integer and element
// type, the drivers give the family and symmetry, and each combination yields one factorisation
// and one solve. LIST is expanded twice, as the parameters and in the body that fills `given`, so
// both keep one order.
#define OZR_DEFINE_DRIVER(Result, name, record, LIST, T, Int, driver, ...)      \
  namespace ozr::tembrix::name##_types {                                        \
    using arguments = record<T, Int>;                                           \
    extern "C" OZR_API Result name(LIST(OZR_LAUNCHER_PARAMETER, const void*)) { \
      arguments given;                                                          \
      LIST(OZR_TAKE_ARGUMENT, void());                                          \
      return driver(given, __VA_ARGS__);                                        \
    }                                                                           \
  }
// The solve returns void; the wrapper's `return driver(...)` is still valid there, because
// solve_out_of_core is void too.
#define OZR_EXPORT_PAIR(mark, Int, T, family, hermitian, factorisation, solve)                              \
  OZR_DEFINE_DRIVER(Int, ozr_pds_##mark##factorisation##_ooc_omp_tembrix, ooc_factor_arguments,             \
                    OZR_OOC_FACTOR_##family, T, Int, factorise_out_of_core, ooc_family::family, hermitian)  \
  OZR_DEFINE_DRIVER(void, ozr_pds_##mark##solve##_ooc_tembrix, ooc_solve_arguments, OZR_OOC_SOLVE_##family, \
                    T, Int, solve_out_of_core, ooc_family::family, hermitian)
#define OZR_EXPORT_BUILD(mark, Int, R) OZR_FOR_OOC_DRIVERS(OZR_EXPORT_PAIR, mark, Int, R)
OZR_FOR_TEMBRIX_BUILDS(OZR_EXPORT_BUILD)
