// Runs the core's element-wise functions in parallel. The core hands over its sequential kernel and the
// kernel's arguments; each piece of the index range is one call of the kernel on its own elements. Settings
// and error status of vector math belong to the thread: a piece takes over the caller's settings, and the
// caller gets a status that a piece left, if any did.
#include <dlfcn.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <bit>
#include <cstdint>
#include <limits>
#include <string>
#include <tuple>
#include <type_traits>
#include <utility>

#include "common/core/output.h"
#include "common/core/services.h"
#include "ozr/types.h"
#include "platform/os/cancellation.h"
#include "platform/os/forks.h"
#include "platform/wvt/wvt.h"

extern "C" OZR_API void ozr_vml_serv_LoadFunctions(void* module, void** get_error_callback,
                                                   void** set_error_callback, void** get_mode,
                                                   void** set_mode, void** set_input, void** get_status,
                                                   void** set_status) {
  constexpr int no_module = 771, missing_entry = 772, exit_code = 2;
  if (!module) {
    ozr::core::report_missing(no_module);
    ozr::core::exit_process(exit_code);
  }
  const std::pair<std::string, void**> entries[] = {
      {"GetErrorCallBack", get_error_callback},
      {"SetErrorCallBack", set_error_callback},
      {"GetMode", get_mode},
      {"SetMode", set_mode},
      {"SetInterfInputVectorPointer", set_input},
      {"GetErrStatus", get_status},
      {"SetErrStatus", set_status},
  };
  for (const auto& [name, entry] : entries) {
    *entry = dlsym(module, ("ozr_vml_kernel_" + name).c_str());
    if (*entry) continue;
    ozr::core::report_missing(missing_entry, ("_vml" + name).c_str());
    ozr::core::exit_process(exit_code);
  }
}

namespace {

// The calling thread's settings, which the module of the kernels keeps.
struct thread_settings {
  void* (*error_callback)();
  void (*set_error_callback)(void*);
  std::uint32_t (*mode)();
  void (*set_mode)(std::uint32_t);
  void (*set_input)(const void*);
  std::int32_t (*status)();
  void (*set_status)(std::int32_t);
};

// The first call's module serves the process.
const thread_settings& settings_of(void* module) {
  return ozr::os::made_once([&] {
    std::array<void*, 7> entries;
    auto& [a, b, c, d, e, f, g] = entries;
    ozr_vml_serv_LoadFunctions(module, &a, &b, &c, &d, &e, &f, &g);
    return std::bit_cast<thread_settings>(entries);
  });
}

// Elements in a piece: cheap functions run in long ones. A cost of 0, below 0 or NaN says nothing about the
// work, and the call stays whole.
std::int64_t grain_for(float cost) {
  constexpr float work_of_a_piece = 10000;
  const float elements = work_of_a_piece / cost;
  if (!(elements > -1 && elements < 0x1p31f)) return std::numeric_limits<std::int64_t>::max();
  return std::max<std::int64_t>(1, static_cast<std::int64_t>(elements));
}

// A kernel's argument as a call from element `first` on takes it. Where arrays are strided, each has its
// increment behind it.
template <bool strided, std::size_t I, class Arguments>
auto from_element(std::int64_t first, const Arguments& arguments) {
  const auto argument = std::get<I>(arguments);
  if constexpr (!std::is_pointer_v<std::tuple_element_t<I, Arguments>>) {
    return argument;
  } else if constexpr (strided) {
    return argument + first * std::get<I + 1>(arguments);
  } else {
    return argument + first;
  }
}

template <class... Arguments>
void run(void (*kernel)(std::int32_t, Arguments...), std::int32_t n, float cost, void* module,
         std::type_identity_t<Arguments>... arguments) {
  constexpr std::int32_t shortest_split = 100;
  if (n < shortest_split) return kernel(n, arguments...);

  const ozr::os::uncancelled_section section;  // kernels may tell the caller of errors
  constexpr bool strided = (std::is_same_v<Arguments, std::int32_t> || ...);
  const thread_settings& thread = settings_of(module);
  void* const error_callback = thread.error_callback();
  const std::uint32_t mode = thread.mode();
  const std::tuple all(arguments...);
  std::atomic<std::int32_t> status{0};  // read after the loop, which orders all writes before
  const auto run_piece = [&](std::int64_t begin, std::int64_t end) {
    thread.set_error_callback(error_callback);
    thread.set_mode(mode);
    thread.set_input(std::get<0>(all));
    thread.set_status(0);
    [&]<std::size_t... I>(std::index_sequence<I...>) {
      kernel(static_cast<std::int32_t>(end - begin), from_element<strided, I>(begin, all)...);
    }
    (std::index_sequence_for<Arguments...>());
    if (const std::int32_t left = thread.status()) status.store(left, std::memory_order_relaxed);
  };
  using partitioner = std::conditional_t<strided, wvt::static_partitioner, wvt::auto_partitioner>;
  wvt::parallel_for(0, n, grain_for(cost), partitioner(), run_piece);
  thread.set_input(nullptr);
  thread.set_status(status.load(std::memory_order_relaxed));
}

}  // namespace

