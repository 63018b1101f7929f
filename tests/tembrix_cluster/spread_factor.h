// A factor that the drivers spread over the ranks, as one rank holds it.
#pragma once

#include <set>

#include "src/tembrix_cluster/assembled/arguments.h"
#include "tests/support/fenced.h"
#include "tests/support/ranks.h"
#include "tests/tembrix_factor/problem.h"

namespace ozr::test {

// Arrays go as they are, values by their address.
template <class Element>
Element* argument_of(Element* array) {
  // An array member binds to this overload because it is the more specialised of the two. The
  // pointer itself reaches the driver, null included.
  return array;
}
// The address is that of the member inside the argument struct, so the struct has to live until
// the driver returns.
template <class Value>
const Value* argument_of(const Value& value) {
  return &value;
}

// The two passing macros name `given`, so they expand properly only inside a function whose
// parameter has that name. A handle goes through unchanged, while other members go through
// argument_of.
#define OZR_PASS(name) argument_of(given.name)
#define OZR_PASS_HANDLE(name) given.name
// One LIST makes both the declaration and the call, so the order of the parameters can't differ
// between them. The namespace per driver keeps the alias `arguments` apart, and extern "C" still
// binds each declaration to the plain symbol. The inline function is an overload, chosen by T and
// Int through the type of its argument.
#define OZR_DECLARE_DRIVER(member, name, task, LIST, T, Int)             \
  namespace name##_types {                                               \
    using arguments = tembrix::cluster_##task##_arguments<T, Int>;       \
    extern "C" std::int64_t name(OZR_CLUSTER_PARAMETERS(LIST));          \
  }                                                                      \
  inline std::int64_t member(const name##_types::arguments& given) {     \
    return name##_types::name(LIST(OZR_PASS, OZR_PASS_HANDLE, nullptr)); \
  }
