// Tasks are runs of rows. How far one can run ahead of its turn is told by the shortest entry that reaches
// across its first row, so they begin where only long entries do: between the planes of a grid or the
// subtrees of a dissection, anywhere within a colour. Their groups let them follow each other closely.
//
// Long tasks cost less, short ones let more threads in. Several lengths are tried, each in a draft.
//
// A matrix without bands has short entries everywhere. Its rows are renumbered wave by wave, in a last draft
// whose tasks are the pieces of the waves.
#include "src/sparse/optimize/schedule.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <functional>
#include <numeric>

#include "src/sparse/optimize/waves.h"
#include "src/sparse/transpose.h"
#include "src/sparse/two_pass.h"

namespace ozr::sparse {
namespace {

// The fewest rows of a task, in the order of trying. Shorter ones don't make up for handing their rows over.
constexpr std::int64_t task_lengths[] = {8192, 2048, 512};
// From here on threads gain something.
constexpr double shared_width = 2;
// Sweeps of this width wait for memory: shorter tasks needn't be tried.
constexpr double wide_enough = 12;
// How much wider shorter tasks have to be to make up for their cost.
constexpr double least_gain = 1.5;
// A task follows another one by a group or two, and each group costs a look into another thread's cache.
constexpr std::int64_t groups_per_task = 32, shortest_group = 128, longest_group = 1024;
// What a thread could solve in the time that news takes from one processor to another, in rows.
constexpr std::int64_t handover = 256;
// Below this width it is worth a walk over all entries to find the waves.
constexpr double narrow = 4;
// How much wider the waves have to be to make up for moving the vectors to and fro, and for results that come from other
// caches. One thread is soon done with short rows, so these need more.
constexpr double least_gain_of_waves = 3, gain_for_empty_rows = 10;
// Each piece of a wave waits for all pieces of the wave before, so there mustn't be many.
constexpr std::int64_t most_pieces = 32, shortest_piece = 256;

// For each group a list of others. There are no values.
template <class I>
struct link_list : line_arrays<I, float> {
  range of(std::int64_t group) const { return {this->row_start[group], this->row_start[group + 1]}; }

  // Lists what name_links(group, add) names, in ascending order. Of links with the same key only the
  // highest stays. To name them all takes `work`.
  template <class Key, class NameLinks>
  status build(std::int64_t groups, std::int64_t keys, work_time work, const Key& key_of,
               const NameLinks& name_links) {
    const std::int64_t parts = result_parts(groups);
    const result_marks<I> marks(parts, keys);
    if (!marks) return status::no_memory;
    const auto pass = [&](std::int64_t part, const range& own, const sparse_result<float, I>& to) {
      I* const seen = marks.of_part(part);
      for (std::int64_t group = own.begin; group < own.end; ++group) {
        if (to.pass == result_pass::count) {
          const I mark = static_cast<I>(-2 - group);
          I count = 0;
          name_links(group, [&](I other) { count += std::exchange(seen[key_of(other)], mark) != mark; });
          to.row_start[group + 1] = count;
          continue;
        }
        const I first = to.row_start[group];
        I next = first;
        name_links(group, [&](I other) {
          I& place = seen[key_of(other)];
          if (place < first) to.col_index[place = next++] = other;
          to.col_index[place] = std::max(to.col_index[place], other);
        });
        std::sort(to.col_index + first, to.col_index + next);
      }
    };
    return run_two_pass(decode_stage(OZR_SPARSE_PATTERN, false), parts, groups, 0, 1, *this, pass, work);
  }

