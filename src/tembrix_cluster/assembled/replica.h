// Gives the ranks other than 0 what they need of rank 0's arrays, so that the same code can run on all
// of them.
//
// The structure travels when some rank lacks it, or holds it for another distribution; the matrix and its
// scaling travel every time. Of the row lists and the entry maps a rank gets only its slices. New arrays are
// made aside, and enter the structure copy together once nothing more can fail.
#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>
#include <type_traits>

#include "src/tembrix_cluster/assembled/arguments.h"

namespace ozr::tembrix {

// Arrays on their way into the fields of a structure copy.
class staged_arrays {
 public:
  // Null without memory.
  template <class Element>
  Element* make(Element*& field, std::int64_t count) {
    Element* const made = workspace<Element>(count, 128).release_to_owner();
    complete_ &= made != nullptr;
    arrays_[count_++] = {
        &field, workspace<std::byte>::of_owner(reinterpret_cast<std::byte*>(made)),
        [](void* field, void* block) {
          core::release(std::exchange(*static_cast<Element**>(field), static_cast<Element*>(block)));
        }};
    return made;
  }
  // What the field holds, if that is large enough.
  template <class Element>
  Element* keep_or_make(Element*& field, std::int64_t count) {
    return field && core::block_size(field) / std::int64_t{sizeof(Element)} >= count ? field
                                                                                     : make(field, count);
  }

  bool complete() const { return complete_; }
  void commit() {
    for (int k = 0; k < count_; ++k) arrays_[k].store(arrays_[k].field, arrays_[k].block.release_to_owner());
  }

 private:
  struct staged {
    void* field;
    workspace<std::byte> block;
    void (*store)(void* field, void* block);
  };
  std::array<staged, 64> arrays_{};  // a structure copy has fewer arrays
  int count_ = 0;
  bool complete_ = true;
};

// All steps are collective. They point the arguments of the other ranks to their copies.
template <class T, class Int>
class replica {
 public:
  using arguments = cluster_factor_arguments<T, Int>;

  replica(const communicator& ranks, const process_tree<Int>& tree, arguments& given, bool variable_blocks)
      : ranks_(ranks),
        tree_(tree),
        a(given),
        copy_(ranks.is_root() ? unused_ : *given.copy),
        variable_(variable_blocks) {
    sends_structure_ = !ranks.all(ranks.is_root() || holds_structure());
    has_row_offsets_ = variable_ && ranks.value_of<std::int32_t>(0, a.vbsr_row_offset != nullptr);
  }

  // All that every rank gets whole. False on all ranks when one has no memory, or lacks a message.
  bool copy_whole_arrays() {
    if (variable_ && !ranks_.is_root()) {
      blocks_ = staged_.keep_or_make(copy_.variable_blocks, 1);
      if (blocks_ && blocks_ != copy_.variable_blocks) *blocks_ = {};
      if (!blocks_) blocks_ = &unused_blocks_;
    }
    std::array<std::int64_t, 64> lengths{};
    int k = 0;
    if (ranks_.is_root() && ranks_.size() > 1)
      for_each_whole(
          [&](auto& array, auto&, const auto& length, bool) { lengths[k++] = array ? length() : absent; });
    ranks_.broadcast(lengths.data(), lengths.size());
    k = 0;
    for_each_whole([&](auto& array, auto& field, const auto&, bool travels) {
      const std::int64_t length = lengths[k++];
      if (!ranks_.is_root())
        array = length == absent ? nullptr : travels ? staged_.make(field, length) : field;
    });
    if (!ranks_.all(staged_.complete())) return false;
    k = 0;
    for_each_whole([&](auto& array, auto&, const auto&, bool travels) {
      if (const std::int64_t length = lengths[k++]; travels && length != absent)
        ranks_.broadcast(writable(array), length);
    });
    return ranks_.all(true);
  }

