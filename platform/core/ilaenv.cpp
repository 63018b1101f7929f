// Tuning queries. The threaded layer asks some that LAPACK doesn't know, and wants other answers to some that
// it does; these have a rule here. LAPACK's own answers serve the rest.
#include <algorithm>
#include <cmath>
#include <cstring>
#include <iterator>
#include <limits>

#include "common/core/tuning.h"
#include "common/work_time.h"
#include "ozr/types.h"
#include "platform/core/core.h"
#include "platform/core/services.h"

namespace {

using ozr::core::query;

struct sizes {
  char type;  // S, D, C or Z
  int64_t n1, n2, n3, n4;

  int64_t shorter() const { return std::min(n1, n2); }

  // On one core, at the speed of large products.
  ozr::work_time time(int64_t multiplications) const {
    switch (type) {
      case 'S':
        return ozr::product_time<float>(multiplications);
      case 'D':
        return ozr::product_time<double>(multiplications);
      case 'C':
        return ozr::product_time<ozr_complex8>(multiplications);
      default:
        return ozr::product_time<ozr_complex16>(multiplications);
    }
  }
  bool takes(double microseconds, int64_t multiplications) const {
    return time(multiplications) >= ozr::work_time(microseconds);
  }
};

struct rule {
  const char* routine;  // without the letter of its type; ? stands for any letter
  query what;
  int64_t (*answer)(const sizes&);
};

// Blocks of whole vectors, as many as make up n, within limits.
int64_t part_of(int64_t n, int64_t blocks, int64_t least, int64_t most) {
  return std::clamp(n / blocks / 8 * 8, least, most);
}

constexpr int64_t never = std::numeric_limits<int64_t>::max();

// The first size asks up to how many lines plane rotations are applied as they come (1), or aren't multiplied together
// (3). That never pays for few sequences, which the second size tells.
int64_t rotation_crossover(const sizes& s, int64_t few_sequences) {
  constexpr int64_t few_lines = 30;
  return s.n1 == 3 && s.n2 < few_sequences ? never : few_lines;
}

// Answers that depend on the time of a whole routine are measured at the size where all threads begin to be
// faster than one. That takes much longer than the start of some threads, as small factorisations live on
// panels, which one thread works on.
constexpr rule rules[] = {
    // The fastest way for so many threads, which the third size tells: blocks on all of them (0) or on one (2),
    // or LAPACK's own (1). The columns that a wide matrix has more than rows need no panels. On one thread
    // blocks gain nothing for tall matrices and for those of complex doubles.
    {"GETRF", query::way,
     [](const sizes& s) -> int64_t {
       const int64_t k = s.shorter();
       if (k < 150 && !s.takes(20, k * k * (s.n2 - k))) return 1;
       const double least = s.n1 > s.n2 ? 140 : 80;  // panels take most of the time of a tall matrix
       if (s.n3 > 1 && s.takes(least, k * k * (std::max(s.n1, s.n2) - 2 * k / 3))) return 0;
       return s.n1 >= 2 * s.n2 || (s.type == 'Z' && s.n2 < 2 * s.n1) ? 1 : 2;
     }},
    // Width of the first panels, and the longest run of block columns that one job updates. Narrow panels are
    // soon done, wide ones make the products fast.
    {"GETRF", query::block, [](const sizes& s) { return part_of(s.shorter(), 16, 32, 256); }},
    {"GETRF", query::longest_run, [](const sizes& s) -> int64_t { return s.shorter() < 2000 ? 4 : 2; }},
    // The same for QR, whose panels take longer and so are narrower. One thread gains by blocks when the other side is
    // much longer, and with 512-bit vectors for medium real matrices.
    {"GEQRF", query::shortest_in_blocks,
     [](const sizes& s) {
       const int64_t k = s.shorter(), longer = std::max(s.n1, s.n2), work = k * k * (longer - k / 3);
       const bool is_medium_real =
           (s.type == 'S' || s.type == 'D') && !s.takes(3000, work) && ozr_serv_cpu_detect() == 7;
       return s.takes(200, work) && (s.n3 > 1 || longer >= 8 * k || is_medium_real) ? 0 : never;
     }},
    {"GEQRF", query::block,
     [](const sizes& s) {
       const bool is_panel = s.time(s.n1) >= 100 * ozr::product_time<float>(s.n2);
       return is_panel ? std::max(s.n2, int64_t{40}) : part_of(s.shorter(), 48, 40, 128);
     }},
    {"GEQRF", query::longest_run, [](const sizes& s) -> int64_t { return s.shorter() < 2000 ? 4 : 2; }},
    // Size of the first tiles; of the whole matrix, when LAPACK's own way is at least as fast. It is also the
    // largest block in one job, which the third size -3 asks for. In small matrices several
    // threads would wait for rows.
    {"POTRF", query::block,
     [](const sizes& s) {
       return s.takes(50, s.n1 * s.n1 * s.n1 / 6) ? std::min((64 + s.n1 / 32) / 8 * 8, int64_t{320}) : s.n1;
     }},
    {"POTRF", query::largest_alone,
     [](const sizes& s) {
       const ozr::work_time wait = 1.6 * ozr::row_slices_wait(s.n1) - ozr::work_time(20);
       return s.time(s.n1 * s.n1 * s.n1 / 6) >= wait ? 0 : s.n1;
     }},
    // Size of the diagonal blocks, or of the whole matrix. Blocks are faster on one thread as well.
    {"TRTRI", query::block, [](const sizes& s) { return s.n1 < 90 ? s.n1 : part_of(s.n1, 12, 64, 192); }},
    {"TRTRI", query::largest_alone,
     [](const sizes& s) { return s.takes(500, s.n1 * s.n1 * s.n1 / 6) ? 0 : s.n1; }},
    // Small reductions aren't worth threads.
    {"LATRD", query::largest_shared, [](const sizes& s) { return s.takes(8, s.n1 * s.n1) ? s.n1 : 0; }},
    // Rotations from the left (BDSQR), whose lines are columns, and from the right.
    {"BDSQR", query::most_as_they_come, [](const sizes& s) { return rotation_crossover(s, 8); }},
    {"STEQR", query::most_as_they_come, [](const sizes& s) { return rotation_crossover(s, 2); }},
    // Products with an orthogonal factor: reflectors in a block, and the fewest worth a block. The sizes are
    // those of the result and the number of reflectors. One thread does small problems best.
    {"??M??", query::block, [](const sizes& s) { return part_of(s.n3, 10, 64, 192); }},
    {"??M??", query::least_block,
     [](const sizes& s) -> int64_t { return s.takes(200, 2 * s.n1 * s.n2 * s.n3) ? 2 : never; }},
    // The orthogonal factor itself: reflectors in a block, and how many one thread applies best.
    {"??GQR", query::block, [](const sizes& s) { return part_of(s.n3, 10, 32, 128); }},
    {"??GQR", query::most_as_they_come,
     [](const sizes& s) -> int64_t { return s.takes(30, s.n1 * s.n2 * s.n3 * 2 / 3) ? 0 : never; }},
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
    return static_cast<int64_t>(r.what) == *query && routine[0] && matches(r.routine, routine + 1);
  };
  const rule* found = std::find_if(std::begin(rules), std::end(rules), applies);
  const int64_t answer = found != std::end(rules) ? found->answer({routine[0], *n1, *n2, *n3, *n4})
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
