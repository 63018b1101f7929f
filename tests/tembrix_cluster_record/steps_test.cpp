// The steps of the distributed analysis, one at a time.
#include "tests/support/ranks.h"
#include "tests/support/record_steps.h"
#include "tests/support/supernodal.h"
#include "tests/tembrix_cluster_record/cuts.h"

namespace ozr::test {
namespace {

using namespace tembrix;

// The fixture holds nothing, so each test builds its own record on each rank and shares no state
// with the others. The steps work through pointers in that record: a test fills the fields that
// earlier steps would have left, runs a step, and compares what it wrote with a reference worked
// out from the same pattern.
template <class Build>
struct distributed_analysis : testing::Test {};
using real_builds = testing::Types<build<double, std::int64_t>, build<float, std::int64_t>,
                                   build<double, std::int32_t>, build<float, std::int32_t>>;
// Each test here runs four times, for double and float with 64-bit and with 32-bit integers, so
// expected values are written in Int to compare without conversion.
TYPED_TEST_SUITE(distributed_analysis, real_builds);

using numbers = std::vector<std::int64_t>;

// Calls check(ranks, own rows, whether the pattern has both triangles).
template <class Check>
void for_all_cuts(std::int64_t n, const Check& check) {
  // The body runs once on each rank, and the loops lie inside it, so the ranks go through the cuts
  // in the same order and each check sees the ranks working on one matrix together.
  on_1_to_4_ranks([&](const communicator& ranks) {
    for (const row_cut cut : ordered_cuts) {
      for (const bool both : {false, true}) {
        const range own = own_share(ranks, n, cut);
        SCOPED_TRACE(testing::Message() << own.size() << " rows" << (both ? " with both triangles" : ""));
        check(ranks, own, both);
      }
    }
  });
}

TYPED_TEST(distributed_analysis, every_cut_gives_the_same_graph_and_counts) {
  using Int = TypeParam::integer;
  using steps = distributed_steps<typename TypeParam::element, Int>;
  // With 2 rows on 3 or 4 ranks, some ranks have none, so the step must also cope with empty
  // shares. 50 rows give the ordinary case.
  for (const int n : {2, 50}) {
    for_all_cuts(n, [&](const communicator& ranks, range own, bool both) {
      const pattern rows = random_pattern(n, both, 1), graph = graph_of(rows);
      test_record<Int> record(rows, both, ranks, own);
      EXPECT_EQ(steps::graph(record), 0);
      // Each rank holds only its own part of the graph, but the row starts checked next cover the
      // whole matrix on each rank.
      EXPECT_EQ(record.graph(), compressed<Int>(graph, own));
      EXPECT_EQ(first(n + 1, record.graph_row_starts_copy), compressed<Int>(graph).starts);
      // With one triangle given, a full row is the row of the graph with its diagonal added. With
      // both, the rows are taken as the caller gave them.
      EXPECT_EQ(first(n + 1, record.full_row_starts),
                compressed<Int>(both ? rows : with_diagonal(graph)).starts);
      // The prefix counts rows from 0, so entry r is the first row of rank r and entry r + 1 is
      // one past its last.
      EXPECT_EQ(first(2, record.process_prefix + ranks.rank()),
                (std::vector<Int>{Int(own.begin), Int(own.end)}));

      // The step for the column counts needs an ordering and its elimination tree. They come from
      // the reference elimination, so this part doesn't depend on the steps that would normally
      // make them. The record only borrows the vectors, which therefore have to outlive the call.
      elimination<Int> order(rows, 1);
      std::vector<Int> counts(n);
      record.perm = order.perm.data(), record.iperm = order.iperm.data(),
      record.tree_parent = order.parent.data();
      record.column_counts = counts.data();
      EXPECT_EQ(steps::column_counts(record), 0);
      // Each rank compares all n counts, not just those of its own rows, so the step must bring
      // the result to all ranks.
      EXPECT_EQ(counts, order.column_counts);
    });
  }
}

TYPED_TEST(distributed_analysis, blocks_span_ranks_and_each_rank_gets_the_full_rows_that_it_asks_for) {
  using Int = TypeParam::integer;
  using steps = distributed_steps<typename TypeParam::element, Int>;
  const int n = 61;
  for_all_cuts(n, [&](const communicator& ranks, range own, bool both) {
    const pattern rows = random_pattern(n, both, 2);
    test_record<Int> record(rows, both, ranks, own);
    record.control[control::blocks] = -60;
    EXPECT_EQ(steps::graph(record), 0);
    EXPECT_EQ(steps::blocks(record), 0);
    const int blocks = record.dimension;
    pattern block_rows(blocks);
    // The expected block graph: block p has an entry for block q as soon as one row of p has an
    // entry in a row of q. Inserting into a set drops the repeats.
    for (int i = 0; i < n; ++i) {
      for (const int j : rows[i]) block_rows[record.row_to_block[i]].insert(record.row_to_block[j]);
    }
    // A block goes with its last row.
    const auto ending_before = [&](std::int64_t row) {
      // Counts the blocks that end at or before the row. With the partition 0, 1, 3, 4 and row 2,
      // only the end 1 is small enough, so the answer is 1: block 1 holds rows 1 and 2 and isn't
      // finished yet. Applied to both ends of a rank's rows this gives its range of blocks, which
      // may be empty.
      return std::upper_bound(record.block_partition + 1, record.block_partition + blocks + 1, row) -
             record.block_partition - 1;
    };
    const range own_blocks{ending_before(own.begin), ending_before(own.end)};
    EXPECT_EQ((range{record.first_local_row, record.last_local_row + 1}), own_blocks);
    EXPECT_EQ(record.graph(), compressed<Int>(graph_of(block_rows), own_blocks));
    EXPECT_EQ(first(blocks + 1, record.graph_row_starts_copy), compressed<Int>(graph_of(block_rows)).starts);
    // The pattern of the blocks is compared only when the caller gave both triangles; otherwise
    // the graph above has to do.
    if (both) {
      EXPECT_EQ(compressed<Int>(record.local_rows, record.block_pattern_starts, record.block_pattern_columns),
                compressed<Int>(block_rows, own_blocks));
    }

    // Six supernodes of ten rows, in any order, and one row that is in none. Rank r asks for supernode r, but
    // the second rank for none; the last two are the top.
    elimination<Int> order(rows, 3);
    // Supernodes and points count from 1 here, so supernode 1 starts at point 1 and supernode 6
    // ends before point 61. The 61st row lies past the last start and belongs to none.
    std::vector<Int> owner(n), first_column{1, 2, 3, 4, 5, 6, 7}, point_start{1, 11, 21, 31, 41, 51, 61};
    // The owner of a row is the last rank whose first row isn't beyond it. With first rows 0, 2,
    // 2, row 2 belongs to rank 2: the search passes over rank 1, which starts at the same row but
    // has none.
    for (int k = 0; k < n; ++k)
      owner[k] = std::upper_bound(record.saved_process_prefix, record.saved_process_prefix + ranks.size(),
                                  order.perm[k]) -
                 record.saved_process_prefix - 1;
    // Both arrays hold pairs of a first and a last supernode, counted from 0, and a pair such as
    // 1, 0 is empty. So rank 1 asks for nothing, rank 3 asks for supernode 3, and the pair 4, 5 is
    // the top.
    std::vector<Int> asked{0, 0, 1, 0, 2, 2, 3, 3}, nodes{1, 0, 4, 5};
    record.scalar_perm = order.perm.data(), record.vbsr_row_owner = owner.data();
    record.supernode_first_column = first_column.data(), record.vbsr_point_start = point_start.data();
    record.rank_value_sn_range = asked.data(), record.level_ranges = nodes.data();
    record.group_pair_count = record.level_pair_count = 1;
    EXPECT_EQ(steps::full_pattern(record), 0);
    const pattern full = both ? rows : with_diagonal(graph_of(rows));
    std::vector<Int> expected;
    for (int k = 0; k < n; ++k) {
      // One rank alone gets all 61 rows. With more, rank r gets rows 10r to 10r + 9 unless r is 1,
      // and each rank gets the top, rows 40 to 59. On rank 0 that makes rows 0 to 9 and 40 to 59;
      // row 60 goes to nobody.
      if (ranks.size() == 1 || (k / 10 == ranks.rank() && k / 10 != 1) || k / 20 == 2)
        expected.insert(expected.end(), full[order.perm[k]].begin(), full[order.perm[k]].end());
    }
    EXPECT_EQ(first(expected.size(), record.full_pattern), expected);
  });
}

TEST(distributed_blocks, join_more_readily_at_a_seam_and_never_across_a_rank_without_rows) {
  using steps = distributed_steps<double, std::int64_t>;
  // The two inner rows of a path share 2 columns of 3, or of 2 at a seam. In a triangle all rows are alike.
  const pattern path{{0, 1}, {1, 2}, {2, 3}, {3}}, triangle{{0, 1, 2}, {1, 2}, {2}};
  // In the second case the cut falls between rows 1 and 2, which then join, and the block goes to
  // rank 2 with its last row: rank 1 is left without blocks, hence 0, 1, 1, 3. In the third, rank
  // 1 has no rows and lies between the same two rows, so they stay apart. The triangle becomes one
  // block that spans all three ranks and belongs to the last.
  const struct {
    const pattern& rows;
    numbers first_rows, partition, first_blocks;
  } cases[] = {{path, {0, 1, 3, 4}, {0, 1, 2, 3, 4}, {0, 1, 3, 4}},
               {path, {0, 1, 2, 4}, {0, 1, 3, 4}, {0, 1, 1, 3}},
               {path, {0, 2, 2, 4}, {0, 1, 2, 3, 4}, {0, 2, 2, 4}},
               {triangle, {0, 1, 2, 3}, {0, 3}, {0, 0, 0, 1}}};
  on_ranks(3, [&](const communicator& ranks) {
    for (const auto& [rows, first_rows, partition, first_blocks] : cases) {
      test_record<std::int64_t> record(rows, false, ranks,
                                       {first_rows[ranks.rank()], first_rows[ranks.rank() + 1]});
      record.control[control::blocks] = -90;
      EXPECT_EQ(steps::graph(record), 0);
      EXPECT_EQ(steps::blocks(record), 0);
      EXPECT_EQ(first(record.dimension + 1, record.block_partition), partition);
      EXPECT_EQ(first(4, record.process_prefix), first_blocks);
    }
  });
}

// Ranks 1 and 3 are refused memory, yet all four must return the same error and know who failed,
// or the ranks would go on differently after the step. The refused request is 8000 bytes, the size
// of 1000 eight-byte integers, which rounds to 0.0000 Gb.
TEST(allocation_check, rank_0_names_every_rank_that_failed) {
  using steps = distributed_steps<double, std::int64_t>;
  for (const int message_level : {0, 2}) {
    const ozr_core::captured_output output;
    on_ranks(4, [&](const communicator& ranks) {
      test_record<std::int64_t> record(pattern(1000), false, ranks, own_share(ranks, 1000));
      record.message_level = message_level;
      // Pretends that rank r already holds r times half a gigabyte, so that the message shows 0.5
      // for rank 1 and 1.5 for rank 3. The exchange further down puts the true number back and
      // checks that the failed step left the pretended one alone.
      const std::int64_t held = std::exchange(record.bytes_held, (std::int64_t{1} << 29) * ranks.rank());
      const ozr_core::thread_refusal refusal(ranks.rank() % 2);
      EXPECT_EQ(steps::column_counts(record), -2);
      EXPECT_EQ(first(4, record.rank_alloc_failed), (std::vector{0, -1, 0, -1}));
      EXPECT_EQ(std::exchange(record.bytes_held, held), (std::int64_t{1} << 29) * ranks.rank());
      if (!ranks.is_root()) return;
      EXPECT_EQ(output.text(),
                message_level == 0
                    ? ""
                    : "RANK #  1 failed to allocate 0.0000 Gb (8000). Memory already allocated 0.5000 Gb\n"
                      "RANK #  3 failed to allocate 0.0000 Gb (8000). Memory already allocated 1.5000 Gb\n");
    });
  }
}

// A record with a pattern in the factor's order, merged supernodes, and room for what the steps fill.
template <class Int>
struct ordered_record : test_record<Int> {
  // Declared before the members below because their initialisers use it: by_position and
  // rows_below read the permutation while the record is being constructed.
  elimination<Int> order;
  supernodal_structure<Int> expected;
  compressed<Int> graph_lists, matrix_lists;
  // These own the memory that the record's fields point to. Growing the outer vector moves the
  // inner ones without moving their elements, so pointers taken earlier stay valid.
  std::vector<std::vector<Int>> narrow;
  std::vector<numbers> wide;