  status transpose(std::int64_t groups, link_list& result) const {
    const row_view<I> links(groups, groups, 0, this->row_start.data(), this->col_index.data());
    return transpose_arrays<I, float>(links, nullptr, false, repeated_entries::in_stored_order, 1, result);
  }
};

// A schedule in the making.
template <class I>
struct draft {
  std::int64_t tasks = 0, groups = 0;
  workspace<I> task_group_start, group_row_start, group_task;
  link_list<I> pred;
  workspace<I> row_place, place_row;  // without memory while the rows keep their numbers
  double width = 1;                   // the work, over the time that it takes any number of threads
};

// Tells of each row whether no entry shorter than `length` connects a row before it with the row or a
// later one. Each piece first looks at its own rows alone, then hears how far those of the others reach.
template <class I>
status find_gaps(const triangle_pattern<I>& entries, std::int64_t rows, std::int64_t length, bool* is_gap) {
  const work_time walk = 2 * lines_time(rows, 0);
  const std::int64_t pieces = is_worth_threads(walk) ? threads_worth(walk, thread_budget()) : 1;
  const workspace<range> reaches(pieces);
  if (!reaches) return status::no_memory;
  parallel_run(pieces, [&](std::int64_t piece) {
    const range own = share(piece, pieces, rows);
    range reach = {rows, -1};  // the lowest and the highest row
    for (std::int64_t row = own.begin; row < own.end; ++row) {
      is_gap[row] = reach.end < row;
      std::int64_t p = entries.end(row);
      while (p > entries.begin(row) && entries.column(p - 1) >= std::min(row + length, rows)) --p;
      if (p > entries.begin(row)) reach.end = std::max(reach.end, entries.column(p - 1));
    }
    for (std::int64_t row = own.end; row-- > own.begin;) {
      // The processor can't foresee where the short entries begin.
      for (std::int64_t p = entries.begin(row), end = entries.end(row); p < end; ++p) {
        const std::int64_t column = entries.column(p);
        reach.begin = std::min(reach.begin, column > row - length ? column : rows);
      }
      is_gap[row] &= reach.begin >= row;
    }
    reaches[piece] = reach;
  });
  for (std::int64_t piece = 0; piece < pieces; ++piece) {
    const auto [lowest, highest] = reaches[piece];
    const range own = share(piece, pieces, rows);
    if (highest >= own.end) std::fill(is_gap + own.end, is_gap + highest + 1, false);
    if (lowest < own.begin) std::fill(is_gap + lowest + 1, is_gap + own.begin, false);
  }
  return status::success;
}

template <class I>
bool make_room(std::int64_t most_tasks, std::int64_t most_groups, draft<I>& made) {
  made.task_group_start = workspace<I>(most_tasks + 1);
  made.group_row_start = workspace<I>(most_groups + 1);
  made.group_task = workspace<I>(most_groups);
  return made.task_group_start && made.group_row_start && made.group_task;
}

// Puts the next rows into a task, in groups of `step` rows.
template <class I>
void add_task(const range& rows, std::int64_t step, draft<I>& made) {
  made.task_group_start[made.tasks] = static_cast<I>(made.groups);
  for (std::int64_t row = rows.begin; row < rows.end; row += step, ++made.groups) {
    made.group_row_start[made.groups] = static_cast<I>(row);
    made.group_task[made.groups] = static_cast<I>(made.tasks);
  }
  made.task_group_start[++made.tasks] = static_cast<I>(made.groups);
  made.group_row_start[made.groups] = static_cast<I>(rows.end);
}

// Tasks of `length` rows at least begin at gaps.
template <class I>
status cut_groups(const bool* is_gap, std::int64_t rows, std::int64_t length, draft<I>& made) {
  const std::int64_t most_tasks = rows / length + 1;
  if (!make_room(most_tasks, rows / shortest_group + most_tasks, made)) return status::no_memory;
  for (std::int64_t begin = 0, end; begin < rows; begin = end) {
    end = std::find(is_gap + std::min(begin + length, rows), is_gap + rows, true) - is_gap;
    const std::int64_t step = std::clamp((end - begin) / groups_per_task, shortest_group, longest_group) /
                              packed_height * packed_height;
    add_task({begin, end}, step, made);
  }
  return status::success;
}

// The groups of other tasks in which the entries of each group have their columns.
template <class I>
status link_groups(const triangle_pattern<I>& entries, const draft<I>& made, link_list<I>& links) {
  const I* const start = made.group_row_start.data();
  const std::int64_t rows = start[made.groups];
  const workspace<I> group_of(rows);
  if (!group_of) return status::no_memory;
  for_row_ranges(made.groups, transfer_time<I>(rows), [&](std::int64_t begin, std::int64_t end) {
    for (std::int64_t group = begin; group < end; ++group)
      std::fill(group_of.data() + start[group], group_of.data() + start[group + 1], static_cast<I>(group));
  });
  return links.build(
      made.groups, made.groups, 8 * lines_time(rows, 0), std::identity(),
      [&](std::int64_t group, const auto& add) {
        const I task = made.group_task[group];
        const range own = {start[made.task_group_start[task]], start[made.task_group_start[task + 1]]};
        for (std::int64_t row = start[group]; row < start[group + 1]; ++row) {
          for (std::int64_t p = entries.begin(row), end = entries.end(row); p < end; ++p) {
            const std::int64_t column = entries.column(p);
            if (column < own.begin || (column >= own.end && column < rows)) add(group_of[column]);
          }
        }
      });
}

// Of the groups of one task that are linked to a later group, the last one stands for all: it is done last on
// the way down, and begins first on the way up.
template <class I>
status keep_last_link_per_task(const link_list<I>& links, draft<I>& made) {
  link_list<I> mirrored;
  const status transposed = links.transpose(made.groups, mirrored);
  if (transposed != status::success) return transposed;
  const auto task_of = [&](I group) { return made.group_task[group]; };
  return made.pred.build(made.groups, made.tasks, work_time{}, task_of,
                         [&](std::int64_t group, const auto& add) {
                           for (const link_list<I>* list : {&links, &std::as_const(mirrored)}) {
                             const range own = list->of(group);
                             for (std::int64_t p = own.begin; p < own.end && list->col_index[p] < group; ++p)
                               add(list->col_index[p]);
                           }
                         });
}

// Plays a sweep through, with a thread for each task. Time counts in rows.
template <class I>
status estimate_width(draft<I>& made) {
  const workspace<std::int64_t> finish(made.groups);
  if (!finish) return status::no_memory;
  for (std::int64_t group = 0; group < made.groups; ++group) {
    const bool opens_task = group == made.task_group_start[made.group_task[group]];
    std::int64_t start = opens_task ? 0 : finish[group - 1];
    const range awaited = made.pred.of(group);
    for (std::int64_t p = awaited.begin; p < awaited.end; ++p)
      start = std::max(start, finish[made.pred.col_index[p]] + handover);
    finish[group] = start + made.group_row_start[group + 1] - made.group_row_start[group];
  }
  made.width = static_cast<double>(made.group_row_start[made.groups]) /
               static_cast<double>(*std::ranges::max_element(finish));
  return status::success;
}

// How wide the tasks would be if none waited for another one: the longest is one thread's.
template <class I>
double greatest_width(const draft<I>& made) {
  std::int64_t longest = 0;
  for (std::int64_t task = 0; task < made.tasks; ++task) {
    const I* const groups = made.task_group_start.data() + task;
    longest =
        std::max<std::int64_t>(longest, made.group_row_start[groups[1]] - made.group_row_start[groups[0]]);
  }
  return static_cast<double>(made.group_row_start[made.groups]) / static_cast<double>(longest);
}

template <class I>
status link_tasks(const triangle_pattern<I>& entries, draft<I>& made) {
  if (made.tasks == 1) {  // no links, so the entries needn't be read
    return made.pred.build(made.groups, 1, work_time{}, std::identity(), [](std::int64_t, const auto&) {});
  }
  link_list<I> links;
  status done = link_groups(entries, made, links);
  if (done == status::success) done = keep_last_link_per_task(links, made);
  return done == status::success ? estimate_width(made) : done;
}

// A power of two: that comes out even on most numbers of threads.
std::int64_t pieces_of(const range& wave) {
  return std::bit_floor<std::uint64_t>(
      std::clamp<std::int64_t>(wave.size() / shortest_piece, 1, most_pieces));
}

// Every piece of a wave is a task of one group. Waves of a single piece that follow each other make one task.
template <class I>
status make_draft_of_waves(const row_waves<I>& waves, std::int64_t rows, draft<I>& made) {
  const std::int64_t most_tasks = 2 * (rows / shortest_piece) + 1;
  const workspace<range> awaited(most_tasks);
  if (!awaited || !make_room(most_tasks, most_tasks, made)) return status::no_memory;
  range before;
  for (std::int64_t wave = 0; wave < waves.count();) {
    range own = waves.places(wave++);
    const std::int64_t pieces = pieces_of(own), first = made.groups;
    while (pieces == 1 && wave < waves.count() && pieces_of(waves.places(wave)) == 1)
      own.end = waves.places(wave++).end;
    for (std::int64_t piece = 0; piece < pieces; ++piece) {
      const range cut = share(piece, pieces, own.size());
      awaited[made.groups] = before;
      add_task({own.begin + cut.begin, own.begin + cut.end}, cut.size(), made);
    }
    before = {first, made.groups};
  }
  const status linked = made.pred.build(
      made.groups, made.groups, work_time{}, std::identity(), [&](std::int64_t group, const auto& add) {
        for (std::int64_t other = awaited[group].begin; other < awaited[group].end; ++other)
          add(static_cast<I>(other));
      });
  return linked == status::success ? estimate_width(made) : linked;
}

template <class I>
status try_waves(const triangle_pattern<I>& entries, std::int64_t rows, draft<I>& best) {
  const double shortness = lines_time(rows, 0) / lines_time(rows, entries.entries(rows));
  const double least_width = std::max(least_gain_of_waves, gain_for_empty_rows * shortness) * best.width;
  row_waves<I> waves;
  // Pieces are handed over where a wave has two at least.
  status done = waves.find(entries, rows, std::min(2 * shortest_piece, handover + shortest_piece),
                           std::llround(static_cast<double>(rows) / least_width) + handover);
  if (done != status::success) return done == status::unsupported ? status::success : done;
  draft<I> tried;
  done = make_draft_of_waves(waves, rows, tried);
  if (done != status::success || tried.width <= least_width) return done;
  tried.row_place = workspace<I>(rows);
  tried.place_row = workspace<I>(rows);
  if (!tried.row_place || !tried.place_row ||
      !waves.renumber(entries, tried.group_row_start.data(), tried.groups, tried.row_place.data(),
                      tried.place_row.data())) {
    return status::no_memory;
  }
  best = std::move(tried);
  return status::success;
}

// Lists the tasks wave by wave: each waits for tasks of earlier waves alone.
template <class I>
bool order_tasks(const draft<I>& made, I* list) {
  const workspace<I> wave(made.tasks);
  if (!wave) return false;
  for (std::int64_t task = 0; task < made.tasks; ++task) {
    wave[task] = 0;
    const I* const start = made.pred.row_start.data();
    for (I p = start[made.task_group_start[task]]; p < start[made.task_group_start[task + 1]]; ++p)
      wave[task] = std::max<I>(wave[task], wave[made.group_task[made.pred.col_index[p]]] + 1);
  }
  std::iota(list, list + made.tasks, I{0});
  std::ranges::sort(list, list + made.tasks, {}, [&](I task) { return std::pair(wave[task], task); });
  return true;
}

// The width is an average, and threads that wait hold a task, too. Below `shared_width` they lose more than they gain,
// and so they do where they save less than it takes to start them.
template <class I>
std::int64_t threads_for(const draft<I>& made) {
  const double saved = static_cast<double>(made.group_row_start[made.groups]) * (1 - 1 / made.width);
  return made.width < shared_width || saved < least_saved_rows
             ? 1
             : std::min<std::int64_t>(made.tasks, std::llround(2 * made.width));
}

// Several arrays in one block.
template <class I>
class joined_arrays {
 public:
  explicit joined_arrays(std::int64_t size) : block_(size), next_(block_.data()) {}
  explicit operator bool() const { return static_cast<bool>(block_); }
  I* add(std::int64_t count) { return std::exchange(next_, next_ + count); }
  I* add(const I* from, std::int64_t count) {
    I* const place = add(count);
    std::copy_n(from, count, place);
    return place;
  }
  I* release_to_owner() { return block_.release_to_owner(); }

