// The ways to eigenpairs that need the entries of a matrix and not just products with it: a dense solution, and
// factors of A - shift B.
#pragma once

#include <functional>
#include <optional>

#include "src/eigen/costs.h"
#include "src/eigen/graph_search.h"
#include "src/eigen/krylov_schur.h"
#include "src/eigen/shifted_factor.h"

namespace ozr::eigen {

// Takes whichever is cheaper, and the other one where that fails.
template <class T>
class direct_way final : public way_out<T> {
 public:
  // Makes the upper triangle of A. Any answer but success leaves it to products to tell the entries. A lambda with
  // one reference is kept without asking for memory.
  using triangle_maker = std::function<status(upper_triangle<double>&)>;

  // The operator, B and its factor must outlive the object. Both are null where there is no B.
  direct_way(linear_operator<T>& op, triangle_maker make_triangle, const upper_triangle<T>* b = nullptr,
             direct_factor<T>* b_factor = nullptr)
      : op_(op),
        dense_time_(dense_solution_time<T>(op.order)),
        make_triangle_(std::move(make_triangle)),
        b_(b),
        b_factor_(b_factor) {}

  bool is_rounding(const request<T>& asked, T residual, T largest, const T* x) override;
  std::int64_t depth(work_time most) override;
  outcome take(const request<T>& asked, work_time most = never, bool has_copies = false) override;

 private:
  bool has_triangle();
  const graph_search& graph();
  pencil matrices() const;
  work_time time_by_factors(const factor_size& size, const request<T>& asked, bool has_copies) const;
  bool has_room(const factor_size& size, std::int64_t wanted) const;
  bool pays_by_factors(const request<T>& asked, work_time most, bool has_copies);
  bool has_factor();
  status multiply_out();
  outcome search(const request<T>& asked, shifted_factor* factor);

  linear_operator<T>& op_;
  work_time dense_time_;  // never, once that was tried
  bool may_factorise_ = true;
  triangle_maker make_triangle_;
  const upper_triangle<T>* b_;
  direct_factor<T>* b_factor_;
  upper_triangle<double> a_;
  std::optional<triangle_view<double>> b_in_double_;
  workspace<double> b_values_;  // where they had to be converted
  std::optional<status> made_;
  std::optional<double> size_;  // of as many values as are wanted
  std::optional<graph_search> graph_;
  std::optional<shifted_factor> factor_;
};

}  // namespace ozr::eigen
