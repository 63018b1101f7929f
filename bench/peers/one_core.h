// Keeps a peer's BLAS on the calling thread.
#pragma once

#include <dlfcn.h>

namespace ozr::bench {

struct one_core {
  one_core() {
    using function = void (*)(int);
    for (const char* name : {"openblas_set_num_threads", "omp_set_num_threads"})
      if (const auto set = reinterpret_cast<function>(dlsym(RTLD_DEFAULT, name))) set(1);
  }
};

}  // namespace ozr::bench
