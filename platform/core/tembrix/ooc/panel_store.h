// A factor out of core: one file with the panels of every kind, and the places of those that are in the
// drivers' windows. common/core/panel_store.h tells the services; here positions in a window count from 0.
//
// The panels of a kind lie one behind the other, as they would in memory; values come first. A window holds
// the branch as a stack, its top node at the bottom, and one run of panels behind it. Whatever fails throws
// its code.
#pragma once

#include <sys/mman.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <optional>
#include <span>
#include <utility>

#include "common/tembrix/factor_view.h"
#include "common/tembrix/failure.h"
#include "common/tembrix/ooc_context.h"
#include "platform/core/tembrix/value_file.h"

namespace ozr_core::tembrix {

using namespace ozr::tembrix;
using ozr::needed;
using ozr::workspace;

// The panels of one kind.
class panel_shelf {
 public:
  // start(s) is the first element of a supernode's panel, from 0; for the one behind the last, their number.
  template <class Start>
  void lay_out(int64_t supernodes, int64_t element_size, const Start& start) {
    element_size_ = element_size;
    start_ = needed<int64_t>(supernodes + 1);
    for (int64_t s = 1; s <= supernodes + 1; ++s) start_[s - 1] = start(s);
    written_ = needed<bool>(supernodes, false);
  }

  explicit operator bool() const { return static_cast<bool>(start_); }
  supernode_range all() const { return {1, start_.size() - 1}; }
  int64_t start(int64_t s) const { return start_[s - 1]; }
  int64_t length(supernode_range of) const { return of.empty() ? 0 : start(of.last + 1) - start(of.first); }
  int64_t length(int64_t s) const { return length({s, s}); }

  // An empty window of so many elements.
  void open_window(int64_t capacity) {
    capacity_ = capacity;
    clear_window();
  }
  void clear_window() { held_ = 0, run_ = {}; }

  // Puts a node on the stack.
  void hold(supernode_range node) {
    fail_unless(node.empty() || (all().contains(node.first) && all().contains(node.last)),
                OZR_TEMBRIX_PANEL_MISMATCH);
    fail_unless(held_ < std::ssize(branch_) && length(node) <= room(), OZR_TEMBRIX_WINDOW_TOO_SMALL);
    branch_[held_] = {node, run_offset()};
    ++held_;
  }

  // The longest run at the head of a range, or at its tail, that fits behind the branch.
  supernode_range head_that_fits(supernode_range of) const {
    const int64_t* const beyond =
        std::upper_bound(&start_[of.first], &start_[of.last] + 1, start(of.first) + room());
    return {of.first, beyond - start_.data() - 1};
  }
  supernode_range tail_that_fits(supernode_range of) const {
    const int64_t* const first =
        std::lower_bound(&start_[of.first - 1], &start_[of.last], start(of.last + 1) - room());
    return {first - start_.data() + 1, of.last};
  }

  // Answers where the run goes. It counts as there once it has been read.
  int64_t make_way_for(supernode_range run) {
    fail_unless(!run.empty() && length(run) <= room(), OZR_TEMBRIX_WINDOW_TOO_SMALL);
    run_ = {};
    return run_offset();
  }

  std::optional<int64_t> place_of(int64_t s) const {
    if (run_.contains(s)) return run_offset() + length({run_.first, s - 1});
    for (const auto& [node, offset] : std::span(branch_).first(held_)) {
      if (node.contains(s)) return offset + length({node.first, s - 1});
    }
    return {};
  }

 private:
  friend class panel_store;
  struct held_node {
    supernode_range supernodes;
    int64_t offset;
  };

  int64_t run_offset() const {
    return held_ == 0 ? 0 : branch_[held_ - 1].offset + length(branch_[held_ - 1].supernodes);
  }
  int64_t room() const { return capacity_ - run_offset(); }
  int64_t bytes(int64_t elements) const { return elements * element_size_; }
  int64_t byte_of(int64_t s) const { return first_byte_ + bytes(start(s)); }

  int64_t element_size_ = 0, first_byte_ = 0;
  workspace<int64_t> start_;
  workspace<bool> written_;

  workspace<std::byte> ahead_bytes_;  // of a kind whose panels never change
  ozr::range ahead_;                  // the part of the file that they hold

