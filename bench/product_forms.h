// Products in special forms, and the ordinary routines that do the same: a form that isn't faster than these
// has no use. All run on the calling thread.
#pragma once

#include <benchmark/benchmark.h>

#include <cstdint>
#include <vector>

#include "ozr/blas.h"
#include "ozr/service.h"

// Times products in special forms against ordinary routines for the same job. product_forms maps
// an element type to its routines, so one function template can serve several types. measure_forms
// registers the benchmarks; when one runs, it limits the thread budget, calls its template with
// the `ordinary` flag, and the template fills a form_data and times one of the two ways. The flag
// changes the work but not the name, so results of the two settings can be matched by name.
template <class T>
struct product_forms;
// Real and complex types get different members, so a template that names ptrmm or pack compiles
// for real types only, and one that names gemm3m for complex types only.
#define OZR_REAL_FORMS(p, T)                                                                    \
  template <>                                                                                   \
  struct product_forms<T> {                                                                     \
    static constexpr auto gemm = ozr_blas_##p##gemm;                                            \
    static constexpr auto trmm = ozr_blas_##p##trmm, ptrmm = ozr_blas_##p##ptrmm;               \
    static constexpr auto gemm_batch_strided = ozr_blas_##p##gemm_batch_strided;                \
    static constexpr auto gemm_compact = ozr_blas_##p##gemm_compact;                            \
    static constexpr auto pack_get_size = ozr_blas_##p##gemm_pack_get_size;                     \
    static constexpr auto pack = ozr_blas_##p##gemm_pack, compute = ozr_blas_##p##gemm_compute; \
  };
OZR_FOR_REAL_TYPES(OZR_REAL_FORMS)
#define OZR_COMPLEX_FORMS(p, T)                                                     \
  template <>                                                                       \
  struct product_forms<T> {                                                         \
    static constexpr auto gemm = ozr_blas_##p##gemm, gemm3m = ozr_blas_##p##gemm3m; \
  };
OZR_FOR_COMPLEX_TYPES(OZR_COMPLEX_FORMS)

// Square matrices of order n, `count` of each.
template <class T>
struct form_data {
  explicit form_data(std::int64_t n, std::int64_t count = 1)
      : n(n), count(count), a(n * n * count, T(1)), b(a), c(a) {}

  const std::int64_t n, count;
  const T alpha = 1, beta = 0;
  // Members are initialised in the order of declaration, so a has to stand before b and c, which
  // copy it.
  std::vector<T> a, b, c;
};

// The triangle is the identity: repeated products neither grow nor fade.
template <class T>
void multiply_by_packed_triangle(benchmark::State& state, bool ordinary) {
  using forms = product_forms<T>;
  form_data<T> d(state.range(0));
  const std::int64_t n = d.n;
  std::vector<T> packed(n * (n + 1) / 2);
  // The lower triangle lies packed by columns, and column j has n - j entries that begin with the
  // diagonal. For n = 3 the ones go to places 0, 3 and 5 of 6.
  for (std::int64_t j = 0, at = 0; j < n; at += n - j++) packed[at] = 1;
  for (auto _ : state) {
    if (!ordinary) {
      // The product overwrites b, which is also the input of the next pass.
      forms::ptrmm("L", "L", "N", "N", &n, &n, &d.alpha, packed.data(), d.b.data(), &n);
      continue;
    }
    const T* column = packed.data();
    // The ordinary routine needs full storage, so unpacking is part of its timed cost. Column j
    // goes to a[j + j * n] and below; the ones above the diagonal stay, but "L" keeps trmm from
    // reading them.
    for (std::int64_t j = 0; j < n; column += n - j++) std::copy_n(column, n - j, &d.a[j + j * n]);
    forms::trmm("L", "L", "N", "N", &n, &n, &d.alpha, d.a.data(), &n, d.b.data(), &n);
  }
}

