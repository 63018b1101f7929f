// All eigenpairs in an interval, of a symmetric matrix that only the caller knows. Each call goes on from the
// request that the caller has just met; all that it needs of earlier calls stands in the arguments.
//
// The caller's blocks are row-major. The complex block has room for two column-major ones, on which the work
// is done, and the shift keeps an estimate of the matrix's norm.
#include "src/eigen/subspace.h"

namespace ozr::eigen {

// What the filter solver wants of its caller, on row-major blocks of vectors.
enum class filter_request : std::int64_t {
  evaluate_filter = -101,  // the filter's values at the approximate eigenvalues
  apply_filter = -100,     // X := filter(A) work
  start = -1,
  done = 0,       // work holds the vectors
  multiply = 30,  // work := A X
  copy = 40       // work := X
};

// What the filter solver works with besides, and keeps between requests.
template <class T>
struct filter_state {
  filter_request request = filter_request::start;
  std::complex<T> shift;
  T* work;                        // order x subspace
  std::complex<T>* complex_work;  // the same
  T* projected;                   // subspace x subspace
  T* filter_values;               // subspace
};

namespace {

template <class T>
interval_answer go_on(int64_t n, filter_state<T>& state, interval_search<T>& search) {
  const int64_t m = search.subspace;
  T* const x = reinterpret_cast<T*>(state.complex_work);
  T* const ax = x + n * m;
  const auto receive = [&](const T* by_rows, T* block) { core::transpose_copy(m, n, by_rows, m, block, n); };
  const auto send = [&](const T* block, T* by_rows) { core::transpose_copy(n, m, block, n, by_rows, m); };
  const auto ask = [&](filter_request next) {
    state.request = next;
    return interval_answer::success;
  };
  const filter_request met = std::exchange(state.request, filter_request::done);
  if (!is_valid(search, n)) return interval_answer::invalid;
  switch (met) {
    case filter_request::start:
      search.round = -1;  // before the first, a product with random vectors tells the norm
      fill_with_noise(search.vectors, n * m);
      return ask(filter_request::multiply);
    case filter_request::copy:
      return ask(filter_request::apply_filter);
    case filter_request::apply_filter:
      receive(search.vectors, x);
      if (!orthonormalise(n, m, x)) return interval_answer::no_memory;
      send(x, search.vectors);
      return ask(filter_request::multiply);
    case filter_request::multiply: {
      if (search.round < 0) {
        state.shift = core::nrm2(n * m, state.work, 1) / core::nrm2(n * m, search.vectors, 1);
        search.round = 0;
        return ask(filter_request::copy);
      }
      receive(state.work, ax);
      const interval_answer taken = take_ritz_pairs(search, n, x, ax, state.projected);
      return taken == interval_answer::success ? ask(filter_request::evaluate_filter) : taken;
    }
    case filter_request::evaluate_filter: {
      const T norm = std::max({state.shift.real(), -search.values[0], search.values[m - 1]});
      const std::optional<interval_answer> verdict = judge_round(search, n, state.filter_values, norm);
      if (!verdict) {
        send(x, search.vectors);
        return ask(filter_request::copy);
      }
      keep_inside(search, n, m, x);
      send(x, state.work);
      return *verdict;
    }
    default:
      return interval_answer::invalid;
  }
}

}  // namespace
}  // namespace ozr::eigen

#define OZR_EXPORT(p, T)                                                                           \
  extern "C" OZR_API void ozr_feast_##p##feast_srci_pfilter(                                       \
      ozr::eigen::filter_request* request, const int64_t* n, std::complex<T>* shift, T* work,      \
      std::complex<T>* complex_work, T* projected, T*, OZR_INTERVAL_SEARCH(T), T* filter_values) { \
    using namespace ozr::eigen;                                                                    \
    filter_state<T> state = {*request, *shift, work, complex_work, projected, filter_values};      \
    with_search('U', OZR_SEARCH_ARGUMENTS, [&](interval_search<T>& search) {                       \
      const interval_answer answer = go_on(*n, state, search);                                     \
      (*parameters)[interval_parameters::first_column] = 1;                                        \
      (*parameters)[interval_parameters::columns] = search.subspace;                               \
      return answer;                                                                               \
    });                                                                                            \
    *request = state.request;                                                                      \
    *shift = state.shift;                                                                          \
  }
OZR_FOR_REAL_TYPES(OZR_EXPORT)
