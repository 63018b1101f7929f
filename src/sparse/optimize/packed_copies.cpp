// Slices and slabs are sparse results, too: one pass counts what each group of rows needs, another one fills
// it in. The choice between them goes by how long the announced products take with each, the copy included.
#include "src/sparse/optimize/packed_copies.h"

#include <algorithm>
#include <limits>
#include <utility>

#include "common/element.h"
#include "src/sparse/optimize/worth.h"
#include "src/sparse/row_loop.h"
#include "src/sparse/storage.h"
#include "src/sparse/two_pass.h"

namespace ozr::sparse {
namespace {

// The matrix to copy. Copies hold plain values, whatever the storage has.
template <class T, class I>
struct source {
  operand<T, I> rows;
  bool conjugated;

  std::int64_t groups() const { return (rows.lines + packed_height - 1) / packed_height; }
  range rows_of(std::int64_t group) const {
    return {group * packed_height, std::min((group + 1) * packed_height, rows.lines)};
  }
  T value(std::int64_t position) const {
    return conjugated ? conjugate(rows.values[position]) : rows.values[position];
  }
  std::int64_t width_of(std::int64_t group) const {
    const range own = rows_of(group);
    std::int64_t width = 0;
    for (std::int64_t row = own.begin; row < own.end; ++row) width = std::max(width, rows.length(row));
    return width;
  }
  std::int64_t longest_group() const {
    std::int64_t longest = 0;
    for (std::int64_t group = 0; group < groups(); ++group) {
      const range own = rows_of(group);
      longest = std::max(longest, rows.end(own.end - 1) - rows.begin(own.begin));
    }
    return longest;
  }
};

template <class T, class I>
void pack_slices(const source<T, I>& from, const range& groups, const sparse_result<T, I>& to) {
  for (std::int64_t group = groups.begin; group < groups.end; ++group) {
    const range own = from.rows_of(group);
    if (to.pass == result_pass::count) {
      const std::int64_t entries = from.width_of(group) * packed_height;
      to.row_start[group + 1] = fits<I>(entries) ? static_cast<I>(entries) : std::numeric_limits<I>::max();
      continue;
    }
    const std::int64_t first = to.row_start[group], last = to.row_start[group + 1];
    std::fill(to.col_index + first, to.col_index + last, I{0});
    std::fill(to.values + first, to.values + last, T(0));
    for (std::int64_t row = own.begin; row < own.end; ++row) {
      std::int64_t place = first + row - own.begin;
      for (std::int64_t p = from.rows.begin(row), end = from.rows.end(row); p < end;
           ++p, place += packed_height) {
        to.col_index[place] = static_cast<I>(from.rows.column(p));
        to.values[place] = from.value(p);
      }
    }
  }
}

// Where a diagonal stands in an ascending list, or would stand. Neighbouring entries are mostly
// neighbours there.
template <class I>
std::int64_t place_of(I diagonal, const I* list, std::int64_t length, std::int64_t guess) {
  if (guess < length && list[guess] == diagonal) return guess;
  return std::lower_bound(list, list + length, diagonal) - list;
}

// The diagonals of a group in ascending order, each as its column in the group's first row. Returns
// their number, or one above `most` when there are too many.
template <class T, class I>
std::int64_t find_diagonals(const source<T, I>& from, std::int64_t group, I* found,
                            std::int64_t most = std::numeric_limits<std::int64_t>::max()) {
  const range own = from.rows_of(group);
  std::int64_t known = 0;
  for (std::int64_t row = own.begin; row < own.end; ++row) {
    if (from.rows.length(row) > most) return most + 1;
    std::int64_t count = known, next = 0;
    for (std::int64_t p = from.rows.begin(row), end = from.rows.end(row); p < end; ++p) {
      const I diagonal = static_cast<I>(from.rows.column(p) - (row - own.begin));
      next = place_of(diagonal, found, known, next);
      if (next < known && found[next] == diagonal)
        ++next;
      else
        found[count++] = diagonal;
    }
    if (count == known) continue;  // the rule where neighbouring rows are alike
    // One long row may have left many.
    I* const added = found + known;
    std::sort(added, found + count);
    known = std::unique(added, found + count) - found;
    std::inplace_merge(found, added, found + known);
    if (known > most) break;
  }
  return known;
}

// The marks are room for the diagonals of a group. Those of a copy that only gets new values are there.
template <class T, class I>
void pack_slabs(const source<T, I>& from, const range& groups, const sparse_result<T, I>& to) {
  for (std::int64_t group = groups.begin; group < groups.end; ++group) {
    const bool are_known = to.pass == result_pass::values;
    const I* const found = are_known ? to.col_index + to.row_start[group] : to.marks;
    const std::int64_t count =
        are_known ? to.row_start[group + 1] - to.row_start[group] : find_diagonals(from, group, to.marks);
    if (to.pass == result_pass::count) {
      to.row_start[group + 1] = static_cast<I>(count);
      continue;
    }
    const std::int64_t first = to.row_start[group];
    if (!are_known) std::copy_n(found, count, to.col_index + first);
    T* const values = to.values + first * packed_height;
    std::fill_n(values, count * packed_height, T(0));
    const range own = from.rows_of(group);
    for (std::int64_t row = own.begin; row < own.end; ++row) {
      const std::int64_t lane = row - own.begin;
      std::int64_t place = -1;
      for (std::int64_t p = from.rows.begin(row), end = from.rows.end(row); p < end; ++p) {
        place = place_of(static_cast<I>(from.rows.column(p) - lane), found, count, place + 1);
        values[place * packed_height + lane] += from.value(p);
      }
    }
  }
}

// One way to pack: how much a group's index stands for, and who fills a range of groups.
template <class T, class I>
struct packing {
  std::int64_t entry_size;
  void (*fill)(const source<T, I>&, const range&, const sparse_result<T, I>&);