  // Makes room for the slices, the rank's share of the factor and its tables. False when this rank has
  // no memory.
  bool make_room(const run_lengths& share, bool with_pivots, std::int64_t scalar_rows) {
    if (ranks_.is_root()) return true;
    for_each_slice([&](auto& array, auto& field, const auto& for_each_piece) {
      std::int64_t length = 0;
      for_each_piece(ranks_.rank(), [&](range piece) { length += piece.size(); });
      array = sends_structure_ ? staged_.make(field, length) : field;
    });
    const std::int64_t slot = *a.factor_number - 1;
    a.lower_values = staged_.keep_or_make(copy_.lower_by_factor[slot], share.lower);
    if (a.unsymmetric) a.upper_values = staged_.keep_or_make(copy_.upper_by_factor[slot], share.upper);
    if (with_pivots) a.row_pivots = staged_.keep_or_make(copy_.row_pivots, scalar_rows);
    if (a.unsymmetric) a.col_pivots = staged_.keep_or_make(copy_.col_pivots, scalar_rows);
    descriptor_ = staged_.make(copy_.descriptor, 1);
    Int* const range_table = staged_.make(copy_.range_table, tree_.range_table_length());
    Int* const rank_tree = staged_.make(copy_.rank_tree, tree_.rank_tree_length());
    if (!staged_.complete()) return false;
    std::copy_n(tree_.range_table, tree_.range_table_length(), range_table);
    std::copy_n(tree_.rank_tree, tree_.rank_tree_length(), rank_tree);
    describe();
    return true;
  }

  // After all ranks have their room. False when one missed a slice.
  bool send_slices_and_commit() {
    for_each_slice([&](auto& array, auto&, const auto& for_each_piece) {
      for (int rank = 1; sends_structure_ && rank < ranks_.size(); ++rank) {
        std::int64_t filled = 0;
        for_each_piece(rank, [&](range piece) {
          if (ranks_.is_root()) ranks_.send(array + piece.begin, piece.size(), rank, slice_tag);
          if (ranks_.rank() == rank) ranks_.receive(writable(array) + filled, piece.size(), 0, slice_tag);
          filled += piece.size();
        });
      }
    });
    if (!ranks_.all(true)) return false;
    staged_.commit();
    return true;
  }

  row_list_shifts shifts() const {
    return ranks_.is_root() ? row_list_shifts{}
                            : descriptor_->shifts(a.row_index_start, a.node_table, tree_.leaves);
  }

  // The stretch of the map for the rank's run at a level.
  entry_map<T, Int> entries_at(int level, const entry_map<T, Int>& kept) const {
    if (ranks_.is_root()) return kept;
    const supernode_range run = tree_.own(ranks_.rank(), level);
    entry_map<T, Int> map = kept;
    map.first_entry = entries_of(a.entry_start, run).begin;
    map.entry_value += entries_before(a.entry_start, level);
    map.entry_target += entries_before(a.entry_start, level);
    if (map.scaling_factors) map.entry_row_scale += map.first_entry;  // it came whole
    if (!a.unsymmetric) return map;
    const std::int64_t before = entries_before(a.upper_entry_start, level);
    map.first_upper_entry = entries_of(a.upper_entry_start, run).begin;
    map.upper_entry_value = kept.entry_value + entries_before(a.entry_start, tree_.levels()) + before;
    map.upper_entry_target += before;
    if (map.scaling_factors)
      map.upper_entry_row_scale = kept.entry_row_scale + (a.entry_start[a.order] - 1) + map.first_upper_entry;
    return map;
  }

 private:
  static constexpr std::int64_t absent = -1;
  static constexpr int slice_tag = 23;

  // Only ranks other than 0 receive, and their arrays are their own.
  template <class Element>
  static Element* writable(const Element* array) {
    return const_cast<Element*>(array);
  }

