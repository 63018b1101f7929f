// Trigonometric transforms of all grid lines along one direction. Each line goes to a work array, through the
// core's transform and back; which transform that is, the core has laid down in the parameters. A line whose
// transform fails is written back like any other.
#include <cstdint>

#include "common/core/pdett.h"
#include "common/crowded_lines.h"
#include "src/pdepl/lines.h"

namespace ozr::pdepl {
namespace {

using core::direction;

// Where the parameters of a transform stand in the integer parameters.
struct places {
  int plan, tables;
};

struct axis {
  walk through;
  int handle;
  places main, even;  // of a periodic line the main transform takes the odd part
};

constexpr places x_main{OZR_PDEPL_X_PLAN, OZR_PDEPL_X_TABLES};
constexpr places x_even{OZR_PDEPL_X_EVEN_PLAN, OZR_PDEPL_X_EVEN_TABLES};
constexpr places y_main{OZR_PDEPL_Y_PLAN, OZR_PDEPL_Y_TABLES};
constexpr places y_even{OZR_PDEPL_Y_EVEN_PLAN, OZR_PDEPL_Y_EVEN_TABLES};

constexpr axis axis_2d{{x, y, none}, OZR_PDEPL_HANDLE_2D, x_main, x_even};
constexpr axis axis_3d_x{{x, z, y}, OZR_PDEPL_HANDLE_XZ, x_main, x_even};
constexpr axis axis_3d_y{{y, z, x}, OZR_PDEPL_HANDLE_Y, y_main, y_even};
constexpr axis axis_3d_z{{z, y, x}, OZR_PDEPL_HANDLE_XZ, x_main, x_even};

// Transforms one line after the other, in the work arrays of one body.
template <class T>
class line_transformer {
 public:
  line_transformer(block& problem, const axis& along, ends pair, direction way)
      : problem_(problem),
        axis_(along),
        pair_(pair),
        way_(way),
        n_(problem.intervals(along.through.along)),
        extension_(pair == ends::nn ? 0 : problem.extension<T>(along.through)),
        sets_known_points_(!is_extensible<T>(along.through)) {}

  // Whether the core succeeded. Called for each line, it would take up to a tenth longer.
  [[gnu::always_inline]] bool operator()(strided_line<T> line) const {
    if (pair_ != ends::pp) return transform_open(line);
    T *const even = problem_.work<T>(0), *const odd = problem_.work<T>(1);
    forward() ? split(line, even, odd) : load_modes(line, even, odd);
    odd[0] = odd[period() / 2] = 0;
    const bool even_done = transform(even, axis_.even), odd_done = transform(odd, axis_.main);
    forward() ? store_modes(even, odd, line) : merge(even, odd, line);
    return even_done && odd_done;
  }

 private:
  bool forward() const { return way_ == direction::forward; }
  std::int64_t period() const { return n_ + extension_; }

  bool transform(T* data, places at) const {
    const std::int64_t* const integers = problem_.integers();
    const T* const tables = problem_.array<T>(OZR_PDEPL_REALS_D) + integers[at.tables] - 1;
    return core::trig_transform(way_, data, &problem_[axis_.handle], integers + at.plan, tables);
  }

  bool transform_open(strided_line<T> line) const {
    const bool sine = pair_ == ends::dd;
    const std::int64_t count = pair_ == ends::nn ? n_ + 1 : sine ? n_ - 1 + 2 * extension_ : n_ + extension_;
    const strided_line<T> modes{&line[sine ? 1 - extension_ : 0], line.step};
    // The staggered cosine starts at the Neumann end.
    const strided_line<T> points = pair_ == ends::dn ? strided_line<T>{&line[n_], -line.step} : modes;
    const strided_line<T> from = forward() ? points : modes, to = forward() ? modes : points;

    T *const work = problem_.work<T>(0), *const data = sine ? work + 1 : work;
    for (std::int64_t i = 0; i < count; ++i) data[i] = from[i];
    // Right-hand sides on a Neumann end arrive halved.
    if (forward() && !sine) work[0] *= 2;
    if (forward() && pair_ == ends::nn) work[n_] *= 2;
    const bool done = transform(work, axis_.main);
    for (std::int64_t i = 0; i < count; ++i) to[i] = data[i];
    if (!forward() && pair_ == ends::dn && sets_known_points_) line[0] = 0;
    return done;
  }

  // Twice the even and twice the odd part of a periodic line.
  void split(strided_line<T> line, T* even, T* odd) const {
    const std::int64_t n = period();
    even[0] = line[0] + line[sets_known_points_ ? n : 0];
    for (std::int64_t k = 1; k <= n / 2; ++k) {
      even[k] = line[k] + line[n - k];
      odd[k] = line[k] - line[n - k];
    }
  }