  status run(const result_request& request, const source<T, I>& from, line_arrays<I, T>& arrays) const {
    const std::int64_t parts = result_parts(from.groups(), 16 * element_time<T>(from.rows));
    const std::int64_t room = from.longest_group();
    const workspace<I> scratch(parts * room);
    if (!scratch) return status::no_memory;
    return run_two_pass(request, parts, from.groups(), 0, entry_size, arrays,
                        [&](std::int64_t part, const range& groups, sparse_result<T, I> to) {
                          to.marks = scratch.data() + part * room;
                          fill(from, groups, to);
                        });
  }
};
template <class T, class I>
constexpr packing<T, I> slices = {1, pack_slices<T, I>};
template <class T, class I>
constexpr packing<T, I> slabs = {packed_height, pack_slabs<T, I>};

enum class choice { rows, slices, slabs };

// How long one thread takes for the entries of slices, and for the diagonals of slabs. Both are measured in tenths of an
// entry that is read in its row.
template <class T>
work_time slice_time(std::int64_t entries) {
  constexpr std::int64_t tenths[] = {8, 9, 5, 7};
  return lines_time<T>(0, entries * tenths[type_index<T>] / 10);
}
template <class T>
work_time slab_time(std::int64_t diagonals) {
  constexpr std::int64_t tenths[] = {30, 40, 30, 50};
  return lines_time<T>(0, diagonals * tenths[type_index<T>] / 10);
}

// What some groups take as parts of the rows that they are, of slices and of slabs.
struct sampled_times {
  work_time by_rows{}, by_slices{}, by_slabs{};
};
template <class T, class I>
sampled_times look_at_groups(const source<T, I>& from) {
  constexpr std::int64_t most_samples = 8, groups_per_sample = 32;
  const std::int64_t samples = std::min(most_samples, from.groups() / groups_per_sample + 1);
  const workspace<I> found(from.longest_group());
  sampled_times times;
  for (std::int64_t sample = 0; found && sample < samples; ++sample) {
    const std::int64_t group = (2 * sample + 1) * from.groups() / (2 * samples);
    const range own = from.rows_of(group);
    const std::int64_t entries = from.rows.end(own.end - 1) - from.rows.begin(own.begin);
    times.by_rows += lines_time<T>(own.size(), entries);
    times.by_slices += slice_time<T>(from.width_of(group) * packed_height);
    // Few entries of neighbouring rows lie on common diagonals as a rule, which the first rows of a group show.
    const std::int64_t most = entries / 2, diagonals = find_diagonals(from, group, found.data(), most);
    times.by_slabs += slab_time<T>(diagonals > most ? entries : diagonals);
  }
  return times;
}

// Reading the rows as they are costs more where their ends can't be foreseen: there are more of them than the
// processor remembers, and they differ in length.
template <class T, class I>
work_time row_time(const source<T, I>& from) {
  constexpr std::int64_t remembered_rows = 16384, guess_cost = 20;  // in real entries, whatever the type
  const std::int64_t rows = from.rows.lines;
  std::int64_t changes = 0;
  for (std::int64_t row = 1; row < rows && rows > remembered_rows * thread_budget(); ++row)
    changes += from.rows.length(row) != from.rows.length(row - 1);
  return lines_time<T>(rows, from.rows.total()) + lines_time(0, guess_cost * changes);
}

// Weighs what announced products take as they are against what they take with a copy.
template <class T>
struct balance {
  // `stored` is what a product takes that needs none of these lines, and `making_lines` how long it takes to make them.
  template <class I>
  balance(const operand<T, I>& rows, std::int64_t expected_calls, work_time stored, work_time making_lines)
      : expected_calls(static_cast<double>(expected_calls)), by_rows(element_time<T>(rows)), stored(stored) {
    // Threads only help to find diagonals: the rest is new memory.
    constexpr work_time mapping{150};  // of memory that the process hasn't had before
    slicing = making_lines + mapping + 3 * by_rows;
    finding_diagonals = making_lines + mapping + shared_time(9 * by_rows);
    now = shared_time(by_rows);
    // Threads that share a product wait for memory, too, which no copy changes.
    least_gain = now < by_rows ? 1.4 : 1.1;
  }
  work_time saved(work_time by_copy, work_time making) const {
    return expected_calls * (now - least_gain * shared_time(by_copy)) - least_gain * making;
  }
  work_time saved_by_slices(work_time by_copy) const { return saved(wait * by_copy, slicing); }