template <class T>
void multiply_by_three_products(benchmark::State& state, bool ordinary) {
  form_data<T> d(state.range(0));
  const auto gemm = ordinary ? product_forms<T>::gemm : product_forms<T>::gemm3m;
  for (auto _ : state)
    gemm("N", "N", &d.n, &d.n, &d.n, &d.alpha, d.a.data(), &d.n, d.b.data(), &d.n, &d.beta, d.c.data(), &d.n);
}

template <class T>
void multiply_many(benchmark::State& state, bool ordinary) {
  using forms = product_forms<T>;
  // Every entry is 1, so the arrays hold the same matrices whether they lie one after another or
  // interleaved, and the compact form needs no conversion first.
  form_data<T> d(state.range(0), 256);
  const std::int32_t by_columns = 102, plain = 111, format = ozr_blas_get_format_compact();
  const std::int64_t n = d.n, size = n * n;
  for (auto _ : state) {
    if (ordinary) {
      forms::gemm_batch_strided("N", "N", &n, &n, &n, &d.alpha, d.a.data(), &n, &size, d.b.data(), &n, &size,
                                &d.beta, d.c.data(), &n, &size, &d.count);
    } else {
      forms::gemm_compact(by_columns, plain, plain, n, n, n, d.alpha, d.a.data(), n, d.b.data(), n, d.beta,
                          d.c.data(), n, format, d.count);
    }
  }
}

template <class T>
void multiply_packed(benchmark::State& state, bool ordinary) {
  using forms = product_forms<T>;
  form_data<T> d(state.range(0));
  const std::int64_t n = d.n;
  // The size is in bytes, hence the vector of char. Packing happens once before the loop, so the
  // loop times only products that reuse the packed matrix.
  std::vector<char> packed(forms::pack_get_size("A", &n, &n, &n));
  forms::pack("A", "N", &n, &n, &n, &d.alpha, d.a.data(), &n, packed.data());
  for (auto _ : state) {
    if (ordinary) {
      forms::gemm("N", "N", &n, &n, &n, &d.alpha, d.a.data(), &n, d.b.data(), &n, &d.beta, d.c.data(), &n);
    } else {
      // "P" stands in the place of a transposition and says that A is packed. There is no alpha
      // here because pack has already taken it.
      forms::compute("P", "N", &n, &n, &n, packed.data(), &n, d.b.data(), &n, &d.beta, d.c.data(), &n);
    }
  }
}

// Adds the benchmarks of the forms, or under the same names those of the ordinary routines.
inline bool measure_forms(bool ordinary) {
  const auto add = [=](const char* name, void (*run)(benchmark::State&, bool),
                       std::vector<std::int64_t> orders) {
    // The inner function copies `run` and `ordinary`, since it is called after this one has
    // returned.
    auto* const added = benchmark::RegisterBenchmark(name, [=](benchmark::State& state) {
      // The budget that the call returns is put back after the run, so other benchmarks on this
      // thread aren't limited to one thread.
      const int budget = ozr_serv_set_num_threads_local(1);
      run(state, ordinary);
      ozr_serv_set_num_threads_local(budget);
    });
    for (const std::int64_t order : orders) added->Arg(order);
    added->Unit(benchmark::kMicrosecond)->UseRealTime();
  };
  add("sptrmm", multiply_by_packed_triangle<float>, {64, 200, 600});
  add("dptrmm", multiply_by_packed_triangle<double>, {64, 200, 600});
  add("cgemm3m", multiply_by_three_products<ozr_complex8>, {64, 200, 1000});
  add("zgemm3m", multiply_by_three_products<ozr_complex16>, {64, 200, 1000});
  add("sgemm_compact", multiply_many<float>, {4, 16, 32});
  add("dgemm_compact", multiply_many<double>, {4, 16, 32});
  add("sgemm_compute", multiply_packed<float>, {16, 64, 1000});
  add("dgemm_compute", multiply_packed<double>, {16, 64, 1000});
  return true;
}