  int64_t capacity_ = 0, held_ = 0;
  std::array<held_node, 32> branch_{};  // no tree with more levels can be counted
  supernode_range run_;
};

// Counts the factorisations that a file has held, for all processes that can read it: a word of memory that a fork
// leaves common to parent and child.
class factorisation_counter {
 public:
  factorisation_counter() {
    void* const page =
        mmap(nullptr, sizeof *word_, PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0);
    if (page != MAP_FAILED) word_ = new (page) std::atomic<std::int64_t>(0);
  }
  factorisation_counter(factorisation_counter&& other) noexcept
      : word_(std::exchange(other.word_, nullptr)) {}
  factorisation_counter& operator=(factorisation_counter&& other) noexcept {
    std::swap(word_, other.word_);
    return *this;
  }
  ~factorisation_counter() {
    if (word_) munmap(word_, sizeof *word_);
  }

  bool is_made() const { return word_ != nullptr; }
  std::int64_t current() const { return word_->load(std::memory_order_acquire); }
  // Before the file changes.
  std::int64_t next() const { return word_->fetch_add(1, std::memory_order_seq_cst) + 1; }

 private:
  std::atomic<std::int64_t>* word_ = nullptr;
};

class panel_store {
 public:
  // To be laid out before the file is made.
  panel_shelf& shelf(panel_kind kind) { return shelves_[static_cast<int>(kind) - 1]; }
  // For a kind and a range that a driver names.
  panel_shelf& shelf(int64_t kind, supernode_range of) {
    fail_unless(kind >= 1 && kind <= std::ssize(shelves_), OZR_TEMBRIX_PANEL_MISMATCH);
    panel_shelf& named = shelves_[kind - 1];
    fail_unless(named && named.all().contains(of.first) && named.all().contains(of.last) && !of.empty(),
                OZR_TEMBRIX_PANEL_MISMATCH);
    return named;
  }

  void make_file() {
    int64_t end = 0;
    const auto append = [&](panel_shelf& next) {
      next.first_byte_ = end;
      const int64_t bytes = product_of(next.length(next.all()), next.element_size_);
      fail_unless(!__builtin_add_overflow(end, bytes, &end), OZR_TEMBRIX_NO_MEMORY);
    };
    for (panel_shelf& next : std::span(shelves_).subspan(1)) append(next);
    append(shelf(panel_kind::rows));
    length_ = end;
    packing_ = needed<std::byte>(packing_bytes);
    for (panel_shelf& next : shelves_) {
      if (next && is_list(&next - shelves_.data() + 1)) next.ahead_bytes_ = needed<std::byte>(ahead_bytes);
    }
    fail_unless(factorisations_.is_made(), OZR_TEMBRIX_NO_MEMORY);
    fail_unless(static_cast<bool>(file_.emplace(length_)), OZR_TEMBRIX_FILE_NOT_CREATED);
  }

  void write(panel_shelf& to, supernode_range run, const void* from) {
    const auto mark = [&](bool written) {
      std::fill(&to.written_[run.first - 1], &to.written_[run.last], written);
    };
    mark(false);
    fail_unless(file_->write(to.byte_of(run.first), to.bytes(to.length(run)), from),
                OZR_TEMBRIX_FILE_NOT_WRITTEN);
    mark(true);
  }
  // Before each factorisation: a solve after one that failed must not mix two factors. A child of a fork gets a
  // file of its own, with the lists of the analysis.
  void forget_factor() {
    if (maker_ != getpid()) {
      value_file own(length_);
      fail_unless(static_cast<bool>(own), OZR_TEMBRIX_FILE_NOT_CREATED);
      const std::int64_t lists = shelf(panel_kind::entry_target).first_byte_;
      for (std::int64_t next = lists, count; next < length_; next += count) {
        count = std::min(packing_bytes, length_ - next);
        fail_unless(file_->read(next, count, packing_.data()), OZR_TEMBRIX_FILE_NOT_READ);
        fail_unless(own.write(next, count, packing_.data()), OZR_TEMBRIX_FILE_NOT_WRITTEN);
      }
      factorisation_counter counter;
      fail_unless(counter.is_made(), OZR_TEMBRIX_NO_MEMORY);
      file_.emplace(std::move(own));
      factorisations_ = std::move(counter);
      maker_ = getpid();
    }
    fail_unless(value_file::is_allowed(length_), OZR_TEMBRIX_FILE_NOT_WRITTEN);
    factorisation_ = factorisations_.next();
    for (const panel_kind kind : {panel_kind::lower, panel_kind::upper})
      std::ranges::fill(shelf(kind).written_, false);
  }