  // The cosine modes stand from the line's start up, the sine modes from its end down.
  void store_modes(const T* even, const T* odd, strided_line<T> line) const {
    const std::int64_t n = period();
    for (std::int64_t k = 0; k <= n / 2; ++k) line[k] = even[k] / 2;
    for (std::int64_t k = 1; k < n / 2; ++k) line[n - k] = odd[k] / 2;
    if (sets_known_points_) line[n] = line[0];
  }

  void load_modes(strided_line<T> line, T* even, T* odd) const {
    const std::int64_t n = period();
    for (std::int64_t k = 0; k <= n / 2; ++k) even[k] = line[k];
    for (std::int64_t k = 1; k < n / 2; ++k) odd[k] = line[n - k];
  }

  void merge(const T* even, const T* odd, strided_line<T> line) const {
    const std::int64_t n = period();
    // An extended line has no room for the copy of its first point.
    if (extension_ > 0) line[0] = even[0];
    for (std::int64_t k = extension_; k <= n / 2; ++k) {
      line[k] = even[k] + odd[k];
      line[n - k] = even[k] - odd[k];
    }
  }

  block& problem_;
  const axis& axis_;
  ends pair_;
  direction way_;
  std::int64_t n_, extension_;
  bool sets_known_points_;  // the Dirichlet end of dn, and the copy at the end of a period
};

constexpr int copies = 2;  // the work array for lines that crowd

// From copy to copy, or they would crowd, too.
template <class T>
std::int64_t copy_distance(std::int64_t points) {
  return points + neighbour_lines<T>;
}

// Transforms lines that crowd in copies, those of neighbours together.
template <class T>
void transform_copies(const block& own, chunk_run& run, walk through, const line_transformer<T>& transform) {
  const std::int64_t points = own.points(through.along), all = own.points(through.inner);
  const range lines = run.lines();
  for (std::int64_t outer = lines.begin; outer < lines.end; ++outer) {
    for (std::int64_t inner = 0; inner < all; inner += neighbour_lines<T>) {
      const std::int64_t count = std::min(neighbour_lines<T>, all - inner);
      const auto line = [&](std::int64_t j) { return own.line<T>(through, outer, inner + j); };
      const auto copy = [&](std::int64_t j) {
        return strided_line<T>{own.work<T>(copies) + j * copy_distance<T>(points), 1};
      };
      const auto move = [&](const auto& from, const auto& to) {
        copy_together(count, points, [&](std::int64_t j, range part) {
          const strided_line<T> source = from(j), target = to(j);
          for (std::int64_t i = part.begin; i < part.end; ++i) target[i] = source[i];
        });
      };
      move(line, copy);
      for (std::int64_t j = 0; j < count; ++j)
        if (!transform(copy(j))) run.fail(outer);
      move(copy, line);
    }
  }
}

template <class T>
std::int64_t transform_lines(block problem, const axis& along, ends pair, direction way) {
  const walk through = along.through;
  const std::int64_t n = problem.intervals(through.along);
  problem[OZR_PDEPL_LINES] = problem.points(through.outer);
  // Room for an extended line, or for each half of one, and for the places that the core may use behind it.
  if (pair == ends::pp) {
    problem.work_bytes(0) = problem.work_bytes(1) = (n / 2 + 4) * sizeof(T);
  } else {
    problem.work_bytes(0) = (n + 3) * sizeof(T);
  }
  const bool crowded = crowds(n + 1, problem.step(through.along) * sizeof(T));
  problem.work_bytes(copies) = crowded ? neighbour_lines<T> * copy_distance<T>(n + 1) * sizeof(T) : 0;
  return parallel_lines(problem, [&](block& own, chunk_run& run) {
    const line_transformer<T> transform(own, along, pair, way);
    if (crowded) return transform_copies(own, run, through, transform);
    const range lines = run.lines();
    for (std::int64_t outer = lines.begin; outer < lines.end; ++outer)
      for (std::int64_t inner = 0; inner < own.points(through.inner); ++inner)
        if (!transform(own.line<T>(through, outer, inner))) run.fail(outer);
  });
}

}  // namespace
}  // namespace ozr::pdepl

#define OZR_EXPORT_TRANSFORM(name, T, family, pair, way)                                \
  int64_t name(const int64_t* words) {                                                  \
    using namespace ozr::pdepl;                                                         \
    return transform_lines<T>(block(words), axis_##family, ends::pair, direction::way); \
  }
#define OZR_EXPORT_TRANSFORMS(p, T, family, pair)                                      \
  OZR_EXPORT_TRANSFORM(ozr_pdepl_##p##_ft_##family##_##pair, T, family, pair, forward) \
  OZR_EXPORT_TRANSFORM(ozr_pdepl_##p##_inv_ft_##family##_##pair, T, family, pair, backward)
OZR_PDEPL_FOR_TRANSFORMS(OZR_EXPORT_TRANSFORMS)

void ozr_pdepl_pl_get_max_thread(int64_t* threads, int64_t* status) {
  *threads = 1;
  *status = 0;
}
