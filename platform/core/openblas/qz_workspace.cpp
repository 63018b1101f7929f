// How much workspace the QZ iteration needs doesn't depend on the matrices. But when laqz0, ggev3 and gges3 are asked for
// it, LAPACK's aggressive deflation reads the element beside its window, and callers may have no matrix yet. The linker
// sends its calls through here. Seen in OpenBLAS 0.3.21.
#include <algorithm>

#include "ozr/types.h"

namespace {

// Its arguments from the seventh on, as they lie on the stack.
struct deflation_rest {
  const int64_t* window;  // its greatest order
  void* others[21];
};

using deflation = void(const void*, const void*, const void*, const int64_t* n, const int64_t* ilo,
                       const int64_t* ihi, deflation_rest);

// Nothing stands beside a window that starts at the first row.
template <int place_of_lwork>
void deflate(deflation* original, const void* ilschur, const void* ilq, const void* ilz, const int64_t* n,
             const int64_t* ilo, const int64_t* ihi, const deflation_rest& rest) {
  const bool asks = *static_cast<const int64_t*>(rest.others[place_of_lwork]) == -1;
  const int64_t end = asks ? std::min(*ihi, *ilo + *rest.window - 1) : *ihi;
  original(ilschur, ilq, ilz, n, ilo, &end, rest);
}

}  // namespace

#define OZR_MEND_DEFLATION(name, place_of_lwork)                                                         \
  extern "C" deflation __real_##name;                                                                    \
  extern "C" void __wrap_##name(const void* ilschur, const void* ilq, const void* ilz, const int64_t* n, \
                                const int64_t* ilo, const int64_t* ihi, deflation_rest rest) {           \
    deflate<place_of_lwork>(__real_##name, ilschur, ilq, ilz, n, ilo, ihi, rest);                        \
  }
OZR_MEND_DEFLATION(slaqz3_, 18)
OZR_MEND_DEFLATION(dlaqz3_, 18)
OZR_MEND_DEFLATION(claqz2_, 17)
OZR_MEND_DEFLATION(zlaqz2_, 17)
