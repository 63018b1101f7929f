// The panel store as its owner and the layer's drivers call it.
#include <memory>
#include <type_traits>

#include "common/core/panel_store.h"
#include "platform/core/core.h"
#include "platform/core/tembrix/ooc/panel_store.h"

namespace ozr_core::tembrix {
namespace {

// Runs body(store), and turns what it throws into the status. False when it failed.
template <class Int, class Body>
bool serve(void* state, Int* status, const Body& body) {
  // state points to the handle, not to the store, while the ozr_core_ functions below take the
  // store pointer itself.
  panel_store& store = **static_cast<panel_store**>(state);
  const auto is_failure = [](int code) { return code != 0 && code != ozr::core::harmless_status; };
  const int code = error_of([&] {
    // The count goes up before the body runs, so calls are numbered from 1 and failed ones count
    // too. A forced failure skips the body and leaves the panels alone; a harmless code still lets
    // it run.
    const int forced = static_cast<int>(tuned("status of panel service", ++store.services_called, 0));
    if (!is_failure(forced)) body(store);
    return forced;
  });
  // Success leaves *status alone, so an earlier failure isn't wiped out. The harmless code reaches
  // the driver, but it isn't kept in last_failure and serve still answers true.
  if (code != 0) *status = code;
  if (is_failure(code)) store.last_failure = code;
  return !is_failure(code);
}

// The store takes the byte count from the shelf, so a shorter buffer would be read past its end;
// hence the check. A failed write leaves the panel marked as unwritten.
void write_panel(panel_store& store, int64_t kind, int64_t s, int64_t length, const void* from) {
  panel_shelf& shelf = store.shelf(kind, {s, s});
  fail_unless(length == shelf.length(s), OZR_TEMBRIX_PANEL_MISMATCH);
  store.write(shelf, {s, s}, from);
}

// Nodes that stay are the lowest of the stack, so they come to their old places.
template <class Int>
void set_branch(panel_store& store, int64_t kind, int64_t levels, const Int* nodes, const Int* node_range) {
  panel_shelf& shelf = store.shelf(kind, {1, 1});
  // This resets only the bookkeeping, the run included. The driver's buffer keeps its bytes, so
  // nodes that stay can be held again without a read.
  shelf.clear_window();
  // Nodes count from 1, with first and last supernode side by side: node 3 has entries 4 and 5.
  // The last level is held first, at offset 0; if it has 50 elements, the next node starts at 50.
  for (int64_t level = levels - 1; level >= 0; --level)
    shelf.hold({node_range[2 * nodes[level] - 2], node_range[2 * nodes[level] - 1]});
}

// A negative count asks how far a run from first may reach, with last as the limit, and leaves
// offset and position alone. Otherwise count panels are wanted and get a place, counted from 1:
// first 4 and count 3 give last 6. An empty run is refused.
template <class Int>
void place_run(panel_store& store, int64_t kind, Int first, Int& last, Int& count, int64_t& offset,
               int64_t& position) {
  const supernode_range asked{first, count < 0 ? last : first + count - 1};
  panel_shelf& shelf = store.shelf(kind, asked);
  if (count >= 0) offset = position = shelf.make_way_for(asked) + 1;
  // If not even the first panel fits, head_that_fits answers first - 1 and the count becomes 0,
  // without a failure.
  last = static_cast<Int>(count < 0 ? shelf.head_that_fits(asked).last : asked.last);
  count = last - first + 1;
}

// Turns an index into the panels as they would lie in memory into one into the window: with
// start(s) 100 and the panel at place 20, position 105 becomes 25. If s isn't held, position and
// ld keep their values.
bool find_panel(panel_store& store, int64_t kind, int64_t s, int64_t& position, int64_t& ld) {
  const panel_shelf& shelf = store.shelf(kind, {s, s});
  const std::optional<int64_t> place = shelf.place_of(s);
  if (!place) return false;
  position += *place - shelf.start(s);
  // The list of rows is as long as the lower panel is high. The upper panel lacks the diagonal
  // block: 10 rows and 30 lower elements make 3 columns, so its ld is 7.
  ld = store.shelf(panel_kind::rows).length(s);
  if (static_cast<panel_kind>(kind) == panel_kind::upper) ld -= store.shelf(panel_kind::lower).length(s) / ld;
  return true;
}

// True means that s is in the window already: only position matters then, and count isn't set.
// False comes with a new run that the driver must read through read_run before its panels count as
// held.
template <class Int>
bool find_in_sweep(panel_store& store, int64_t kind, int64_t s, char direction, int64_t& offset,
                   int64_t& position, Int& count) {
  offset = position = 1;  // inside the window, whatever happens
  panel_shelf& shelf = store.shelf(kind, {s, s});
  if (const std::optional<int64_t> place = shelf.place_of(s)) {
    position = *place + 1;
    return true;
  }
  // The run extends from s the way the sweep goes, so the panels needed next come with the same
  // read. With 100 elements a panel, room for 350 and s = 9 going backward, it is 7 to 9.
  const supernode_range run =
      direction == 'F' ? shelf.head_that_fits({s, shelf.all().last}) : shelf.tail_that_fits({1, s});
  // Throws if s alone is larger than the room behind the branch, because the run is then empty.
  offset = shelf.make_way_for(run) + 1;
  // Skips the panels of the run before s, 200 elements in the example. Going forward, s comes
  // first and the range is empty, which counts as 0.
  position = offset + shelf.length({run.first, s - 1});
  count = static_cast<Int>(run.last - run.first + 1);
  return false;
}

// Each start array needs supernodes + 1 entries, which the shelf copies. *result is set last, so a
// failure destroys the unfinished store and leaves the caller's pointer as it was.
void open_store(void** result, int64_t supernodes, std::span<const ozr::core::panel_layout> layouts) {
  auto made = std::make_unique<panel_store>();
  for (const auto& [kind, element_size, start, contents] : layouts)
    made->shelf(kind).lay_out(supernodes, element_size, [start](int64_t s) { return start[s - 1]; });
  // The lengths of the shelves decide where each kind lies in the file, so the layouts come before
  // this call and the writes after it.
  made->make_file();
  for (const auto& [kind, element_size, start, contents] : layouts) {
    // A kind without contents has its place in the file but stays marked as unwritten.
    if (contents) made->write(made->shelf(kind), {1, supernodes}, contents);
  }
  *result = made.release();
}

}  // namespace

extern "C" {

OZR_API int32_t ozr_core_open_store(void** store, int64_t supernodes, const ozr::core::panel_layout* layouts,
                                    int64_t count) {
  return error_of([&] { return open_store(store, supernodes, {layouts, static_cast<size_t>(count)}), 0; });
}
OZR_API void ozr_core_close_store(void* store) { delete static_cast<panel_store*>(store); }
OZR_API int32_t ozr_core_forget_factor(void* store) {
  return error_of([&] { return static_cast<panel_store*>(store)->forget_factor(), 0; });
}
// Counts elements, not bytes. The buffer is the driver's; the store only keeps track of places in
// it. Until this call the capacity is 0.
OZR_API void ozr_core_open_window(void* store, panel_kind kind, int64_t elements) {
  static_cast<panel_store*>(store)->shelf(kind).open_window(elements);
}
// Null is the only sign of failure, as the code is dropped. The store owns the array, and another
// call for the same one replaces it, which ends the old pointer.
OZR_API void* ozr_core_make_store_array(void* store, store_array which, int64_t bytes) {
  void* made = nullptr;
  error_of([&] { return made = static_cast<panel_store*>(store)->make_array<std::byte>(which, bytes), 0; });
  return made;
}
// Clears what it answers, so that a failure isn't reported again after a later solve.
OZR_API int32_t ozr_core_take_store_failure(void* store) {
  return std::exchange(static_cast<panel_store*>(store)->last_failure, 0);
}

// Null stands for a lack of memory as well as for a file that couldn't be made.
OZR_API void* ozr_core_open_file(int64_t bytes) {
  auto made = std::unique_ptr<value_file>(new (std::nothrow) value_file(bytes));
  return made && *made ? made.release() : nullptr;
}
OZR_API void ozr_core_close_file(void* file) { delete static_cast<value_file*>(file); }
}

// Unnamed parameters aren't used, but they keep the others in the places where the drivers pass
// them. The answers differ: look_set_pnls gives 1 for a failure, while look_kpanel and look_set_fb
// give 1 for a panel in the window. These two also give 0 after a failure, so only the status
// tells an absent panel from an error.
#define OZR_EXPORT_SERVICES(mark, Int)                                                                       \
  extern "C" {                                                                                               \
  OZR_API void ozr_pds_##mark##tembrix_read_kpanel_ooc(void* state, const Int* kind, const Int* s,           \
                                                       const int64_t* rows, const int64_t* ld,               \
                                                       const int64_t* columns, void* to, const Int*,         \
                                                       Int* status) {                                        \
    serve(state, status, [&](panel_store& store) { store.read_tail(*kind, *s, *rows, *ld, *columns, to); }); \
  }                                                                                                          \
  OZR_API void ozr_pds_##mark##tembrix_read_npanels_ooc(void* state, const Int* kind, const Int*,            \
                                                        const Int* first, const Int* last, const int64_t*,   \
                                                        const Int*, void* to, const Int*, const Int*,        \
                                                        Int* status) {                                       \
    serve(state, status, [&](panel_store& store) { store.read_run(*kind, {*first, *last}, to); });           \
  }                                                                                                          \
  OZR_API void ozr_pds_##mark##tembrix_write_jpanel_ooc(void* state, const Int* kind, const Int* s,          \
                                                        const int64_t* length, const void* from, const Int*, \
                                                        Int* status) {                                       \
    serve(state, status, [&](panel_store& store) { write_panel(store, *kind, *s, *length, from); });         \
  }                                                                                                          \
  OZR_API void ozr_pds_##mark##ooc_set_branch(void* state, const Int* kind, const Int* levels,               \
                                              const Int* nodes, const Int* node_range, const Int*,           \
                                              const int64_t*, const Int*, Int* status) {                     \
    serve(state, status, [&](panel_store& store) { set_branch(store, *kind, *levels, nodes, node_range); }); \
  }                                                                                                          \
  OZR_API Int ozr_pds_##mark##ooc_look_set_pnls(void* state, const Int* kind, const Int* first, const Int*,  \
                                                const int64_t*, Int* last, const char*, int64_t* offset,     \
                                                int64_t* position, Int* count, const Int*, Int* status,      \
                                                int64_t) {                                                   \
    return !serve(state, status, [&](panel_store& store) {                                                   \
      place_run(store, *kind, *first, *last, *count, *offset, *position);                                    \
    });                                                                                                      \
  }                                                                                                          \
  OZR_API Int ozr_pds_##mark##ooc_look_kpanel(void* state, const Int* kind, const Int* s, const Int*,        \
                                              int64_t* position, int64_t* ld, const Int*, Int* status) {     \
    bool found = false;                                                                                      \
    serve(state, status, [&](panel_store& store) { found = find_panel(store, *kind, *s, *position, *ld); }); \
    return found;                                                                                            \
  }                                                                                                          \
  OZR_API void ozr_pds_##mark##ooc_ini_struc(void* state, const Int* kind, const Int* supernodes,            \
                                             const Int*, Int* status) {                                      \
    serve(state, status, [&](panel_store& store) { store.shelf(*kind, {1, *supernodes}).clear_window(); });  \
  }                                                                                                          \
  OZR_API Int ozr_pds_##mark##ooc_look_set_fb(void* state, const Int* kind, const Int* s, const Int*,        \
                                              const int64_t*, const Int*, const char* direction,             \
                                              int64_t* offset, int64_t* position, Int* count, const Int*,    \
                                              Int* status, int64_t) {                                        \
    bool found = false;                                                                                      \
    serve(state, status, [&](panel_store& store) {                                                           \
      found = find_in_sweep(store, *kind, *s, *direction, *offset, *position, *count);                       \
    });                                                                                                      \
    return found;                                                                                            \
  }                                                                                                          \
  }                                                                                                          \
  OZR_FOR_PANEL_SERVICES(OZR_CHECK_TYPE, mark, Int)
// C linkage leaves parameter types out of the symbol, so a mismatch would still link. This stops
// the build instead.
#define OZR_CHECK_TYPE(mark, Int, service, name) \
  static_assert(std::is_same_v<decltype(ozr_pds_##mark##name), ozr::core::panel_service<Int>::service>);
OZR_FOR_TEMBRIX_WIDTHS(OZR_EXPORT_SERVICES)

#define OZR_EXPORT_ARRAYS(mark, Int, R)                                                                   \
  extern "C" OZR_API void* ozr_pds_##mark##get_from_c_structure(const Int* number, void* const* handle) { \
    return static_cast<const panel_store*>(*handle)->array(*number);                                      \
  }
OZR_FOR_TEMBRIX_BUILDS(OZR_EXPORT_ARRAYS)

}  // namespace ozr_core::tembrix
