// The stores in which the panels of a factor record lie, and the display of progress.
#include "common/core/record_services.h"

#include "ozr/tembrix.h"
#include "platform/core/services.h"
#include "platform/core/tembrix/value_file.h"

namespace ozr_core::tembrix {
namespace {

using namespace ozr;
using namespace ozr::tembrix;

// Whether move(file, position, length) could move some values of a store.
template <class Move>
bool move_values(const void* store, std::int64_t first, std::int64_t count, std::int64_t size,
                 const Move& move) {
  // Both are byte values, made from a position and a length in elements: 50 elements of 16 bytes
  // from element 10 on are bytes 160 to 959.
  std::int64_t position = 0, length = 0;
  // The builtin answers true on overflow, so a wrapped position can't reach the file.
  if (__builtin_mul_overflow(first, size, &position) || __builtin_mul_overflow(count, size, &length))
    return false;
  // `store` is an untyped pointer of the record and must point to a `value_file`; null ends here
  // as a failure.
  return store && move(*static_cast<const value_file*>(store), position, length);
}

// The lambda only binds the target buffer. An overflow, a null store and a failed read all give
// the same error word.
int read_store(const void* store, void* to, std::int64_t first, std::int64_t count, std::int64_t size) {
  const auto read = [&](const value_file& file, auto position, auto length) {
    return file.read(position, length, to);
  };
  return move_values(store, first, count, size, read) ? 0 : OZR_TEMBRIX_FILE_NOT_READ;
}

// It differs from reading in the call and the error word, so that the caller can tell which
// direction failed.
int write_store(const void* store, const void* from, std::int64_t first, std::int64_t count,
                std::int64_t size) {
  const auto write = [&](const value_file& file, auto position, auto length) {
    return file.write(position, length, from);
  };
  return move_values(store, first, count, size, write) ? 0 : OZR_TEMBRIX_FILE_NOT_WRITTEN;
}

void print_per_cent(std::int32_t mode, std::int32_t per_cent) {
  // The cast to void lets the heading and the return share a statement.
  if (mode < 0) return void(ozr_serv_printf_s("Progress of the factorisation:\n"));
  // Zero is a multiple of ten too, so a display that starts at 0 shows it.
  if (per_cent % 10 == 0) ozr_serv_printf_s("%3d %%\n", per_cent);
}

}  // namespace

// The comparison serves as the index: the upper store is stores[1], and any other value of `store`
// picks stores[0].
#define OZR_EXPORT_STORE(name, Int, move)                                                              \
  extern "C" OZR_API std::int32_t name(const pds_factor_record<Int>* record, core::factor_store store, \
                                       void* buffer, std::int64_t first, std::int64_t count,           \
                                       std::int64_t size) {                                            \
    return move(record->stores[store == core::factor_store::upper], buffer, first, count, size);       \
  }
// R is not used here, since the caller gives the size of a value in bytes.
#define OZR_EXPORT_SERVICES(b, Int, R)                                                 \
  OZR_EXPORT_STORE(ozr_pds_##b##pds_ooc_read, Int, read_store)                         \
  OZR_EXPORT_STORE(ozr_pds_##b##pds_ooc_write, Int, write_store)                       \
  extern "C" OZR_API void ozr_pds_##b##prints_per_cent(const std::int32_t* mode,       \
                                                       const std::int32_t* per_cent) { \
    print_per_cent(*mode, *per_cent);                                                  \
  }
OZR_FOR_TEMBRIX_BUILDS(OZR_EXPORT_SERVICES)

}  // namespace ozr_core::tembrix