  ordered_record(const pattern& rows, bool both, const std::vector<int>& widths)
      : test_record<Int>(rows, both),
        order(rows, 5),
        expected(widths, rows_below(rows, widths)),
        graph_lists(by_position(graph_of(rows))),
        matrix_lists(by_position(rows)) {
    auto& r = *this;
    r.perm = order.perm.data(), r.iperm = order.iperm.data();
    r.vbsr_sym_blk_ptr = graph_lists.starts.data(), r.vbsr_sym_blk_ind = graph_lists.columns.data();
    r.vbsr_full_blk_ptr = matrix_lists.starts.data(), r.vbsr_full_blk_ind = matrix_lists.columns.data();
    r.supernode_count = widths.size();
    r.supernode_first_column = expected.first_column.data(),
    r.column_supernode = expected.column_supernode.data();
    // Room for n * n numbers is more than the steps checked here write. The filler -77 shows which
    // fields a step left alone.
    const std::size_t ample = rows.size() * rows.size();
    for (Int** field : {&r.level_ranges, &r.tree_parent, &r.column_counts, &r.update_src_count, &r.l_map_ptr,
                        &r.u_map_ptr, &r.l_map_src, &r.u_map_src})
      *field = narrow.emplace_back(ample, -77).data();
    for (std::int64_t** field : {&r.lower_pointer, &r.upper_pointer, &r.row_index_start, &r.update_tgt_ptr,
                                 &r.update_src_ptr, &r.l_map_pos, &r.u_map_pos})
      *field = wide.emplace_back(ample, -77).data();
    for (Int** field : {&r.work_array_2, &r.value_offsets, &r.work_array_4}) r.make(*field, rows.size() + 1);
    for (std::size_t j = 0; j < rows.size(); ++j) {
      const panel_shape<Int> p = expected.shape().shape(expected.column_supernode[j]);
      // The first column of a supernode counts all rows that its panel lists, and each later
      // column one fewer. With 7 rows listed for 3 columns the counts are 7, 6 and 5.
      r.column_counts[j] = p.listed - (j - p.first_row);
    }
  }

