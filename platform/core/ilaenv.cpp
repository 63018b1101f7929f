// Tuning queries. The threaded layer asks some that LAPACK doesn't know, and wants other answers to some that
// it does; these have a rule here. LAPACK's own answers serve the rest.
#include <algorithm>
#include <cmath>
#include <cstring>
#include <iterator>
#include <limits>

#include "ozr/types.h"
#include "platform/core/core.h"

namespace {

struct sizes {
  int64_t n1, n2, n3, n4;
};

struct rule {
  const char* routine;  // without the letter of its type; ? stands for any letter
  int64_t query;
  int64_t (*answer)(const sizes&);
};

// Blocks of whole vectors, as many as make up n, within limits.
int64_t part_of(int64_t n, int64_t blocks, int64_t least, int64_t most) {
  return std::clamp(n / blocks / 8 * 8, least, most);
}

// For few sequences it never pays to multiply rotations.
int64_t rotation_crossover(const sizes& s) {
  constexpr int64_t few_lines = 250, few_sequences = 12;
  return s.n1 == 3 && s.n2 < few_sequences ? std::numeric_limits<int64_t>::max() : few_lines;
}

constexpr rule rules[] = {
    // Whether one thread factors a matrix at least as fast as all of them.
    {"GETRF", 3, [](const sizes& s) -> int64_t { return std::min(s.n1, s.n2) < 130; }},
    // Width of the first panels, and the longest run of block columns that one job updates. Narrow panels are
    // soon done, wide ones make the products fast.
    {"GETRF", 1, [](const sizes& s) { return part_of(std::min(s.n1, s.n2), 16, 32, 256); }},
    {"GETRF", 17, [](const sizes& s) -> int64_t { return std::min(s.n1, s.n2) < 2000 ? 4 : 2; }},
    // The same for QR, whose panels take longer and so are narrower. Query 3 asks for the shortest side worth
    // all threads; for long matrices it is shorter.
    {"GEQRF", 3,
     [](const sizes& s) -> int64_t {
       return std::lround(
           std::sqrt(350.0 * 350 * 350 / static_cast<double>(std::max({s.n1, s.n2, int64_t{1}}))));
     }},
    {"GEQRF", 1, [](const sizes& s) { return part_of(std::min(s.n1, s.n2), 48, 40, 128); }},
    {"GEQRF", 17, [](const sizes& s) -> int64_t { return std::min(s.n1, s.n2) < 2000 ? 4 : 2; }},
    // Size of the first tiles; of the whole matrix, when one thread factors it at least as fast as all of
    // them. It is also the largest block in one job, which the third size -3 asks for.
    {"POTRF", 1,
     [](const sizes& s) { return s.n1 < 250 ? s.n1 : std::min((64 + s.n1 / 32) / 8 * 8, int64_t{320}); }},
    // Size of the diagonal blocks, or of the whole matrix.
    {"TRTRI", 1, [](const sizes& s) { return s.n1 < 150 ? s.n1 : part_of(s.n1, 12, 64, 192); }},
    // The largest order of which threads share the reduction; small ones aren't worth it.
    {"LATRD", 3, [](const sizes& s) { return s.n1 < 1000 ? 0 : s.n1; }},
    // Up to how many lines plane rotations are left to one thread (1), or aren't multiplied together (3). The
    // second size is the number of sequences.
    {"BDSQR", 3, rotation_crossover},
    {"STEQR", 3, rotation_crossover},
    // Products with an orthogonal factor: reflectors in a block, and the fewest worth a block. The sizes are
    // those of the result and the number of reflectors. One thread does small problems best.
    {"??M??", 1, [](const sizes& s) { return part_of(s.n3, 10, 64, 192); }},
    {"??M??", 2, [](const sizes& s) -> int64_t { return s.n1 * s.n2 * s.n3 < 220 * 220 * 220 ? 1000 : 2; }},
    // The orthogonal factor itself: reflectors in a block, and how many one thread applies best.
    {"??GQR", 1, [](const sizes& s) { return part_of(s.n3, 10, 64, 128); }},
    {"??GQR", 3, [](const sizes&) -> int64_t { return 200; }},
};

bool matches(const char* pattern, const char* text) {
  for (; *pattern && *text; ++pattern, ++text)
    if (*pattern != '?' && *pattern != *text) return false;
  return *pattern == *text;
}

}  // namespace

extern "C" {

int64_t ilaenv_(const int64_t* query, const char* routine, const char* options, const int64_t*,
                const int64_t*, const int64_t*, const int64_t*, size_t routine_length, size_t options_length);

// Both texts end with a 0. A test sets an answer by the routine's name and the number of the query.
OZR_API int64_t ozr_lapack_ilaenv(const int64_t* query, const char* routine, const char* options,
                                  const int64_t* n1, const int64_t* n2, const int64_t* n3,
                                  const int64_t* n4) {
  const auto applies = [&](const rule& r) {
    return r.query == *query && routine[0] && matches(r.routine, routine + 1);
  };
  const rule* found = std::find_if(std::begin(rules), std::end(rules), applies);
  const int64_t answer = found != std::end(rules) ? found->answer({*n1, *n2, *n3, *n4})
                                                  : ilaenv_(query, routine, options, n1, n2, n3, n4,
                                                            strlen(routine), strlen(options));
  return ozr_core::tuned(routine, *query, answer);
}

// Advice on the QR factorisation of tall matrices, for a type s, d, c or z counted from 0: the height of what
// is factored at a time as a multiple of n (2), and the most ranges of rows (6). Each step rounds the
// triangle that the next one starts from, so narrow matrices have high steps, not many.
OZR_API int64_t ozr_lapack_ilaenv_dt(int64_t, int64_t, int64_t what, int64_t, int64_t n) {
  constexpr int64_t least_multiple = 8, least_height = 4000, ranges = 64;
  const int64_t height = std::max(least_multiple, least_height / std::max<int64_t>(n, 1));
  return ozr_core::tuned("tall QR", what, what == 2 ? height : ranges);
}
}