 private:
  workspace<I> block_;
  I* next_;
};

template <class I>
status keep_draft(const draft<I>& from, record_owner<solve_schedule<I>>& result) {
  const std::int64_t groups = from.groups, tasks = from.tasks, links = from.pred.row_start[groups];
  link_list<I> succ;
  const status transposed = from.pred.transpose(groups, succ);
  if (transposed != status::success) return transposed;
  record_owner<solve_schedule<I>> made = new_record<solve_schedule<I>>();
  const std::int64_t places = from.row_place.size();
  joined_arrays<I> arrays(2 * places + groups + 4 * (groups + 1) + 2 * tasks + 1 + 2 * links);
  if (!made || !arrays) return status::no_memory;
  solve_schedule<I>& s = *made;
  s.group_count = static_cast<I>(groups);
  s.task_count = static_cast<I>(tasks);
  s.threads = static_cast<I>(threads_for(from));
  if (from.row_place) {
    s.row_place = arrays.add(from.row_place.data(), places);
    s.place_row = arrays.add(from.place_row.data(), places);
  }
  s.group_row_start = arrays.add(from.group_row_start.data(), groups + 1);
  s.group_first_slice = arrays.add(groups + 1);
  s.group_first_slice[0] = 0;
  for (std::int64_t group = 0; group < groups; ++group) {
    const std::int64_t rows = s.group_row_start[group + 1] - s.group_row_start[group];
    s.group_first_slice[group + 1] =
        static_cast<I>(s.group_first_slice[group] + (rows + packed_height - 1) / packed_height);
  }
  s.task_group_start = arrays.add(from.task_group_start.data(), tasks + 1);
  s.task_list = arrays.add(tasks);
  if (!order_tasks(from, s.task_list)) return status::no_memory;
  s.pred_start = arrays.add(from.pred.row_start.data(), groups + 1);
  s.pred_list = arrays.add(from.pred.col_index.data(), links);
  s.succ_start = arrays.add(succ.row_start.data(), groups + 1);
  s.succ_list = arrays.add(succ.col_index.data(), links);
  s.group_done = arrays.add(groups);
  std::fill_n(s.group_done, groups, I{0});
  s.arrays = arrays.release_to_owner();
  result = std::move(made);
  return status::success;
}

}  // namespace

template <class I>
status make_schedule(const triangle_pattern<I>& entries, std::int64_t rows, bool may_renumber,
                     record_owner<solve_schedule<I>>& result) {
  const workspace<bool> is_gap(rows);
  if (!is_gap) return status::no_memory;
  draft<I> best;
  status done = cut_groups(is_gap.data(), rows, rows, best);
  if (done == status::success) done = link_tasks(entries, best);
  // Cuts the rows, and says whether that may be so much wider than the best draft.
  const auto cut = [&](std::int64_t length, draft<I>& tried) {
    if (done == status::success) done = find_gaps(entries, rows, length, is_gap.data());
    if (done == status::success) done = cut_groups(is_gap.data(), rows, length, tried);
    return done == status::success && greatest_width(tried) > std::max(shared_width, least_gain * best.width);
  };
  // The gaps of long tasks are among those of short ones, so the shortest tell whether there is anything to share.
  draft<I> shortest;
  if (cut(std::ranges::min(task_lengths), shortest)) {
    for (const std::int64_t length : task_lengths) {
      draft<I> tried;
      if (!cut(length, tried)) continue;
      done = link_tasks(entries, tried);
      if (tried.width > least_gain * best.width) best = std::move(tried);
      if (best.width >= wide_enough) break;
    }
  }
  if (done == status::success && may_renumber && best.width < narrow && fits<std::uint32_t>(rows))
    done = try_waves(entries, rows, best);
  return done == status::success ? keep_draft(best, result) : done;
}

#define OZR_INSTANTIATE(w, I)                                                   \
  template status make_schedule(const triangle_pattern<I>&, std::int64_t, bool, \
                                record_owner<solve_schedule<I>>&);
OZR_FOR_BOTH_WIDTHS(OZR_INSTANTIATE)

}  // namespace ozr::sparse