// Every function has a form for contiguous arrays, and one in which each array is followed by its increment.
#define OZR_LIST(...) __VA_ARGS__
#define OZR_THREADER(name, parameters, arguments)                                                         \
  extern "C" OZR_API void ozr_vml_serv_threader_##name(void (*kernel)(std::int32_t, OZR_LIST parameters), \
                                                       std::int32_t n, OZR_LIST parameters, float cost,   \
                                                       void* module) {                                    \
    run(kernel, n, cost, module, OZR_LIST arguments);                                                     \
  }

#define OZR_1I_1O(p, T)                               \
  OZR_THREADER(p##_1i_1o, (const T* a, T* r), (a, r)) \
  OZR_THREADER(p##_1iI_1oI, (const T* a, std::int32_t inca, T* r, std::int32_t incr), (a, inca, r, incr))
OZR_FOR_ALL_TYPES(OZR_1I_1O)

#define OZR_1I_OTHER_1O(p, T, q, U)                                                         \
  OZR_THREADER(p##_1i_##q##_1o, (const T* a, U* r), (a, r))                                 \
  OZR_THREADER(p##_1iI_##q##_1oI, (const T* a, std::int32_t inca, U* r, std::int32_t incr), \
               (a, inca, r, incr))
OZR_1I_OTHER_1O(c, ozr_complex8, s, float)
OZR_1I_OTHER_1O(z, ozr_complex16, d, double)
OZR_1I_OTHER_1O(s, float, c, ozr_complex8)
OZR_1I_OTHER_1O(d, double, z, ozr_complex16)

#define OZR_1I_2O(p, T)                                                                               \
  OZR_THREADER(p##_1i_2o, (const T* a, T* r1, T* r2), (a, r1, r2))                                    \
  OZR_THREADER(p##_1iI_2oI,                                                                           \
               (const T* a, std::int32_t inca, T* r1, std::int32_t incr1, T* r2, std::int32_t incr2), \
               (a, inca, r1, incr1, r2, incr2))
OZR_FOR_ALL_TYPES(OZR_1I_2O)

#define OZR_2I_1O(p, T)                                                                                 \
  OZR_THREADER(p##_2i_1o, (const T* a, const T* b, T* r), (a, b, r))                                    \
  OZR_THREADER(p##_2iI_1oI,                                                                             \
               (const T* a, std::int32_t inca, const T* b, std::int32_t incb, T* r, std::int32_t incr), \
               (a, inca, b, incb, r, incr))
OZR_FOR_ALL_TYPES(OZR_2I_1O)

// One of the two inputs is a scalar.
#define OZR_SCALAR_2I_1O(p, T)                                                                          \
  OZR_THREADER(p##_c##p##_2i_##p##_1o, (const T* a, T k, T* r), (a, k, r))                              \
  OZR_THREADER(p##_c##p##_2iI_##p##_1oI, (const T* a, std::int32_t inca, T k, T* r, std::int32_t incr), \
               (a, inca, k, r, incr))
OZR_FOR_ALL_TYPES(OZR_SCALAR_2I_1O)

// Two arrays and four scalars.
#define OZR_6I_1O(p, T)                                                                                      \
  OZR_THREADER(p##_6i_1o, (const T* a, const T* b, T k1, T k2, T k3, T k4, T* r), (a, b, k1, k2, k3, k4, r)) \
  OZR_THREADER(p##_6iI_1oI,                                                                                  \
               (const T* a, std::int32_t inca, const T* b, std::int32_t incb, T k1, T k2, T k3, T k4, T* r,  \
                std::int32_t incr),                                                                          \
               (a, inca, b, incb, k1, k2, k3, k4, r, incr))
OZR_FOR_REAL_TYPES(OZR_6I_1O)

// Callers ask from how many elements on a call may be split, and leave the answer to the threaders.
extern "C" OZR_API std::int32_t ozr_vml_serv_GetMinN(std::int32_t* elements) { return *elements = 1; }
