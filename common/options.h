// The option letters of the Fortran-style interfaces, read once at the boundary. Inside, nobody
// compares characters.
#pragma once

#include "common/element.h"

namespace ozr {

// The value of each is the letter by which the core knows it.
enum class transpose : char { no = 'N', yes = 'T', conjugate = 'C' };
enum class triangle : char { lower = 'L', upper = 'U' };
enum class side : char { left = 'L', right = 'R' };
enum class diagonal : char { stored = 'N', unit = 'U' };

// A caller's letter, which comes in either case.
constexpr char capital(char letter) { return static_cast<char>(letter & ~0x20); }
constexpr bool is_letter(char letter, char wanted) { return capital(letter) == wanted; }

// Any letter but "N" transposes; for real elements conjugation means nothing.
template <class T>
constexpr transpose parse_transpose(char letter) {
  if (is_letter(letter, 'N')) return transpose::no;
  return is_complex<T> && is_letter(letter, 'C') ? transpose::conjugate : transpose::yes;
}

constexpr triangle parse_triangle(char letter) {
  return is_letter(letter, 'U') ? triangle::upper : triangle::lower;
}
constexpr side parse_side(char letter) { return is_letter(letter, 'L') ? side::left : side::right; }
constexpr diagonal parse_diagonal(char letter) {
  return is_letter(letter, 'U') ? diagonal::unit : diagonal::stored;
}

// An option as Fortran-style routines take it: by the address of its letter.
template <class Option>
const char* letter(const Option& option) {
  static_assert(sizeof option == 1);
  return reinterpret_cast<const char*>(&option);
}

constexpr triangle opposite(triangle of) { return of == triangle::upper ? triangle::lower : triangle::upper; }

}  // namespace ozr
