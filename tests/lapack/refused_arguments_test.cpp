// A refused argument is told by its position in info, in every type and width, and nothing else is written.
#include <gtest/gtest.h>

#include <algorithm>
#include <complex>
#include <cstdint>

#include "ozr/lapack_core.h"
#include "platform/core/test_hooks.h"
#include "tests/support/call.h"

namespace {

using ozr::test::call;

template <class T>
T a[4];
template <class T>
T b[4];
template <class T>
T work[64];
template <class I>
I pivots[2];

template <class I, class Routine, class... A>
std::int64_t info_of(Routine* routine, A... arguments) {
  I info = 7;
  call(routine, arguments..., &info);
  return info;
}

struct refused_call {
  const char* routine;
  std::int64_t position;
  std::int64_t (*info)();
  bool (*is_untouched)();
};

template <class T>
bool untouched() {
  const auto is_one = [](const T& element) { return element == T(1); };
  return std::ranges::all_of(a<T>, is_one) && std::ranges::all_of(b<T>, is_one);
}

#define OZR_REFUSED(P, T, I, name, position, ...) \
  {#P #name, position, [] { return info_of<I>(ozr_lapack_##P##name, __VA_ARGS__); }, untouched<T>},
#define OZR_REFUSED_CALLS(P, T, I)                                           \
  OZR_REFUSED(P, T, I, getrf, 1, -1, 2, a<T>, 2, pivots<I>)                  \
  OZR_REFUSED(P, T, I, getrf, 4, 2, 2, a<T>, 1, pivots<I>)                   \
  OZR_REFUSED(P, T, I, getrs, 1, 'X', 2, 1, a<T>, 2, pivots<I>, b<T>, 2)     \
  OZR_REFUSED(P, T, I, getrs, 8, 'N', 2, 1, a<T>, 2, pivots<I>, b<T>, 1)     \
  OZR_REFUSED(P, T, I, getri, 3, 2, a<T>, 1, pivots<I>, work<T>, 64)         \
  OZR_REFUSED(P, T, I, gesv, 7, 2, 1, a<T>, 2, pivots<I>, b<T>, 1)           \
  OZR_REFUSED(P, T, I, gels, 1, 'X', 2, 2, 1, a<T>, 2, b<T>, 2, work<T>, 64) \
  OZR_REFUSED(P, T, I, potrf, 1, 'X', 2, a<T>, 2)                            \
  OZR_REFUSED(P, T, I, potrf, 4, 'U', 2, a<T>, 1)                            \
  OZR_REFUSED(P, T, I, potrs, 7, 'U', 2, 1, a<T>, 2, b<T>, 1)                \
  OZR_REFUSED(P, T, I, potri, 1, 'X', 2, a<T>, 2)                            \
  OZR_REFUSED(P, T, I, potri, 4, 'L', 2, a<T>, 1)                            \
  OZR_REFUSED(P, T, I, lauum, 1, 'X', 2, a<T>, 2)                            \
  OZR_REFUSED(P, T, I, lauum, 2, 'U', -1, a<T>, 2)                           \
  OZR_REFUSED(P, T, I, trtri, 2, 'U', 'X', 2, a<T>, 2)                       \
  OZR_REFUSED(P, T, I, trtri, 5, 'U', 'N', 2, a<T>, 1)                       \
  OZR_REFUSED(P, T, I, trtrs, 3, 'U', 'N', 'X', 2, 1, a<T>, 2, b<T>, 2)      \
  OZR_REFUSED(P, T, I, trtrs, 9, 'U', 'N', 'N', 2, 1, a<T>, 2, b<T>, 1)
#define OZR_IN_BOTH_WIDTHS(p, T) \
  OZR_REFUSED_CALLS(p, T, std::int64_t) OZR_REFUSED_CALLS(lp64_##p, T, std::int32_t)

template <class T>
void fill() {
  std::ranges::fill(a<T>, T(1));
  std::ranges::fill(b<T>, T(1));
}
#define OZR_FILL(p, T) fill<T>();

TEST(RefusedArguments, AreToldByTheirPosition) {
  const refused_call calls[] = {OZR_FOR_ALL_TYPES(OZR_IN_BOTH_WIDTHS)};
  OZR_FOR_ALL_TYPES(OZR_FILL)
  const ozr_core::captured_output output;
  for (const refused_call& refused : calls) {
    EXPECT_EQ(refused.info(), -refused.position) << refused.routine;
    EXPECT_TRUE(refused.is_untouched()) << refused.routine;
  }
}

}  // namespace
