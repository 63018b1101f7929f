// The panels of a factor in the core's store, and their way into the caller's windows. The first failure of a
// service is thrown, so nothing is computed from a window that wasn't filled, and no later panel is written.
#pragma once

#include <algorithm>
#include <cstdint>
#include <numeric>
#include <span>

#include "common/core/panel_store.h"
#include "common/workspace.h"
#include "src/tembrix/ooc/arguments.h"

namespace ozr::tembrix {

// Moves panels between the core's store and the caller's windows, and turns a status that is
// neither 0 nor harmless into a thrown store_failure. Three walks use it, each in its own order:
// the sequential one reads back tails and writes whole targets; the one by branches calls
// set_branch, then read_beside_branch, then find_target and find_tail; the solve calls begin_solve
// once and then fetch for one supernode after another. The places answered are addresses in the
// windows, so they hold until the store fills that part again.
struct store_failure {
  std::int64_t status;
};

enum class sweep_direction { forward, backward };

template <class T, class Int>
class stored_panels {
 public:
  // Where the last rows of a supernode's row list and panels begin in the windows.
  struct places {
    Int* rows = nullptr;
    T *lower = nullptr, *upper = nullptr;
    // Of use for tails; panel_at ignores them and takes the leading dimension from the shape.
    std::int64_t lower_ld = 0, upper_ld = 0;
  };

  // kinds_ is the front of all_kinds, without the upper panel where there is none. list_ is 1, 2,
  // 3 and so on, and is handed to the services that place or read runs.
  stored_panels(const ooc_factor<T, Int>& factor, bool has_upper)
      : factor_(factor),
        kinds_(all_kinds, has_upper ? 3 : 2),
        state_(&factor.context->state),
        list_(needed<Int>(std::max<Int>(factor.supernode_count, 0))) {
    std::iota(list_.begin(), list_.end(), Int{1});
  }

  template <class Element>
  Element* array(store_array which) const {
    return static_cast<Element*>(
        core::store_array(static_cast<Int>(which), factor_.context->handle, real_of<T>{}));
  }

  // Without its row list.
  panel_shape<Int> shape(std::int64_t s) const {
    // The tables count from 1. First columns 4 and 7 give a width of 3 and first_row 3;
    // lower_pointer 21 and 29 for columns 4 and 5 give the height 8, the length of one column.
    const std::int64_t first = factor_.supernode_first_column[s - 1],
                       width = factor_.supernode_first_column[s] - first;
    const std::int64_t height = factor_.lower_pointer[first] - factor_.lower_pointer[first - 1];
    return {first, width, first - 1, width, height, nullptr, height, {}};
  }

  panel<T, Int> panel_at(std::int64_t s, const places& at) const {
    panel<T, Int> p{shape(s), at.lower, at.upper, nullptr, nullptr};
    p.row_list = at.rows;
    if (factor_.row_pivots) p.row_pivots = factor_.row_pivots + p.first_row;
    if (factor_.col_pivots) p.col_pivots = factor_.col_pivots + p.first_row;
    return p;
  }

  void read_list(panel_kind kind, std::int64_t s, std::int64_t length, void* to) const {
    read(kind, s, length, length, 1, to);
  }

  // The upper panel starts below the diagonal block, which is written with the lower one, so a
  // panel without rows below has no upper part to write.
  void write(std::int64_t s, const panel<T, Int>& p) const {
    const auto write = [&](panel_kind kind, std::int64_t length, const T* from) {
      checked(services::write_panel, kind, by_address(s), &length, from, &zero);
    };
    write(panel_kind::lower, p.height * p.width, p.diagonal);
    if (p.upper && p.below() > 0) write(panel_kind::upper, p.below() * p.width, p.upper);
  }

