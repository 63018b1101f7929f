// The eigenproblem of the small matrix H of a Krylov decomposition: of a symmetric one, and of any other. Both classes
// count the eigenpairs from the wanted end, and give eigenvectors of length 1, one behind the other.
#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <numeric>

#include "src/eigen/dense.h"
#include "src/eigen/krylov.h"

namespace ozr::eigen {

template <class T>
class symmetric_projection {
 public:
  symmetric_projection(std::int64_t capacity, spectrum_end end)
      : end_(end), values_(capacity), vectors_(capacity * capacity), form_(capacity * capacity) {}

  explicit operator bool() const { return values_ && vectors_ && form_; }
  T value(std::int64_t i) const { return values_[i]; }
  const T* vector(std::int64_t i) const { return &vectors_[i * m_]; }

  status solve(const krylov_decomposition<T>& krylov) {
    m_ = krylov.size();
    krylov.copy_projection(vectors_.data());
    const status done = dense_eigenpairs(m_, vectors_.data(), values_.data());
    if (done != status::success || end_ == spectrum_end::smallest) return done;
    std::reverse(&values_[0], &values_[m_]);
    for (std::int64_t i = 0; i < m_ / 2; ++i)
      core::swap(m_, &vectors_[i * m_], 1, &vectors_[(m_ - 1 - i) * m_], 1);
    return status::success;
  }

  // Cuts the decomposition back to the first eigenpairs.
  status keep(std::int64_t count, krylov_decomposition<T>& krylov) {
    std::fill(form_.begin(), form_.end(), T{0});
    core::copy(count, values_.data(), 1, form_.data(), m_ + 1);
    return krylov.cut(count, vectors_.data(), form_.data());
  }

 private:
  spectrum_end end_;
  std::int64_t m_ = 0;
  workspace<T> values_, vectors_, form_;
};

template <class T>
class general_projection {
 public:
  general_projection(std::int64_t capacity, spectrum_end end)
      : end_(end),
        real_(capacity),
        imaginary_(capacity),
        form_(capacity * capacity),
        schur_vectors_(capacity * capacity),
        unsorted_vectors_(capacity * capacity),
        vectors_(capacity * capacity),
        work_(work_per_column * capacity),
        order_(capacity),
        selected_(capacity) {}

  explicit operator bool() const {
    return real_ && imaginary_ && form_ && schur_vectors_ && unsorted_vectors_ && vectors_ && work_ &&
           order_ && selected_;
  }
  T value(std::int64_t i) const { return real_[order_[i]]; }
  const T* vector(std::int64_t i) const { return &vectors_[i * m_]; }

  // Fails when an eigenvalue is complex.
  status solve(const krylov_decomposition<T>& krylov) {
    m_ = krylov.size();
    krylov.copy_projection(form_.data());
    if (core::gees(m_, form_.data(), real_.data(), imaginary_.data(), schur_vectors_.data(), work_.data(),
                   work_.size()) != 0)
      return status::failed;
    T largest = 0, largest_imaginary = 0;
    for (std::int64_t i = 0; i < m_; ++i) {
      largest = std::max(largest, std::hypot(real_[i], imaginary_[i]));
      largest_imaginary = std::max(largest_imaginary, imaginary_[i]);
    }
    if (largest_imaginary > largest_imaginary_part * std::min(largest, T{1})) return status::failed;
    std::iota(&order_[0], &order_[m_], 0);
    std::sort(&order_[0], &order_[m_], [&](std::int64_t i, std::int64_t j) {
      if (real_[i] == real_[j]) return i < j;
      return (real_[i] < real_[j]) == (end_ == spectrum_end::smallest);
    });
    std::copy_n(schur_vectors_.data(), m_ * m_, unsorted_vectors_.data());
    core::trevc(m_, form_.data(), unsorted_vectors_.data(), work_.data());
    for (std::int64_t i = 0; i < m_; ++i) {
      T* const y = &vectors_[i * m_];
      std::copy_n(&unsorted_vectors_[order_[i] * m_], m_, y);
      core::scal(m_, 1 / core::nrm2(m_, y, 1), y, 1);
    }
    return status::success;
  }

  // Keeps one more where the last has a partner, with which it shares a small imaginary part.
  status keep(std::int64_t count, krylov_decomposition<T>& krylov) {
    for (std::int64_t i = 0; i < m_; ++i) selected_[order_[i]] = i < count;
    if (core::trsen(selected_.data(), m_, form_.data(), schur_vectors_.data(), real_.data(),
                    imaginary_.data(), count, work_.data()) != 0) {
      return status::failed;
    }
    return krylov.cut(count, schur_vectors_.data(), form_.data());
  }

 private:
  // Rounding may turn two close eigenvalues into a complex pair. Up to this size it counts as real, or up to this part of
  // the largest eigenvalue where that is small.
  static constexpr double largest_imaginary_part = 0.001;
  // Lets the reduction to Hessenberg form work in blocks.
  static constexpr std::int64_t work_per_column = 64;

  spectrum_end end_;
  std::int64_t m_ = 0;
  workspace<T> real_, imaginary_, form_, schur_vectors_, unsorted_vectors_, vectors_, work_;
  workspace<std::int64_t> order_;  // places in the Schur form, from the wanted end
  workspace<std::int64_t> selected_;
};

}  // namespace ozr::eigen
