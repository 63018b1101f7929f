// Tuning queries. The threaded layer asks some that LAPACK doesn't know, and wants other answers to some that
// it does; these have a rule here. LAPACK's own answers serve the rest.
#include <algorithm>
#include <cstring>
#include <iterator>

#include "include/ozr/types.h"
#include "platform/core/core.h"

namespace {

struct sizes {
  int64_t n1, n2, n3, n4;
};

struct rule {
  const char* routine;  // without the letter of its type
  int64_t query;
  int64_t (*answer)(const sizes&);
};

constexpr rule rules[] = {
    // Whether one thread factors a matrix at least as fast as all of them.
    {"GETRF", 3, [](const sizes& s) -> int64_t { return std::min(s.n1, s.n2) < 300; }},
    // Width of a panel. The last size is -2 when threads ask for their jobs, -1 when a task graph holds them.
    {"GETRF", 1, [](const sizes& s) -> int64_t { return s.n4 == -2 ? 64 : 192; }},
    // Longest run of block columns that one job updates.
    {"GETRF", 17, [](const sizes&) -> int64_t { return 4; }},
    // Size of a tile, or of a matrix that one thread factors at least as fast as all of them. With -3 as the
    // third size:
    // the largest block in one job.
    {"POTRF", 1, [](const sizes& s) -> int64_t { return s.n3 == -3   ? 256
                                                        : s.n1 < 300 ? s.n1
                                                                     : 64; }},
    // Every block step costs three parallel calls, so blocks are larger than for a sequential inverse.
    {"TRTRI", 1, [](const sizes&) -> int64_t { return 256; }},
};

}  // namespace

extern "C" {

int64_t ilaenv_(const int64_t* query, const char* routine, const char* options, const int64_t*,
                const int64_t*, const int64_t*, const int64_t*, size_t routine_length, size_t options_length);

// Both texts end with a 0. A test sets an answer by the routine's name and the number of the query.
OZR_API int64_t ozr_lapack_ilaenv(const int64_t* query, const char* routine, const char* options,
                                  const int64_t* n1, const int64_t* n2, const int64_t* n3,
                                  const int64_t* n4) {
  const auto applies = [&](const rule& r) {
    return r.query == *query && routine[0] && strcmp(r.routine, routine + 1) == 0;
  };
  const rule* found = std::find_if(std::begin(rules), std::end(rules), applies);
  const int64_t answer = found != std::end(rules) ? found->answer({*n1, *n2, *n3, *n4})
                                                  : ilaenv_(query, routine, options, n1, n2, n3, n4,
                                                            strlen(routine), strlen(options));
  return ozr_core::tuned(routine, *query, answer);
}
}
