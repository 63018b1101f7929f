// When to share the inner dimension of an update among threads. The models were fitted to measured times:
// from 0.5 on sharing is the faster way. syrk and gemmt have one in common, as have syr2k and her2k.

#include "src/blas/split_k.h"

namespace ozr::blas {
namespace {

double gain_of_syrk(float, double n, double k) {
  return -0.5 * n - 0.5 * k <= -3707 ? 1 : -0.00073 * n + 0.4479 + 0.00014 * k;
}

// The first test means k >= 4 n + 772, and its answer becomes 1 or 0.
double gain_of_syrk(double, double n, double k) {
  if (2 * n - 0.5 * k <= -386) return n <= 346;
  if (k <= 1096) return n <= 34 ? 0.02795 * n - 0.80329 + 0.00091 * k : 0;
  return -0.00323 * n + 1.11849 + 0.00007 * k;
}

double gain_of_syrk(ozr_complex8, double n, double k) {
  if (2 * n - 0.5 * k <= -386) return n <= 346;
  return 2.5 * n - 0.5 * k <= -205 ? 0.00305 * n + 0.14172 - 0.00005 * k : 0;
}

// Gains aren't kept between 0 and 1: n = 100 and k = 782 give 2.3. They are good only for the
// comparison with 0.5.
double gain_of_syrk(ozr_complex16, double n, double k) {
  if (1.5 * n - 0.5 * k > -241) return 0;
  if (n <= 244) return -1.5 * n - 2 * k <= -1724 ? 1 : 0.01962 * n + 0.34116;
  return k <= 6961 ? 0 : -0.00007 * n - 2.72947 + 0.00035 * k;
}

double gain_of_herk(ozr_complex8, double n, double k) {
  if (2 * n - 0.5 * k <= -388) {
    if (2.5 * n - 2 * k <= -2292) return -0.00223 * n + 1.2601;
    return n <= 45 ? 0.02958 * n + 0.6168 - 0.00065 * k : 0.10896 * n - 11.28921 + 0.00368 * k;
  }
  return 2.5 * n - 0.5 * k <= -205 ? 0.00011 * n - 0.23719 + 0.00066 * k : 0;
}

// Up to order 244 only the first test counts: n = 100 needs a k of 782 or more.
double gain_of_herk(ozr_complex16, double n, double k) {
  if (2 * n - 0.5 * k > -191) return 0;
  if (n <= 244) return 1;
  return k <= 8475 ? 0 : 0.00008 * n - 8.48098 + 0.00097 * k;
}

// A longer inner dimension doesn't always raise the gain. For n = 100 it pays from k = 919, not at
// 1050, where the gain is 0.4, and again from 1104.
double gain_of_syr2k(float, double n, double k) {
  if (0.98189 * n - 0.18944 * k > -75.74316) return 0;
  if (-2 * n - 1.5 * k <= -1856 || n <= 45) return 1;
  return n <= 103 ? 0.01233 * n + 2.80089 - 0.00346 * k : 0.22301 * n + 0.00021 - 0.02159 * k;
}

double gain_of_syr2k(double, double n, double k) {
  if (2 * n - 0.5 * k <= -529) return n <= 319 ? 1 : -0.00777 * n + 3.19208;
  if (-0.5 * n - 0.5 * k <= -786) return -0.00317 * n + 0.99217 + 0.00013 * k;
  return n <= 45 ? 0.01567 * n - 0.66186 + 0.00083 * k : 0;
}

double gain_of_syr2k(ozr_complex8, double n, double k) {
  if (2 * n - 0.5 * k <= -504) {
    return k <= 1332 ? -0.01334 * n + 2.60787 - 0.00103 * k : -0.00221 * n + 1.2642;
  }
  return n <= 45 ? 0.00955 * n - 0.53425 + 0.00097 * k : 0;
}

// With n = 100 the gain is 0.47 at k = 1000 and 0.51 at 1100; from k = 1851 on the first test says
// yes.
double gain_of_syr2k(ozr_complex16, double n, double k) {
  if (-1.5 * n - k <= -2001) return n <= 244 || k > 9209;
  if (-2.5 * n - 0.5 * k <= -491) return -0.00138 * n + 0.2295 + 0.00038 * k;
  return -0.00031 * n - 0.15678 + 0.0009 * k;
}

}  // namespace

template <class T>
bool inner_dimension_is_worth_sharing(const triangle_update<T>& update) {
  const std::int64_t n = update.n, k = update.k;
  // The models are asked only within these bounds. Outside them the linear terms would still yield
  // some number, so widening the bounds calls for a look at each model.
  if (n < 16 || n > 450 || k < 288) return false;
  const auto gain = [&] {
    const auto order = static_cast<double>(n), inner = static_cast<double>(k);
    // Comes before the test for herk, so that her2k gets the model it has in common with syr2k.
    if (update.product_count == 2) return gain_of_syr2k(T(), order, inner);
    // There is no gain_of_herk for real types, so the call must not even be compiled for them.
    if constexpr (is_complex<T>) {
      if (update.kind == gemm_kernel_kind::herk) return gain_of_herk(T(), order, inner);
    }
    return gain_of_syrk(T(), order, inner);
  };
  return gain() >= 0.5;
}

#define OZR_SPLIT_K_MODEL(p, T) template bool inner_dimension_is_worth_sharing(const triangle_update<T>&);
OZR_FOR_ALL_TYPES(OZR_SPLIT_K_MODEL)

}  // namespace ozr::blas