  // Puts the rows in the factor's order but leaves the column numbers as they are in the matrix.
  pattern by_position(const pattern& rows) const {
    pattern listed;
    for (const Int row : order.perm) listed.push_back(rows[row]);
    return listed;
  }
  // Collects, for each supernode, the neighbours of all its columns as positions in the factor,
  // counted from 1. The widths must add up to the number of rows, since j runs through the columns
  // once across all supernodes.
  std::vector<std::set<Int>> rows_below(const pattern& rows, const std::vector<int>& widths) const {
    const pattern graph = graph_of(rows);
    std::vector<std::set<Int>> below(widths.size());
    for (int s = 0, j = 0; s < std::ssize(widths); ++s) {
      for (int k = 0; k < widths[s]; ++k) {
        for (const int row : graph[order.perm[j++]]) below[s].insert(order.iperm[row] + 1);
      }
    }
    return below;
  }
};

TYPED_TEST(distributed_analysis, tree_layout_and_update_lists) {
  using Int = TypeParam::integer;
  using steps = distributed_steps<typename TypeParam::element, Int>;
  const int n = 30, count = 12;
  for (const bool both : {false, true}) {
    ordered_record<Int> r(random_pattern(n, both, 7), both, {1, 1, 3, 2, 1, 4, 1, 1, 5, 2, 3, 6});
    const supernodal_structure<Int>& expected = r.expected;
    for (const int leaves : {1, 2}) {  // only with several does the top range count
      r.level_pair_count = leaves;
      // Pairs of first and last column. With one leaf the pair 0 to 19 is the leaf. With two, 20
      // to 29 is the second leaf and stands again as the top in the third pair.
      std::ranges::copy(std::vector<Int>{0, 19, 20, n - 1, 20, n - 1}, r.level_ranges);
      EXPECT_EQ(steps::tree(r), 0);
      // With one leaf, columns 20 to 29 are outside the tree, so a parent there is expected as -1.
      // The loop ends with two leaves, which leaves the whole tree in the record for the steps
      // below.
      std::vector<Int> parent = r.order.parent;
      std::ranges::replace_if(
          parent, [&](Int above) { return leaves == 1 && above >= 20; }, -1);
      EXPECT_EQ(first(n, r.tree_parent), parent);
    }

    // Points somewhere on purpose, so that the null check after the layout shows that the step
    // cleared it.
    r.rank_value_sn_range = r.level_ranges;
    ASSERT_EQ(steps::layout(r), 0);
    EXPECT_EQ(first(count + 1, r.row_index_start), expected.row_index_start);
    EXPECT_EQ(first(r.row_index_end - 1, r.row_indices), expected.row_indices);
    EXPECT_EQ(first(n + 1, r.lower_pointer), expected.lower_pointer);
    EXPECT_EQ(first(n + 1, r.upper_pointer), both ? expected.upper_pointer : numbers(n + 1, -77));
    // The ends count from 1, so a factor without an upper part ends at 1, not 0. The work length
    // is that of the longest column.
    EXPECT_EQ((numbers{r.l_value_end, r.u_value_end, r.solve_work_length}),
              (numbers{expected.lower_pointer[n], both ? expected.upper_pointer[n] : 1,
                       *std::max_element(r.column_counts, r.column_counts + n)}));
    EXPECT_EQ(r.rank_value_sn_range, nullptr);

    ASSERT_EQ(steps::source_counts(r), 0);
    ASSERT_EQ(steps::update_lists(r), 0);
    EXPECT_EQ(first(count + 1, r.update_src_ptr), expected.update_src_ptr);
    EXPECT_EQ(first(r.n_update_srcs, r.update_src_list), expected.update_src_list);
    EXPECT_EQ(first(r.n_update_srcs, r.update_src_rows), expected.update_src_rows);
    // The same updates are listed twice, by target and by source. The set sorts the triples from
    // the target lists by source and then by column, and the lists by source must already come in
    // that order, without repeats.
    std::set<std::array<Int, 3>> by_target;
    for (int t = 0; t < count; ++t) {
      for (auto k = r.update_src_ptr[t]; k < r.update_src_ptr[t + 1]; ++k)
        by_target.insert({r.update_src_list[k], expected.first_column[t], r.update_src_rows[k]});
    }
    std::vector<std::array<Int, 3>> by_source;
    for (Int s = 1; s <= count; ++s) {
      for (auto k = r.update_tgt_ptr[s - 1] - 1; k < r.update_tgt_ptr[s] - 1; ++k)
        by_source.push_back({s, r.update_tgt_col[k], r.update_tgt_rows[k]});
    }
    EXPECT_EQ(by_source, std::vector(by_target.begin(), by_target.end()));
    EXPECT_EQ(r.n_update_pairs, std::ssize(by_source));
  }
}

TYPED_TEST(distributed_analysis, the_maps_scatter_the_rows_into_the_permuted_matrix) {
  using Int = TypeParam::integer;
  using steps = distributed_steps<typename TypeParam::element, Int>;
  for (const bool both : {false, true}) {
    const pattern rows = random_pattern(30, both, 7);
    ordered_record<Int> r(rows, both, {1, 1, 3, 2, 1, 4, 1, 1, 5, 2, 3, 6});
    ASSERT_EQ(steps::layout(r), 0);
    // Which map applies depends on what the caller gave: both triangles are scattered into L and
    // U, one triangle into L alone.
    ASSERT_EQ((both ? steps::full_map : steps::triangle_map)(r), 0);

    // An entry is its row and column in the matrix. They lie in full rows, in the factor's order.
    using entry = std::pair<int, int>;
    std::vector<entry> given;
    std::multiset<entry> left;
    const pattern full = both ? rows : with_diagonal(graph_of(rows));
    for (const Int i : r.order.perm) {
      for (const int j : full[i]) {
        given.emplace_back(i, j);
        // With one triangle, only entries on or below the diagonal of the permuted matrix have a
        // place in the factor.
        if (both || r.iperm[i] >= r.iperm[j]) left.emplace(i, j);
      }
    }
    for (int j = 0; j < 30; ++j) {
      const panel_shape<Int> p = r.expected.shape().shape(r.column_supernode[j]);
      const auto row_at = [&](std::int64_t place) { return r.perm[p.row_list[place] - 1]; };
      for (Int e = r.l_map_ptr[j]; e < r.l_map_ptr[j + 1]; ++e) {
        // Map positions count from 0 and column pointers from 1. If a column starts at 41,
        // position 43 is place 3, the fourth row that the panel lists.
        const entry place(row_at(r.l_map_pos[e] + 1 - r.lower_pointer[j]), r.perm[j]);
        // The triangle map reads an entry from the full row of the column, so it finds the
        // mirrored one. For the place in row 7 and column 3 it takes entry (3, 7), and the
        // negative sign marks that this lies above the matrix's diagonal.
        EXPECT_EQ(given[std::abs(r.l_map_src[e])], both ? place : entry(place.second, place.first));
        EXPECT_EQ(r.l_map_src[e] < 0, !both && place.first > place.second);
        // Erasing returns how many it removed, so a place that is filled twice gives 0 the second
        // time. The check for an empty set at the end finds places that were never filled.
        EXPECT_EQ(left.erase(place), 1u);
      }
      for (Int e = r.u_map_ptr[j]; both && e < r.u_map_ptr[j + 1]; ++e) {
        // The values of U start after the diagonal block, which is stored with L, so the first
        // p.blocks rows of the list are skipped.
        const entry place(r.perm[j], row_at(p.blocks + r.u_map_pos[e] + 1 - r.upper_pointer[j]));
        EXPECT_EQ(given[r.u_map_src[e]], place);
        EXPECT_EQ(left.erase(place), 1u);
      }
    }
    EXPECT_TRUE(left.empty());
  }
}

template <class Build>
struct distributed_vectors : testing::Test {};
// Unlike the analysis tests, this one runs for all builds, since it moves values of the element
// type.
TYPED_TEST_SUITE(distributed_vectors, all_builds);

TYPED_TEST(distributed_vectors, come_from_and_go_to_where_the_caller_has_them) {
  using T = TypeParam::element;
  using Int = TypeParam::integer;
  on_1_to_4_ranks([](const communicator& ranks) {
    // In mode 0 the root finds the right-hand sides in rhs, in the others in rhs_buffer. The
    // answers go to the root's x in modes 0 and 1, to its buffer in mode 2, and to x on all ranks
    // in mode 3. The 9s mark memory that must stay untouched or must not be read.
    for (const int mode : {0, 1, 2, 3}) {
      const std::vector<T> b{T(1), T(2), T(3), T(4), T(5), T(6)}, other(6, T(9));
      std::vector<T> rhs = ranks.is_root() && mode == 0 ? b : other,
                     buffer = ranks.is_root() && mode > 0 ? b : other;
      std::vector<T> work = other, x = other;
      std::vector<Int> perm{2, 0, 1}, iperm{1, 2, 0};
      test_record<Int> r(pattern(3), false, ranks, own_share(ranks, 3));
      r.control[control::distributed_input] = mode;
      r.nrhs = 2, r.perm = perm.data(), r.iperm = iperm.data();
      r.rhs = rhs.data(), r.rhs_buffer = buffer.data(), r.work_vector = work.data(), r.solution = x.data();
      EXPECT_EQ((distributed_steps<T, Int>::permute_in(r)), 0);
      // Place k takes entry perm[k] of its own right-hand side: 2, 0, 1 turns 1, 2, 3 into 3, 1, 2
      // and 4, 5, 6 into 6, 4, 5. All ranks get the result, though only the root had the input.
      EXPECT_EQ(work, (std::vector<T>{T(3), T(1), T(2), T(6), T(4), T(5)}));
      buffer = other;
      // Only the root keeps the vector, so in mode 3 the others can get their answers from nowhere
      // else.
      if (!ranks.is_root()) work = other;
      if (ranks.is_root() || mode == 3) {  // the others get nothing, and needn't call
        EXPECT_EQ((distributed_steps<T, Int>::permute_out(r)), 0);
      }
      EXPECT_EQ(buffer, ranks.is_root() && mode == 2 ? b : other);
      EXPECT_EQ(x, mode == 3 || (ranks.is_root() && mode != 2) ? b : other);
    }
  });
}

}  // namespace
}  // namespace ozr::test
