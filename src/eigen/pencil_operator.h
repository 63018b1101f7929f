// The operator inv(B) A. It isn't symmetric in the plain inner product, but in x'By if B is positive definite.
#pragma once

#include <algorithm>
#include <cmath>

#include "src/eigen/direct_factor.h"
#include "src/eigen/operators.h"

namespace ozr::eigen {

template <class T>
class pencil_operator final : public linear_operator<T> {
 public:
  // All three must outlive the object. The factor is that of B.
  pencil_operator(linear_operator<T>& a, upper_triangle<T>& b, direct_factor<T>& factor)
      : linear_operator<T>(a.order), a_(a), b_(b), factor_(factor) {}
  ~pencil_operator() { core::destroy(b_matrix_.handle); }

  // Products with B run on a handle of their own, so that the caller's stays as it is.
  status prepare() {
    const int created = core::create_csr(&b_matrix_.handle, 1, this->order, this->order, &b_.row_start[0],
                                         &b_.row_start[1], b_.col_index.data(), b_.values.data());
    if (created != OZR_SPARSE_SUCCESS) return status{created};
    if (!reserve(weighted_, this->order)) return status::no_memory;
    return b_matrix_.prepare({operation::plain}, products_with::vectors);
  }

  symmetry symmetric_in() const override {
    return factor_.positive_pivots() == this->order ? symmetry::weighted : symmetry::none;
  }

  work_time product_time() const override {
    return a_.product_time() + factor_.size().template solve_time<T>();
  }

  // B y is A x here, which saves a product.
  status apply(const T* x, T* y, std::int64_t columns) override {
    if (!reserve(weighted_, this->order * columns)) return status::no_memory;
    if (const status done = a_.apply(x, weighted_.data(), columns); done != status::success) return done;
    return factor_.solve(weighted_.data(), y, columns) ? status::success : status::failed;
  }

  T weight() const override {
    return std::abs(*std::max_element(b_.values.begin(), b_.values.end(),
                                      [](T x, T y) { return std::abs(x) < std::abs(y); }));
  }

  status weigh(const T* y) override { return b_matrix_.multiply(operation::plain, y, weighted_.data(), 1); }
  const T* weighted(const T*) const override { return weighted_.data(); }

  status sides(const T* x, T* y) override {
    const status done = a_.apply(x, y, 1);
    return done == status::success ? weigh(x) : done;
  }

 private:
  linear_operator<T>& a_;
  upper_triangle<T>& b_;
  direct_factor<T>& factor_;
  described_matrix<T, std::int64_t> b_matrix_ = {nullptr, by_upper_triangle};
  workspace<T> weighted_;
};

}  // namespace ozr::eigen