  // The sequential schedule names its places itself.
  places at_offsets(std::int64_t of_rows, std::int64_t of_values) const {
    return {factor_.row_window + of_rows, factor_.lower_window + of_values,
            has_upper() ? factor_.upper_window + of_values : nullptr};
  }
  // Packs the last rows of each column, so the leading dimension in the window is `rows`: 5 rows
  // of a panel with 3 columns take 15 values. The tail that was read before is overwritten.
  places read_tail(std::int64_t s, std::int64_t rows) const {
    const panel_shape<Int> p = shape(s);
    places to = at_offsets(factor_.context->updater_index_offset, factor_.context->updater_value_offset);
    to.lower_ld = to.upper_ld = rows;
    read(panel_kind::rows, s, rows, p.height, 1, to.rows);
    read(panel_kind::lower, s, rows, p.height, p.width, to.lower);
    if (has_upper()) read(panel_kind::upper, s, rows, p.below(), p.width, to.upper);
    return to;
  }

  // The branch schedule has the store name them.
  void set_branch(std::span<const Int> nodes, const Int* node_range) const {
    for (const panel_kind kind : kinds_) {
      checked(services::set_branch, kind, by_address(nodes.size()), nodes.data(), node_range,
              factor_.supernode_first_column,
              kind == panel_kind::upper ? factor_.upper_pointer : factor_.lower_pointer, &zero);
    }
  }

  // Reads as many of the wanted supernodes as fit beside the branch in all windows, from the first on.
  supernode_range read_beside_branch(supernode_range wanted) const {
    const Int first = static_cast<Int>(wanted.first);
    Int count = static_cast<Int>(wanted.last - wanted.first + 1);
    const auto place = [&](panel_kind kind, Int asked) {
      Int last = first + count - 1;
      std::int64_t offset = 0, position = 0;
      const Int refused = lettered(services::place_run, kind, &first, factor_.supernode_first_column,
                                   pointer(kind), &last, "F", &offset, &position, &asked, list_.data());
      if (refused != 0) throw store_failure{not_in_window::run_refused};
      // An empty run would keep the caller's loop from ending.
      if (asked < 1) throw store_failure{not_in_window::empty_run};
      count = asked;
      return offset;
    };
    // Ask first, then place: -1 asks how many fit, and the answer of one kind lowers count for the
    // next. If 10 are wanted and the windows have room for 10, 6 and 8, the second round places
    // and reads 6 of each kind.
    for (const panel_kind kind : kinds_) place(kind, -1);
    for (const panel_kind kind : kinds_) {
      const std::int64_t offset = place(kind, count);
      read_run(kind, {first, first + count - 1}, offset);
    }
    return {first, first + count - 1};
  }

  places find_target(std::int64_t s) const {
    using namespace not_in_window;
    const panel_shape<Int> p = shape(s);
    return find(s, p.height, p.below(), {target_rows, target_lower, target_upper});
  }
  // A tail lies below the source's diagonal block, so it has as many rows in the upper panel as in
  // the lower.
  places find_tail(std::int64_t s, std::int64_t rows) const {
    using namespace not_in_window;
    return find(s, rows, rows, {source_rows, source_values, source_values});
  }

  // So do the solves.
  void begin_solve() const {
    for (const panel_kind kind : kinds_)
      checked(services::begin_solve, kind, &factor_.supernode_count, &zero);
  }
  panel<const T, Int> fetch(std::int64_t s, sweep_direction direction, bool with_upper) const {
    const bool forward = direction == sweep_direction::forward;
    places at;
    // with_upper may be true just for a store with an upper panel, as kinds_ has no third kind
    // otherwise.
    for (const panel_kind kind : kinds_.first(with_upper && shape(s).below() > 0 ? 3 : 2)) {
      std::int64_t offset = 0, position = 0;
      Int count = 1;
      const Int found = lettered(services::find_in_sweep, kind, by_address(s), factor_.supernode_first_column,
                                 pointer(kind), &factor_.supernode_count, forward ? "F" : "B", &offset,
                                 &position, &count, list_.data());
      // Not there yet: a run of `count` supernodes is read, in which later calls can find theirs.
      // Backward, s = 8 and a count of 3 read 6 to 8. `offset` is where the run goes, `position`
      // where s begins.
      if (found == 0)
        read_run(kind, forward ? supernode_range{s, s + count - 1} : supernode_range{s - count + 1, s},
                 offset);
      point(at, kind, position);
    }
    return panel_at(s, at).read_only();
  }