  bool holds_structure() const {
    const rank_descriptor* const kept = copy_.descriptor;
    return copy_.row_index_start && kept && kept->ranks == tree_.ranks && kept->leaves == tree_.leaves &&
           kept->unsymmetric == (a.unsymmetric != 0) && kept->variable_blocks == variable_ &&
           std::equal(tree_.range_table, tree_.range_table + tree_.range_table_length(), copy_.range_table) &&
           std::equal(tree_.rank_tree, tree_.rank_tree + tree_.rank_tree_length(), copy_.rank_tree);
  }

  // Calls visit(argument, field of the copy, length, whether it travels now). Only rank 0 may ask for
  // a length.
  template <class Visit>
  void for_each_whole(const Visit& visit) {
    const auto structure = [&](auto& array, auto& field, const auto& length) {
      visit(array, field, length, sends_structure_);
    };
    const auto matrix = [&](auto& array, auto& field, const auto& length) {
      visit(array, field, length, true);
    };
    const auto fixed = [](std::int64_t length) { return [length] { return length; }; };
    const std::int64_t n = a.order, supernodes = a.supernode_count;
    const auto updates = [&] { return *a.update_count; };
    const auto targets = [&] { return a.target_start ? a.target_start[supernodes] - 1 : 0; };
    const auto entries = [&] { return std::int64_t{a.row_start[n]} - 1; };

    structure(a.node_table, copy_.node_table, fixed(4 * tree_.leaves));
    structure(a.supernode_first_column, copy_.supernode_first_column, fixed(supernodes + 1));
    structure(a.column_supernode, copy_.column_supernode, fixed(n));
    structure(a.row_index_start, copy_.row_index_start, fixed(supernodes + 1));
    structure(a.lower_pointer, copy_.lower_pointer, fixed(n + 1));
    structure(a.update_marker, copy_.update_marker, fixed(supernodes));
    structure(a.update_start, copy_.update_start, fixed(supernodes + 1));
    structure(a.update_source, copy_.update_source, updates);
    structure(a.update_rows, copy_.update_rows, updates);
    structure(a.target_start, copy_.target_start, fixed(supernodes + 1));
    structure(a.target_first_row, copy_.target_first_row, targets);
    structure(a.target_rows, copy_.target_rows, targets);
    structure(a.entry_start, copy_.entry_start, fixed(n + 1));
    structure(a.row_start, copy_.row_start, fixed(n + 1));
    matrix(a.value_scale_index, copy_.col_index, entries);
    matrix(a.matrix_values, copy_.matrix_values,
           [&] { return variable_ ? *a.value_count : entries() * a.block_size * a.block_size; });
    if (a.unsymmetric) {
      structure(a.upper_pointer, copy_.upper_pointer, fixed(n + 1));
      structure(a.upper_entry_start, copy_.upper_entry_start, fixed(n + 1));
    }
    if (variable_) {
      structure(a.vbsr_lower_pointer, blocks_->lower_pointer, fixed(n + 1));
      structure(a.vbsr_point_start, blocks_->point_start, fixed(n + 1));
      matrix(a.value_block_start, blocks_->value_block_start, entries);
    }
    if (a.pivoting == 2 && a.scaling_enabled > 0) {
      matrix(a.scaling_factors, copy_.scaling_factors, fixed(a.unsymmetric ? 2 * n : n));
      matrix(a.unpermuted_index, copy_.unpermuted_index, fixed(n));
      matrix(a.entry_row_scale, copy_.entry_row_scale, [&] {
        return std::int64_t{a.entry_start[n]} - 1 + (a.unsymmetric ? a.upper_entry_start[n] - 1 : 0);
      });
    }
  }