  // To the place that make_way_for named.
  void read_run(int64_t kind, supernode_range run, void* to) {
    panel_shelf& from = shelf(kind, run);
    from.make_way_for(run);
    require_written(from, run);
    read(from.byte_of(run.first), from.bytes(from.length(run)), to);
    from.run_ = run;
  }

  // The last `rows` of the `ld` entries of each column, packed.
  void read_tail(int64_t kind, int64_t s, int64_t rows, int64_t ld, int64_t columns, void* to) {
    const panel_shelf& from = shelf(kind, {s, s});
    if (rows == 0 || columns == 0) return;
    fail_unless(rows > 0 && rows <= ld && product_of(ld, columns) == from.length(s),
                OZR_TEMBRIX_PANEL_MISMATCH);
    require_written(from, {s, s});
    const int64_t taken = from.bytes(rows), stride = from.bytes(ld), first = from.byte_of(s) + stride - taken;
    if (rows == ld && is_list(kind)) return read_ahead(shelf(kind, {s, s}), first, taken * columns, to);
    if (rows == ld) return read(first, taken * columns, to);

    // A call of the system costs as much as a page of bytes that nobody wants.
    constexpr int64_t widest_gap = 4096;
    const int64_t at_once = stride - taken <= widest_gap ? packing_bytes / stride : 0;
    for (int64_t j = 0, count; j < columns; j += count) {
      count = std::clamp<int64_t>(at_once, 1, columns - j);
      std::byte* const packed = static_cast<std::byte*>(to) + j * taken;
      read(first + j * stride, (count - 1) * stride + taken, count == 1 ? packed : packing_.data());
      for (int64_t k = 0; count > 1 && k < count; ++k)
        std::memcpy(packed + k * taken, &packing_[k * stride], taken);
    }
  }

  // The arrays in memory live as long as the store. Null for a number that it doesn't have.
  template <class Element>
  Element* make_array(store_array which, int64_t count) {
    workspace<std::byte>& bytes = arrays_[static_cast<int>(which) - first_array];
    bytes = needed<std::byte>(product_of(count, sizeof(Element)), {});
    return reinterpret_cast<Element*>(bytes.data());
  }
  void* array(int64_t number) const {
    return number >= first_array && number < first_array + std::ssize(arrays_)
               ? arrays_[number - first_array].data()
               : nullptr;
  }

  int64_t services_called = 0;
  int last_failure = 0;  // of a service: a solve can't tell it

 private:
  static constexpr int first_array = static_cast<int>(store_array::group_start);
  static constexpr int64_t packing_bytes = 1 << 18;  // they stay in the cache

  static void require_written(const panel_shelf& from, supernode_range run) {
    for (int64_t s = run.first; s <= run.last; ++s)
      fail_unless(from.written_[s - 1] || from.length(s) == 0, OZR_TEMBRIX_PANEL_NOT_WRITTEN);
  }
  static constexpr int64_t ahead_bytes = 1 << 16;

  static bool is_list(int64_t kind) {
    return kind != static_cast<int>(panel_kind::lower) && kind != static_cast<int>(panel_kind::upper);
  }
  // Lists are short, are read in their order, and never change: a call of the system brings many.
  void read_ahead(panel_shelf& from, int64_t position, int64_t bytes, void* to) {
    if (bytes > ahead_bytes) return read(position, bytes, to);
    if (position < from.ahead_.begin || position + bytes > from.ahead_.end) {
      const int64_t end = std::min(position + ahead_bytes, from.byte_of(from.all().last + 1));
      from.ahead_ = {};
      read(position, end - position, from.ahead_bytes_.data());
      from.ahead_ = {position, end};
    }
    std::memcpy(to, &from.ahead_bytes_[position - from.ahead_.begin], bytes);
  }

  void read(int64_t position, int64_t bytes, void* to) const {
    fail_unless(file_->read(position, bytes, to), OZR_TEMBRIX_FILE_NOT_READ);
    // The process that made the file may have begun another factor meanwhile.
    fail_unless(factorisations_.current() == factorisation_, OZR_TEMBRIX_FILE_NOT_READ);
  }

  std::array<panel_shelf, static_cast<int>(panel_kind::ancestor_rows)> shelves_;
  std::array<workspace<std::byte>, static_cast<int>(store_array::diagonal) - first_array + 1> arrays_;
  workspace<std::byte> packing_;
  std::optional<value_file> file_;
  std::int64_t length_ = 0;
  pid_t maker_ = getpid();
  factorisation_counter factorisations_;
  std::int64_t factorisation_ = 0;  // the one whose panels this process knows
};

}  // namespace ozr_core::tembrix