 private:
  using services = core::panel_services<Int>;
  // The order counts: kinds_ drops the upper panel by its place at the end, and find picks its
  // status by the same index.
  static constexpr panel_kind all_kinds[] = {panel_kind::rows, panel_kind::lower, panel_kind::upper};
  static constexpr Int zero = 0;

  // A number as the services take it, until the end of the call.
  struct by_address {
    Int value;
    explicit by_address(std::int64_t value) : value(static_cast<Int>(value)) {}
    operator const Int*() const { return &value; }
  };

  static void check(Int status) {
    if (status != 0 && status != core::harmless_status) throw store_failure{status};
  }
  // Every service has the state and the kind in front, and the status behind.
  template <class Service, class... Arguments>
  void checked(Service service, panel_kind kind, const Arguments&... arguments) const {
    Int status = 0;
    service(state_, by_address(static_cast<int>(kind)), arguments..., &status);
    check(status);
  }
  // Those with a direction answer, and take the length of its text last.
  template <class Service, class... Arguments>
  Int lettered(Service service, panel_kind kind, const Arguments&... arguments) const {
    Int answer = 0;
    // The 1 is the length of the letter, passed behind the status as Fortran compilers commonly
    // pass the length of a text.
    checked([&](auto... all) { answer = service(all..., 1); }, kind, arguments...);
    return answer;
  }

  bool has_upper() const { return kinds_.back() == panel_kind::upper; }

  // The row table is indexed by supernode, the two others by column; find depends on the
  // difference.
  const std::int64_t* pointer(panel_kind kind) const {
    if (kind == panel_kind::rows) return factor_.row_index_start;
    return kind == panel_kind::lower ? factor_.lower_pointer : factor_.upper_pointer;
  }

  // Sets one of the places to a position of its window, and answers that address.
  void* point(places& at, panel_kind kind, std::int64_t position) const {
    if (kind == panel_kind::rows) return at.rows = factor_.row_window + (position - 1);
    if (kind == panel_kind::lower) return at.lower = factor_.lower_window + (position - 1);
    return at.upper = factor_.upper_window + (position - 1);
  }

  void read(panel_kind kind, std::int64_t s, std::int64_t rows, std::int64_t ld, std::int64_t columns,
            void* to) const {
    checked(services::read_panel, kind, by_address(s), &rows, &ld, &columns, to, &zero);
  }

  void read_run(panel_kind kind, supernode_range run, std::int64_t offset) const {
    places start;
    checked(services::read_run, kind, &factor_.supernode_count, by_address(run.first), by_address(run.last),
            pointer(kind), factor_.supernode_first_column, point(start, kind, offset), list_.data(), &zero);
  }

  // `missing` has the status for each kind. A panel without rows needs no place.
  places find(std::int64_t s, std::int64_t rows, std::int64_t upper_rows, const int (&missing)[3]) const {
    places at;
    for (std::size_t k = 0; k < kinds_.size(); ++k) {
      const panel_kind kind = kinds_[k];
      const std::int64_t wanted = kind == panel_kind::upper ? upper_rows : rows;
      if (wanted == 0) continue;
      // The end less the wanted rows: a column from 21 to 28 has its next start at 29, so the last
      // 5 begin at 24. The service gets this and ld by address, and what it leaves there is used
      // as the place in the window.
      std::int64_t position =
          pointer(kind)[kind == panel_kind::rows ? s : factor_.supernode_first_column[s - 1]] - wanted;
      std::int64_t ld = wanted;
      Int found = 0;
      checked([&](auto... all) { found = services::find_panel(all...); }, kind, by_address(s),
              by_address(wanted), &position, &ld, &zero);
      // In a sweep, a panel that isn't found gets read; here its absence is an error, for the walk
      // should have brought it in before.
      if (found == 0) throw store_failure{missing[k]};
      point(at, kind, position);
      if (kind == panel_kind::lower) at.lower_ld = ld;
      if (kind == panel_kind::upper) at.upper_ld = ld;
    }
    return at;
  }

  const ooc_factor<T, Int>& factor_;
  std::span<const panel_kind> kinds_;  // those that have windows
  void* state_;
  workspace<Int> list_;
};

}  // namespace ozr::tembrix