  // Calls visit(argument, field of the copy, for_each_piece), where for_each_piece(rank, take) calls
  // take(range) for the pieces of the whole array that make up a rank's slice.
  template <class Visit>
  void for_each_slice(const Visit& visit) {
    const auto lists = [&](int rank, const auto& take) {
      take(lists_of(leaves_of(rank)));
      take(lists_of(read_pair(a.node_table, tree_.leaves)));
    };
    const auto entries = [&](const Int* start, std::int64_t offset) {
      return [=, this](int rank, const auto& take) {
        for (int level = 0; level < tree_.levels(); ++level) {
          const range piece = entries_of(start, tree_.own(rank, level));
          take(range{offset + piece.begin, offset + piece.end});
        }
      };
    };
    visit(a.row_indices, copy_.row_indices, lists);
    if (has_row_offsets_) visit(a.vbsr_row_offset, blocks_->row_offset, lists);
    visit(a.entry_target, copy_.entry_target, entries(a.entry_start, 0));
    if (a.unsymmetric) visit(a.upper_entry_target, copy_.upper_entry_target, entries(a.upper_entry_start, 0));
    visit(a.entry_value, copy_.entry_value, [&](int rank, const auto& take) {
      entries(a.entry_start, 0)(rank, take);
      if (a.unsymmetric) entries(a.upper_entry_start, a.entry_start[a.order] - 1)(rank, take);
    });
  }

  // The supernodes of all leaves that a rank works on.
  supernode_range leaves_of(int rank) const {
    supernode_range all;
    for (std::int64_t leaf = 0; leaf < tree_.leaves; ++leaf) {
      const range group = tree_.ranks_of(nodes_at(0, tree_.leaves).begin + leaf);
      const supernode_range next = read_pair(a.node_table, leaf);
      if (group.begin <= rank && rank < group.end && !next.empty())
        all = {all.empty() ? next.first : all.first, next.last};
    }
    return all;
  }
  range lists_of(supernode_range run) const {
    return run.empty() ? range{}
                       : range{a.row_index_start[run.first - 1] - 1, a.row_index_start[run.last] - 1};
  }
  // For any array that starts each column somewhere, from 1.
  template <class Start>
  range entries_of(const Start* start, supernode_range run) const {
    if (run.empty()) return {};
    return {start[a.supernode_first_column[run.first - 1] - 1] - 1,
            start[a.supernode_first_column[run.last] - 1] - 1};
  }
  std::int64_t entries_before(const Int* start, int end_level) const {
    std::int64_t sum = 0;
    for (int level = 0; level < end_level; ++level)
      sum += entries_of(start, tree_.own(ranks_.rank(), level)).size();
    return sum;
  }

  void describe() const {
    const supernode_range run = tree_.own(ranks_.rank(), 0);
    const range lists = lists_of(leaves_of(ranks_.rank()));
    const range lower = entries_of(variable_ ? a.vbsr_lower_pointer : a.lower_pointer, run);
    const range upper = a.unsymmetric ? entries_of(a.upper_pointer, run) : range{};
    rank_descriptor& d = *descriptor_ = {};
    d.leaf_list_start = lists.begin + 1, d.leaf_list_length = lists.size();
    d.leaf_lower_start = lower.begin + 1, d.leaf_lower_length = lower.size();
    d.leaf_upper_start = upper.begin + 1, d.leaf_upper_length = upper.size();
    d.ranks = tree_.ranks, d.leaves = tree_.leaves;
    d.unsymmetric = a.unsymmetric != 0, d.variable_blocks = variable_,
    d.row_interchanges = a.row_interchanges != 0;
  }

  const communicator& ranks_;
  const process_tree<Int>& tree_;
  arguments& a;
  // Rank 0 has no copy, and a rank without memory may have no record for variable blocks.
  structure_copy<T, Int> unused_{};
  variable_block_copy unused_blocks_{};
  structure_copy<T, Int>& copy_;
  variable_block_copy* blocks_ = &unused_blocks_;
  rank_descriptor* descriptor_ = nullptr;
  bool variable_, sends_structure_ = false, has_row_offsets_ = false;
  staged_arrays staged_;
};

}  // namespace ozr::tembrix
