// LAPACK takes letters in either case, but these routines of OpenBLAS only know some in capitals: trtrs refuses small
// ones, lalsd takes a lower triangle for an upper one, and iparam2stage answers more workspace than the solvers need. The
// linker sends calls of them through here. Seen in OpenBLAS 0.3.21.
#include "common/options.h"
#include "ozr/types.h"

namespace {

// Arguments that only pass through here, as they lie on the stack.
struct stack_rest {
  void* arguments[9];
};

}  // namespace

#define OZR_CAPITALS_FOR_SOLVES(p, T)                                                                       \
  extern "C" void __real_##p##trtrs_(const char*, const char*, const char*, const void*, const void*,       \
                                     const void*, stack_rest);                                              \
  extern "C" void __wrap_##p##trtrs_(const char* uplo, const char* trans, const char* diag, const void* n,  \
                                     const void* nrhs, const void* a, stack_rest rest) {                    \
    const char letters[] = {ozr::capital(*uplo), ozr::capital(*diag)};                                      \
    __real_##p##trtrs_(&letters[0], trans, &letters[1], n, nrhs, a, rest);                                  \
  }                                                                                                         \
  extern "C" void __real_##p##lalsd_(const char*, void*, void*, void*, void*, void*, stack_rest);           \
  extern "C" void __wrap_##p##lalsd_(const char* uplo, void* smlsiz, void* n, void* nrhs, void* d, void* e, \
                                     stack_rest rest) {                                                     \
    const char letter = ozr::capital(*uplo);                                                                \
    __real_##p##lalsd_(&letter, smlsiz, n, nrhs, d, e, rest);                                               \
  }
OZR_FOR_ALL_TYPES(OZR_CAPITALS_FOR_SOLVES)

extern "C" int64_t __real_iparam2stage_(void*, void*, const char*, void*, void*, void*, stack_rest);
extern "C" int64_t __wrap_iparam2stage_(void* ispec, void* name, const char* opts, void* ni, void* nbi,
                                        void* ibi, stack_rest rest) {
  const char letter = ozr::capital(*opts);
  return __real_iparam2stage_(ispec, name, &letter, ni, nbi, ibi, rest);
}
