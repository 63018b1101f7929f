// The letters that exist for the options of BLAS routines. Any other is reported as an invalid argument.
#pragma once

#include <cstdint>

#include "common/core/services.h"

namespace ozr::core {

// A set of letters, in either case.
class letters {
 public:
  constexpr explicit letters(const char* capitals) {
    for (; *capitals; ++capitals) bits_ |= bit(*capitals);
  }
  constexpr bool have(char letter) const { return (letter & 0xC0) == 0x40 && (bits_ & bit(letter)) != 0; }

 private:
  static constexpr std::uint32_t bit(char letter) { return std::uint32_t{1} << (letter & 0x1F); }
  std::uint32_t bits_ = 0;
};

inline constexpr letters sides("LR"), triangles("UL"), diagonals("NU"), transpositions("NTC"),
    plain_or_transposed("NT"), plain_or_conjugated("NC");

// An option of a call.
struct option {
  const void* letter;
  letters known;

  constexpr bool exists() const { return known.have(*static_cast<const char*>(letter)); }
};

// Reports option number `position` of a routine.
[[gnu::cold, gnu::noinline]] inline void report_option(const char* routine, std::int64_t position) {
  char capitals[32] = {};
  for (int i = 0; routine[i] && i < 31; ++i)
    capitals[i] = static_cast<char>(routine[i] >= 'a' ? routine[i] - 0x20 : routine[i]);
  report_invalid(capitals, position);
}

// Whether one of a routine's options, which are its first arguments, doesn't exist. Then it has been reported. Small
// calls take so little time that a call for this would show.
template <class... Options>
[[gnu::always_inline]] inline bool refuses(const char* routine, const Options&... options) {
  std::int64_t position = 0;
  if (((++position, options.exists()) && ...)) [[likely]]
    return false;
  report_option(routine, position);
  return true;
}

}  // namespace ozr::core
