// Tuning queries. The threaded layer asks some that LAPACK doesn't know, and wants other answers to some that
// it does; these have a rule here. LAPACK's own answers serve the rest.
#include <cstring>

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
    // Longest run of block columns that one job updates.
    {"GETRF", 17, [](const sizes&) -> int64_t { return 4; }},
    // Every block step costs three parallel calls, so blocks are larger than a sequential inverse would take
    // them.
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
  for (const rule& r : rules)
    if (*query == r.query && routine[0] && strcmp(routine + 1, r.routine) == 0)
      return ozr_core::tuned(routine, *query, r.answer({*n1, *n2, *n3, *n4}));
  return ozr_core::tuned(routine, *query,
                         ilaenv_(query, routine, options, n1, n2, n3, n4, strlen(routine), strlen(options)));
}
}