#define OZR_DECLARE(b, field, Int, T)                                                                        \
  OZR_DECLARE_DRIVER(factorise_plain, ozr_pds_##b##blkl_ctembrix_##field, factor,                            \
                     OZR_CLUSTER_FACTOR_ARGUMENTS, T, Int)                                                   \
  OZR_DECLARE_DRIVER(factorise_vbsr, ozr_pds_##b##blkl_ctembrix_vbsr_##field, factor,                        \
                     OZR_VBSR_CLUSTER_FACTOR_ARGUMENTS, T, Int)                                              \
  OZR_DECLARE_DRIVER(solve_one, ozr_pds_##b##slv_omp_##field, solve, OZR_CLUSTER_SOLVE_ARGUMENTS, T, Int)    \
  OZR_DECLARE_DRIVER(solve_one_vbsr, ozr_pds_##b##slv_omp_vbsr_##field, solve,                               \
                     OZR_VBSR_CLUSTER_SOLVE_ARGUMENTS, T, Int)                                               \
  OZR_DECLARE_DRIVER(solve_many, ozr_pds_##b##slv_omp_nrhs_##field, solve, OZR_CLUSTER_NRHS_SOLVE_ARGUMENTS, \
                     T, Int)                                                                                 \
  OZR_DECLARE_DRIVER(solve_many_vbsr, ozr_pds_##b##slv_omp_nrhs_vbsr_##field, solve,                         \
                     OZR_VBSR_CLUSTER_NRHS_SOLVE_ARGUMENTS, T, Int)
// The passing macros expand here, where the list is used, so they may be undefined right after it.
OZR_FOR_TEMBRIX_ELEMENTS(OZR_DECLARE)
#undef OZR_DECLARE
#undef OZR_DECLARE_DRIVER
#undef OZR_PASS_HANDLE
#undef OZR_PASS

// A random structure as a dissection leaves it. Nodes have up to `most` supernodes, and some have none.
template <class Int>
struct dissected {
  Int leaves;
  // Has to stay declared before `structure`: lay_out writes into this table while `structure` is
  // being initialised, and members are initialised in the order of their declaration.
  std::vector<Int> node_table;
  supernodal_structure<Int> structure;

  // The table has room for 2 * leaves pairs: one for each leaf, one for all supernodes behind the
  // leaves, and one for each of the leaves - 1 inner nodes. For 4 leaves that is 4 + 1 + 3 = 8
  // pairs, or 16 numbers.
  dissected(int leaves, int block, unsigned seed, int most = 3)
      : leaves(leaves), node_table(4 * leaves), structure(lay_out(block, seed, most)) {}

 private:
  // Draws the supernodes node by node, writes their one-based ranges to node_table, and then draws
  // rows below each supernode. The same seed gives the same structure, so ranks that build it
  // separately agree.
  supernodal_structure<Int> lay_out(int block, unsigned seed, int most) {
    std::mt19937 source(seed);
    // The tree is numbered like a heap: the root is 0, the children of i are 2i + 1 and 2i + 2,
    // and the leaves take the numbers from leaves - 1 on.
    std::vector<tembrix::supernode_range> of_node(2 * leaves - 1);
    std::vector<int> widths, node_of_column;
    for (int level = 0; level < tembrix::levels_of(leaves); ++level) {
      for (auto node = tembrix::nodes_at(level, leaves).begin; node < tembrix::nodes_at(level, leaves).end;
           ++node) {
        // Ranges count from 1 and include their last supernode. A node that draws none after 4
        // earlier supernodes gets first 5 and last 4, which reads as empty.
        of_node[node].first = widths.size() + 1;
        // The root takes the full `most` instead of a draw, so the structure can't come out empty
        // while `most` is positive.
        for (int k = node == 0 ? most : source() % (most + 1); k > 0; --k) {
          widths.push_back(1 + source() % 3);
          node_of_column.insert(node_of_column.end(), widths.back(), node);
        }
        of_node[node].last = widths.size();
      }
    }
    int pair = 0;
    for (int leaf = 0; leaf < leaves; ++leaf)
      tembrix::write_pair(node_table.data(), pair++, of_node[leaves - 1 + leaf]);
    // This pair covers what follows the last leaf, up to the last supernode. With a single leaf it
    // is empty.
    tembrix::write_pair(node_table.data(), pair++, {of_node.back().last + 1, std::ssize(widths)});
    // Inner nodes go in preorder, not in the order of their numbers: for 8 leaves that is 0, 1, 3,
    // 4, 2, 5, 6. The lambda takes itself as an argument because it can't name itself while its
    // return type is being set up.
    const auto in_preorder = [&](const auto& self, int node) -> void {
      if (node >= leaves - 1) return;
      tembrix::write_pair(node_table.data(), pair++, of_node[node]);
      self(self, 2 * node + 1), self(self, 2 * node + 2);
    };
    in_preorder(in_preorder, 0);

    std::vector<std::set<Int>> below(widths.size());
    for (int s = 0, first = 0; s < std::ssize(widths); first += widths[s++]) {
      for (int row = first; row < std::ssize(node_of_column); ++row) {
        // Climbs from the node of the column towards the root until the number is no larger than
        // that of the row's node. They meet only if the row lies in the same node or an ancestor:
        // from node 5 the path is 5, 2, 0, so a row in node 2 may be drawn and one in node 1 may
        // not.
        int above = node_of_column[first];
        while (above > node_of_column[row]) above = (above - 1) / 2;
        if (above == node_of_column[row] && source() % 4 == 0) below[s].insert(row + 1);
      }
    }
    return {widths, below, block};
  }
};

// Carries one rank through factorise and solve. Rank 0 takes the structure and the values from the
// problem, the others from `copy`, so a solve needs a factorisation before it on the same object.
template <class T, class Int>
class spread_factor {
 public:
  static constexpr int factors = 2;

  explicit spread_factor(const tembrix::communicator& ranks) : ranks_(ranks) {
    EXPECT_TRUE(copy.prepare(factors));
  }
  ~spread_factor() { copy.release(factors); }

  tembrix::structure_copy<T, Int> copy{};

  // The ranks other than 0 pass scalars only.
  tembrix::cluster_factor_arguments<T, Int> arguments(problem<T, Int>& p, const dissected<Int>& tree,
                                                      Int number = 1) {
    const tembrix::factor_arguments<T, Int> in_core = p.arguments();
    tembrix::cluster_factor_arguments<T, Int> given;
    // Kept in a member, like row_start_ and lengths_, because the struct returned below holds
    // addresses of them. A second call to arguments() overwrites what an earlier result points to.
    number_ = number;
    if (ranks_.is_root()) {
      static_cast<tembrix::factor_arguments<T, Int>&>(given) = in_core;
      row_start_.assign(in_core.order + 1, p.value_column.size() + 1);  // only its end matters
      // The pointer arrays count from 1, so their last entry less 1 is the number of values. The
      // end of update_src_ptr is taken as it stands.
      lengths_ = {
          (p.has_variable_blocks() ? p.structure().lower_value_pointer : p.structure().lower_pointer).back() -
              1,
          p.structure().upper_pointer.back() - 1, p.structure().update_src_ptr.back(), std::ssize(p.values)};
      given.row_start = row_start_.data();
      given.node_table = tree.node_table.data();
      given.lower_length = &lengths_[0], given.upper_length = &lengths_[1];
      given.update_count = &lengths_[2], given.value_count = &lengths_[3];
      given.vbsr_row_offset = p.structure().row_offset.data();
      p.factored[0] = p.style.by_rows;
    } else {
      // Where the driver puts this rank's share. The number counts from 1, so factor 1 lies in
      // slot 0 of the arrays by factor.
      given.copy = &copy;
      given.factor_number = &number_;
    }
    given.handle = ranks_.handle();
    given.leaves = tree.leaves;
    given.order = in_core.order, given.supernode_count = in_core.supernode_count,
    given.block_size = in_core.block_size;
    given.unsymmetric = in_core.unsymmetric, given.pivoting = in_core.pivoting;
    given.row_interchanges = in_core.row_interchanges, given.conjugation_sign = in_core.conjugation_sign;
    given.scaling_enabled = in_core.scaling_enabled;
    // The counts and the error go straight into the problem, which must therefore outlive the
    // struct.
    given.bad_pivots = &p.replaced, given.positive_pivots = &p.positive, given.negative_pivots = &p.negative;
    given.error = &p.error;
    return given;
  }

  // The driver's own return value must be 0 even if the factorisation fails. That outcome is what
  // this method returns, from p.error.
  Int factorise(problem<T, Int>& p, const dissected<Int>& tree, Int number = 1) {
    const auto given = arguments(p, tree, number);
    EXPECT_EQ(p.has_variable_blocks() ? factorise_vbsr(given) : factorise_plain(given), 0);
    return p.error;
  }

  struct request {
    Int op = 0, stage = 0;
    bool with_marks = false;  // the drivers for one column
    Int number = 1;
  };
  // Filled with 7 before each solve, so a test can tell which entries were written.
  std::vector<Int> marks;

  // Every rank passes x; only that of rank 0 counts. The values of the factor lie in memory that can't
  // be written.
  Int solve(problem<T, Int>& p, const dissected<Int>& tree, std::vector<T>& x, request asked = {}) {
    const tembrix::factor_arguments<T, Int> in_core = p.arguments();
    tembrix::cluster_solve_arguments<T, Int> given;
    const auto pick = [&](const auto* on_root, const auto* kept) {
      return ranks_.is_root() ? on_root : kept;
    };
    // Copies the values so that they can be fenced. A rank without values in its copy falls back
    // on those of its own problem, and otherwise the length comes from the size of the allocated
    // block.
    const auto values = [&](const std::vector<T>& on_root, const T* kept) {
      if (ranks_.is_root() || !kept) return on_root;
      return std::vector<T>(kept, kept + core::block_size(kept) / sizeof(T));
    };
    const fenced<T> lower(values(p.factor.lower, copy.lower_by_factor[asked.number - 1]), fence::behind);
    const fenced<T> upper(values(p.factor.upper, copy.upper_by_factor[asked.number - 1]), fence::behind);
    lower.make_read_only(), upper.make_read_only();
    given.lower_values = lower.data(), given.upper_values = upper.data();
    // The descriptor and these tables come from `copy` on all ranks, rank 0 included.
    given.descriptor = copy.descriptor;
    given.node_table = copy.node_table, given.range_table = copy.range_table,
    given.rank_tree = copy.rank_tree;
    given.supernode_first_column = pick(in_core.supernode_first_column, copy.supernode_first_column);
    given.row_index_start = pick(in_core.row_index_start, copy.row_index_start);
    given.row_indices = pick(in_core.row_indices, copy.row_indices);
    given.lower_pointer = pick(in_core.lower_pointer, copy.lower_pointer);
    given.upper_pointer = pick(in_core.upper_pointer, copy.upper_pointer);
    given.row_pivots = pick(in_core.row_pivots, copy.row_pivots);
    given.col_pivots = pick(in_core.col_pivots, copy.col_pivots);
    const tembrix::variable_block_copy blocks =
        copy.variable_blocks ? *copy.variable_blocks : tembrix::variable_block_copy{};
    given.vbsr_lower_pointer = pick(in_core.vbsr_lower_pointer, blocks.lower_pointer);
    given.vbsr_point_start = pick(in_core.vbsr_point_start, blocks.point_start);

    // Starts at 1 so that a driver that returns 0 but leaves the error unwritten fails the
    // comparison below.
    Int error = 1;
    marks.assign(in_core.supernode_count, 7);
    // Not-a-numbers would spread into the result if a driver read x from a rank other than 0.
    if (!ranks_.is_root()) std::ranges::fill(x, not_a_number<T>());
    given.handle = ranks_.handle(), given.leaves = tree.leaves;
    given.order = in_core.order, given.supernode_count = in_core.supernode_count,
    given.block_size = in_core.block_size;
    given.unsymmetric = in_core.unsymmetric, given.pivoting = in_core.pivoting;
    given.row_interchanges = in_core.row_interchanges, given.conjugation_sign = in_core.conjugation_sign;
    given.op = asked.op, given.stage = asked.stage, given.nrhs = x.size() / p.structure().order();
    given.x = x.data(), given.marks = marks.data(), given.error = &error;
    const std::int64_t answer = p.has_variable_blocks()
                                    ? (asked.with_marks ? solve_one_vbsr(given) : solve_many_vbsr(given))
                                    : (asked.with_marks ? solve_one(given) : solve_many(given));
    EXPECT_EQ(answer, error);
    return error;
  }

  // op(A) times whole numbers, and those.
  static std::pair<std::vector<T>, std::vector<T>> system(const problem<T, Int>& p, int columns,
                                                          Int operation = 0) {
    const std::int64_t n = p.structure().order();
    const matrix<T> a = op("NTC"[operation], p.a);
    // b starts at zero and is summed up below, while x holds the columns one behind the other.
    std::vector<T> x = whole_numbers<T>(n * columns, 3), b(x.size());
    // k runs over all columns at once. With n = 5, k = 7 is row 2 of the second column, whose
    // entries start at 7 / 5 * 5 = 5.
    for (std::int64_t k = 0; k < n * columns; ++k)
      for (std::int64_t j = 0; j < n; ++j) b[k] += a(k % n, j) * x[k / n * n + j];
    return {b, x};
  }

  // The driver overwrites x with the solution. Ranks other than 0 only check the error, since x
  // means nothing there.
  testing::AssertionResult solves(problem<T, Int>& p, const dissected<Int>& tree, int columns = 1,
                                  request asked = {}, double within = tolerance<T>(16, 10)) {
    auto [x, expected] = system(p, columns, asked.op);
    if (const Int error = solve(p, tree, x, asked)) return testing::AssertionFailure() << "error " << error;
    return ranks_.is_root() ? close(x, expected, within) : testing::AssertionSuccess();
  }

 private:
  const tembrix::communicator& ranks_;
  Int number_ = 1;
  std::vector<Int> row_start_;
  std::array<std::int64_t, 4> lengths_{};
};

}  // namespace ozr::test