  double expected_calls, least_gain, wait = 1;
  work_time by_rows, stored, now, slicing, finding_diagonals;
};

// Leaves the counts of the way that was chosen.
template <class T, class I>
choice choose(const source<T, I>& from, balance<T>& products, line_arrays<I, T>& sliced,
              line_arrays<I, T>& slabbed) {
  constexpr work_time nothing{};
  const work_time by_rows = products.by_rows, finding_diagonals = products.finding_diagonals;
  if (from.rows.lines == 0 ||
      products.saved(by_rows / 4, std::min(products.slicing, finding_diagonals)) <= nothing)
    return choice::rows;

  const sampled_times sample = look_at_groups(from);
  const double slab_share = sample.by_slabs / sample.by_rows;
  // Real elements of x that lie anywhere come no faster for slices than for rows.
  constexpr std::int64_t first_cache = 32768;
  if (!is_complex<T> && slab_share > 1 && from.rows.width * std::int64_t{sizeof(T)} > first_cache)
    products.wait = 1.5;
  products.now = std::min(shared_time(row_time(from)), products.stored);
  const work_time by_slabs = products.saved(slab_share * by_rows, finding_diagonals),
                  by_slices = products.saved_by_slices(sample.by_slices / sample.by_rows * by_rows);

  constexpr result_request counts = decode_stage(OZR_SPARSE_COUNT, false);
  if (by_slabs > std::max(by_slices, nothing) && slabs<T, I>.run(counts, from, slabbed) == status::success &&
      products.saved(slab_time<T>(slabbed.row_start[from.groups()]), finding_diagonals) > nothing)
    return choice::slabs;
  if (by_slices > nothing && slices<T, I>.run(counts, from, sliced) == status::success &&
      products.saved_by_slices(slice_time<T>(sliced.row_start[from.groups()])) > nothing)
    return choice::slices;
  return choice::rows;
}

// How many entries slices of the transposed matrix would have, or what no products make up for.
template <class T, class I>
std::int64_t transposed_slots(const operand<T, I>& stored) {
  const workspace<I> lengths = workspace<I>::zeroed(stored.width);
  if (!lengths) return std::numeric_limits<std::int64_t>::max();
  for (std::int64_t p = stored.begin(0), last = p + stored.total(); p < last; ++p)
    ++lengths[stored.column(p)];
  std::int64_t slots = 0;
  for (const I* first = lengths.begin(); first != lengths.end();) {
    const I* const last = first + std::min(packed_height, lengths.end() - first);
    slots += packed_height * *std::max_element(first, last);
    first = last;
  }
  return slots;
}

// A copy that has lost its values keeps its places for the new ones.
template <class T, class I>
status keep_copy(const source<T, I>& from, const packing<T, I>& how, line_arrays<I, T>& arrays,
                 packed_copy<I>*& place) {
  if (place && place->values) return status::success;
  record_owner<packed_copy<I>> copy(std::exchange(place, nullptr));
  std::int32_t stage = arrays.row_start ? OZR_SPARSE_FINISH : OZR_SPARSE_WHOLE;
  const bool has_places = static_cast<bool>(copy);
  if (has_places) {
    arrays.row_start = workspace<I>::of_owner(std::exchange(copy->start, nullptr));
    arrays.col_index = workspace<I>::of_owner(std::exchange(copy->index, nullptr));
    stage = OZR_SPARSE_FINISH;
  } else if (!(copy = new_record<packed_copy<I>>())) {
    return status::no_memory;
  }
  const status done = how.run(decode_stage(stage, has_places), from, arrays);
  if (done != status::success) return done;
  copy->count = static_cast<I>(from.groups());
  copy->height = static_cast<I>(how.entry_size == 1 ? packed_height : from.rows.lines % packed_height);
  copy->start = arrays.row_start.release_to_owner();
  copy->index = arrays.col_index.release_to_owner();
  copy->values = arrays.values.release_to_owner();
  place = copy.release();
  return status::success;
}

// The function that a plan gets.
template <template <class, class> class Product, class T, class I, packed_copy<I>* analysis_block<I>::*Copy>
status multiply(const handle<I>& matrix, const plan_node<I>& plan, const dense_product<T, I>& p) {
  const storage<I>* const from = plan.op == operation::plain ? matrix.storage : matrix.transposed_storage;
  if (!from || !from->analysis || !(from->analysis->*Copy)) return status::failed;
  const packed_copy<I>& copy = *(from->analysis->*Copy);
  const Product<T, I> product = {{from->rows, from->columns, copy.start, copy.index,
                                  static_cast<const T*>(copy.values), plan.op == operation::conj_transposed,
                                  p.alpha, p.in, p.beta, p.out}};
  const std::int64_t size = copy.start[copy.count];
  const work_time work = Copy == &analysis_block<I>::slab_copy ? slab_time<T>(size) : slice_time<T>(size);
  for_row_ranges(copy.count, work,
                 [&](std::int64_t begin, std::int64_t end) { core::run(product, begin, end); });
  return status::success;
}

}  // namespace

template <class T, class I>
bool suits_transposed_copies(const operand<T, I>& stored, I expected_calls, work_time transposing) {
  line_arrays<I, T> sliced, slabbed;
  balance<T> products(stored, expected_calls, element_time<T>(stored), transposing);
  const choice chosen = choose(source<T, I>{stored, false}, products, sliced, slabbed);
  // Diagonals stay such. But rows of one length may have columns of many.
  return chosen == choice::slices
             ? products.saved_by_slices(slice_time<T>(transposed_slots(stored))) > work_time{}
             : chosen == choice::slabs;
}

template <class T, class I>
status pack(storage<I>& of, const operand<T, I>& rows, bool conjugated, I expected_calls, work_time stored,
            bool may_use_slabs, prepared_product<T, I>*& function) {
  constexpr I asks_for_slices = 199, asks_for_slabs = 299;
  constexpr auto with_slices = multiply<sliced_product, T, I, &analysis_block<I>::sliced_copy>;
  constexpr auto with_slabs = multiply<slab_product, T, I, &analysis_block<I>::slab_copy>;
  const source<T, I> from = {rows, conjugated};
  line_arrays<I, T> sliced, slabbed;
  balance<T> products(rows, expected_calls, stored, work_time{});
  prepared_product<T, I>* const before = std::exchange(function, nullptr);
  const choice chosen = expected_calls == asks_for_slices || before == with_slices ? choice::slices
                        : expected_calls == asks_for_slabs || before == with_slabs ? choice::slabs
                        : before                                                   ? choice::rows
                                 : choose(from, products, sliced, slabbed);
  if (chosen == choice::rows || (chosen == choice::slabs && !may_use_slabs)) return status::success;
  if (!ensure_analysis_block(of)) return status::no_memory;
  if (chosen == choice::slices) {
    const status done = keep_copy(from, slices<T, I>, sliced, of.analysis->sliced_copy);
    if (done == status::success) function = with_slices;
    return done;
  }
  if (rows.lines < packed_height || rows.width < packed_height) return status::failed;
  const status done = keep_copy(from, slabs<T, I>, slabbed, of.analysis->slab_copy);
  if (done == status::success) function = with_slabs;
  return done;
}

#define OZR_INSTANTIATE(p, T, w, I)                                          \
  template bool suits_transposed_copies(const operand<T, I>&, I, work_time); \
  template status pack(storage<I>&, const operand<T, I>&, bool, I, work_time, bool, prepared_product<T, I>*&);
OZR_FOR_ALL_SPARSE(OZR_INSTANTIATE)

}  // namespace ozr::sparse
