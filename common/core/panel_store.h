// The services of the core's panel store, which keeps a factor out of core and says where panels go in the
// drivers' windows. Supernodes and positions count from 1; lengths count elements.
//
// `state` is the address of the context's slot. A service writes its status only when it has something to
// say. The partition of the columns, the pointers of the kind and the list of the supernodes in their order
// are for a store that keeps none of its own.
#pragma once

#include <cstdint>
#include <span>
#include <utility>

#include "common/tembrix/builds.h"
#include "common/tembrix/ooc_context.h"

namespace ozr::core {

// A status that is no failure.
inline constexpr int harmless_status = 1000;

template <class Int>
struct panel_service {
  using wide = std::int64_t;

  // The last `rows` of the `ld` entries of each column, packed.
  using read_panel = void(void* state, const Int* kind, const Int* s, const wide* rows, const wide* ld,
                          const wide* columns, void* to, const Int* zero, Int* status);
  // Whole panels, one behind the other.
  using read_run = void(void* state, const Int* kind, const Int* supernodes, const Int* first,
                        const Int* last, const wide* pointer, const Int* partition, void* to, const Int* list,
                        const Int* zero, Int* status);
  using write_panel = void(void* state, const Int* kind, const Int* s, const wide* length, const void* from,
                           const Int* zero, Int* status);

  // Gives the supernodes of a branch's nodes, the lowest first, places. Nodes of the branch before
  // keep theirs.
  using set_branch = void(void* state, const Int* kind, const Int* levels, const Int* nodes,
                          const Int* node_range, const Int* partition, const wide* pointer, const Int* zero,
                          Int* status);
  // With a count of -1: tells how many panels from the first to the last fit beside the branch. Else places
  // so many from `offset` on. Answers 0 unless it refuses.
  using place_run = Int(void* state, const Int* kind, const Int* first, const Int* partition,
                        const wide* pointer, Int* last, const char* direction, wide* offset, wide* position,
                        Int* count, const Int* list, Int* status, wide letters);
  // Turns a position in the whole factor into that in the window. Answers 0 when the panel isn't there.
  using find_panel = Int(void* state, const Int* kind, const Int* s, const Int* rows, wide* position,
                         wide* ld, const Int* zero, Int* status);

  // Forgets what the window holds.
  using begin_solve = void(void* state, const Int* kind, const Int* supernodes, const Int* zero, Int* status);
  // Tells the position of a panel. Answers 0 when `count` panels must first be read to `offset`: from this
  // one on in direction F, up to it in direction B.
  using find_in_sweep = Int(void* state, const Int* kind, const Int* s, const Int* partition,
                            const wide* pointer, const Int* supernodes, const char* direction, wide* offset,
                            wide* position, Int* count, const Int* list, Int* status, wide letters);

