// Changes stored elements in place, all of them or none. Entries of one element are added up wherever the
// matrix is used: the first takes the value, the others become 0.
//
// The named elements are put in the order of the lines, so that each line is gone through once.
#include <algorithm>
#include <limits>
#include <numeric>
#include <utility>

#include "common/sparse/operand.h"
#include "common/workspace.h"
#include "src/sparse/call.h"
#include "src/sparse/storage.h"
#include "src/sparse/values.h"

namespace ozr::sparse {
namespace {

// Where a handle would store an element: an entry of a line, and a place in that entry. A list of entries is
// ordered by rows.
struct element_place {
  std::int64_t line, index, place;
  auto operator<=>(const element_place&) const = default;
};

template <class I>
class named_elements {
 public:
  named_elements(const handle<I>& matrix, I count, const I* rows, const I* columns)
      : matrix_(matrix), rows_(rows), columns_(columns), order_(count), is_pending_(count) {}
  explicit operator bool() const { return order_ && is_pending_; }

  // Of an element that is named again, the last one counts.
  void sort() {
    const auto number_and_place = [&](I number) { return std::pair(place_of(number), number); };
    std::iota(order_.begin(), order_.end(), I{0});
    if (!std::ranges::is_sorted(order_, {}, number_and_place))
      std::ranges::sort(order_, {}, number_and_place);
    for (std::int64_t k = 0; k < order_.size(); ++k) {
      if (count_ > 0 && place_at(count_ - 1) == place_of(order_[k])) --count_;
      order_[count_++] = order_[k];
    }
    std::fill_n(is_pending_.data(), count_, false);
  }

  // Calls visit(position, place, number, is_pending) for every stored element that is named.
  template <class Visit>
  void visit_stored(const Visit& visit) const {
    if (matrix_.format == storage_format::coo) {
      const auto& list = *reinterpret_cast<const coo_storage<I>*>(matrix_.storage);
      const std::int64_t base = list.index_base;
      for (std::int64_t p = 0; p < list.nnz; ++p) {
        const element_place entry = {list.row_index[p] - base, list.col_index[p] - base, 0};
        const std::int64_t k = first_from(entry, 0, count_);
        if (k < count_ && place_at(k) == entry) visit(p, 0, order_[k], is_pending_[k]);
      }
      return;
    }
    const row_view<I> lines(matrix_);
    for (std::int64_t first = 0, end = 0; first < count_; first = end) {
      const std::int64_t line = place_at(first).line;
      while (end < count_ && place_at(end).line == line) ++end;
      if (line < 0 || line >= lines.lines) continue;
      // The elements k - 1 and k stand around the entries for which nothing is looked up. Where the line is sorted,
      // too, each entry finds its element next to that of the one before.
      std::int64_t k = first, below = -1, above = place_at(first).index;
      for (std::int64_t p = lines.begin(line), last = lines.end(line); p < last; ++p) {
        const std::int64_t index = lines.column(p);
        if (below < index && index < above) continue;
        if (index != above) k = first_from({line, index, 0}, first, end);
        for (; k < end && place_at(k).index == index; ++k)
          visit(p, place_at(k).place, order_[k], is_pending_[k]);
        below = k > first ? place_at(k - 1).index : -1;
        above = k < end ? place_at(k).index : std::numeric_limits<std::int64_t>::max();
      }
    }
  }

  bool are_all_pending() const {
    return std::all_of(is_pending_.data(), is_pending_.data() + count_, [](bool found) { return found; });
  }

 private:
  element_place place_of(I number) const {
    const std::int64_t base = matrix_.index_base, row = rows_[number] - base,
                       column = columns_[number] - base;
    if (matrix_.format == storage_format::csc) return {column, row, 0};
    if (matrix_.format != storage_format::bsr || row < 0 || column < 0) return {row, column, 0};
    const std::int64_t n = matrix_.storage->block_size;
    const block_steps steps(n, matrix_.storage->block_layout != 0);
    return {row / n, column / n, steps.at(row % n, column % n)};
  }
  element_place place_at(std::int64_t k) const { return place_of(order_[k]); }
  std::int64_t first_from(const element_place& place, std::int64_t begin, std::int64_t end) const {
    const I* const order = order_.data();
    return std::ranges::lower_bound(order + begin, order + end, place, {},
                                    [&](I number) { return place_of(number); }) -
           order;
  }

  const handle<I>& matrix_;
  const I *rows_, *columns_;
  workspace<I> order_;
  workspace<bool> is_pending_;
  std::int64_t count_ = 0;
};

template <class T, class I>
status set_values(handle<I>* matrix, I count, const I* rows, const I* columns, const T* values) {
  if (!matrix || (count > 0 && (!rows || !columns || !values))) return status::null_argument;
  if (count < 0 || matrix->elements != code_of<T>) return status::invalid;
  if (!matrix->storage) return status::failed;
  const bool is_list = matrix->format == storage_format::coo;
  T* const stored = static_cast<T*>(is_list ? reinterpret_cast<const coo_storage<I>*>(matrix->storage)->values
                                            : matrix->storage->values);
  const std::int64_t entries =
      is_list ? reinterpret_cast<const coo_storage<I>*>(matrix->storage)->nnz : row_view<I>(*matrix).total();
  if (!stored && entries > 0) return status::failed;

  named_elements<I> named(*matrix, count, rows, columns);
  if (!named) return status::no_memory;
  named.sort();
  named.visit_stored([](std::int64_t, std::int64_t, I, bool& is_pending) { is_pending = true; });
  if (!named.are_all_pending()) return status::invalid;
  const std::int64_t size = is_list ? 1 : row_view<I>(*matrix).entry_size;
  named.visit_stored([&](std::int64_t p, std::int64_t place, I number, bool& is_pending) {
    const T value = std::exchange(is_pending, false) ? values[number] : T{};
    stored[p * size + place] = value;
    if (matrix->lent) static_cast<T*>(matrix->lent->values)[matrix->lent->position[p] * size + place] = value;
  });
  renew_values(*matrix);
  for (plan_node<I>* node : matrix->plans) {
    for (; node; node = node->next) node->drop_functions();
  }
  return status::success;
}

}  // namespace
}  // namespace ozr::sparse

#define OZR_EXPORT(p, T, w, I)                                                                    \
  int ozr_sparse_##p##_set_values_##w(ozr_sparse_matrix_##w* matrix, I count, const I* rows,      \
                                      const I* columns, const T* values) {                        \
    return static_cast<int>(ozr::sparse::set_values<T, I>(matrix, count, rows, columns, values)); \
  }
OZR_FOR_ALL_SPARSE(OZR_EXPORT)