  using array = void*(const Int* number, void* const* handle);
};

// Expands X(mark, integer, service, name) for the services of a width: ozr_pds_##mark##name.
#define OZR_FOR_PANEL_SERVICES(X, mark, Int)          \
  X(mark, Int, read_panel, tembrix_read_kpanel_ooc)   \
  X(mark, Int, read_run, tembrix_read_npanels_ooc)    \
  X(mark, Int, write_panel, tembrix_write_jpanel_ooc) \
  X(mark, Int, set_branch, ooc_set_branch)            \
  X(mark, Int, place_run, ooc_look_set_pnls)          \
  X(mark, Int, find_panel, ooc_look_kpanel)           \
  X(mark, Int, begin_solve, ooc_ini_struc)            \
  X(mark, Int, find_in_sweep, ooc_look_set_fb)

template <class Int>
struct panel_services;
#define OZR_DECLARE(mark, Int, service, name) \
  extern "C" panel_service<Int>::service core_ozr_pds_##mark##name;
#define OZR_MEMBER(mark, Int, service, name) static constexpr auto* service = core_ozr_pds_##mark##name;
#define OZR_WIDTH(mark, Int)                      \
  OZR_FOR_PANEL_SERVICES(OZR_DECLARE, mark, Int)  \
  template <>                                     \
  struct panel_services<Int> {                    \
    OZR_FOR_PANEL_SERVICES(OZR_MEMBER, mark, Int) \
  };
OZR_FOR_TEMBRIX_WIDTHS(OZR_WIDTH)
#undef OZR_WIDTH
#undef OZR_MEMBER
#undef OZR_DECLARE

// One of the store's arrays in memory. The last argument names the precision.
#define OZR_DECLARE(mark, Int, R)                                                 \
  extern "C" panel_service<Int>::array core_ozr_pds_##mark##get_from_c_structure; \
  inline void* store_array(Int number, void* handle, R) {                         \
    return core_ozr_pds_##mark##get_from_c_structure(&number, &handle);           \
  }
OZR_FOR_TEMBRIX_BUILDS(OZR_DECLARE)
#undef OZR_DECLARE

// The panels of one kind, as the owner of a store lays them out. `start` has the first element of each
// supernode's panel, from 0, and the number of all. Without contents the panels are still to be written.
struct panel_layout {
  tembrix::panel_kind kind;
  std::int64_t element_size;
  const std::int64_t* start;
  const void* contents;
};

extern "C" {
std::int32_t core_ozr_core_open_store(void** store, std::int64_t supernodes, const panel_layout* layouts,
                                      std::int64_t count);
void core_ozr_core_close_store(void* store);
std::int32_t core_ozr_core_forget_factor(void* store);
void core_ozr_core_open_window(void* store, tembrix::panel_kind kind, std::int64_t elements);
void* core_ozr_core_make_store_array(void* store, tembrix::store_array which, std::int64_t bytes);
std::int32_t core_ozr_core_take_store_failure(void* store);
void* core_ozr_core_open_file(std::int64_t bytes);
void core_ozr_core_close_file(void* file);
}

// The owner's side of a store.
class panel_store {
 public:
  panel_store() = default;
  panel_store(const panel_store&) = delete;
  ~panel_store() { core_ozr_core_close_store(store_); }

  // Makes the file, and answers 0 or the error of ozr/tembrix.h.
  [[nodiscard]] int open(std::int64_t supernodes, std::span<const panel_layout> layouts) {
    return core_ozr_core_open_store(&store_, supernodes, layouts.data(), std::ssize(layouts));
  }
  // What the services are called with.
  void* handle() const { return store_; }

  // Before each factorisation: a solve after one that failed must not mix two factors.
  // Answers 0 or an error.
  [[nodiscard]] int forget_factor() { return core_ozr_core_forget_factor(store_); }
  void open_window(tembrix::panel_kind kind, std::int64_t elements) {
    core_ozr_core_open_window(store_, kind, elements);
  }
  // One of the arrays in memory, full of zeros. Null when memory is refused.
  template <class Element>
  Element* make_array(tembrix::store_array which, std::int64_t count) {
    return static_cast<Element*>(core_ozr_core_make_store_array(store_, which, count * sizeof(Element)));
  }
  // The error with which a service has failed since the last question, or 0: a solve can't tell it.
  int take_failure() { return core_ozr_core_take_store_failure(store_); }

 private:
  void* store_ = nullptr;
};

// A file without a name, for the values of a factor record.
class value_file {
 public:
  value_file() = default;
  explicit value_file(std::int64_t bytes) : file_(core_ozr_core_open_file(bytes)) {}
  value_file(value_file&& other) noexcept : file_(std::exchange(other.file_, nullptr)) {}
  value_file& operator=(value_file&& other) noexcept {
    std::swap(file_, other.file_);
    return *this;
  }
  ~value_file() { core_ozr_core_close_file(file_); }

  // False when it couldn't be made.
  explicit operator bool() const { return file_ != nullptr; }
  void* handle() const { return file_; }

 private:
  void* file_ = nullptr;
};

}  // namespace ozr::core
