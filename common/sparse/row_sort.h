// Sorts the indices of a line, ascending and in place, together with whatever belongs to them.
//
// Where a line names an index several times, the order in which its entries come out is fixed: both sorts
// below make the same exchanges on every machine, for every way to cut the work.
#pragma once

#include <algorithm>
#include <cstdint>
#include <utility>

namespace ozr::sparse {

// An array that moves with the keys: `size` elements belong to each.
template <class E>
struct companion {
  E* elements;
  std::int64_t size = 1;

  void exchange(std::int64_t i, std::int64_t j) const {
    if (size == 1) {
      std::swap(elements[i], elements[j]);
    } else {
      std::swap_ranges(elements + i * size, elements + (i + 1) * size, elements + j * size);
    }
  }
};

namespace detail {

template <class I, class... E>
void exchange(I* keys, std::int64_t i, std::int64_t j, const companion<E>&... companions) {
  std::swap(keys[i], keys[j]);
  (companions.exchange(i, j), ...);
}

// Keeps the order of equal keys.
template <class I, class... E>
void insertion_sort(I* keys, std::int64_t begin, std::int64_t end, const companion<E>&... companions) {
  for (std::int64_t next = begin + 1; next < end; ++next) {
    for (std::int64_t i = next; i > begin && keys[i] < keys[i - 1]; --i)
      exchange(keys, i, i - 1, companions...);
  }
}

// Cuts at the middle key, as long as there are `Shortest` keys. Equal keys go to both sides. Where one ascending run
// follows another, the middle parts off a key or two, again and again. So after more cuts than other lines need, their
// place changes.
template <std::int64_t Shortest, class I, class... E>
void quicksort(I* keys, std::int64_t begin, std::int64_t end, std::int64_t cuts,
               const companion<E>&... companions) {
  constexpr std::int64_t usual_cuts = 100;
  for (; end - begin >= Shortest; ++cuts) {
    const std::int64_t eighths = cuts < usual_cuts ? 4 : 1 + cuts % 7;
    const I pivot = keys[begin + (end - begin) * eighths / 8];
    std::int64_t i = begin, j = end - 1;
    while (i <= j) {
      while (keys[i] < pivot) ++i;
      while (pivot < keys[j]) --j;
      if (i <= j) exchange(keys, i++, j--, companions...);
    }
    // The longer part goes on in this loop, so that the stack stays short.
    if (j + 1 - begin < end - i) {
      quicksort<Shortest>(keys, begin, j + 1, cuts + 1, companions...);
      begin = i;
    } else {
      quicksort<Shortest>(keys, i, end, cuts + 1, companions...);
      end = j + 1;
    }
  }
  insertion_sort(keys, begin, end, companions...);
}

// Cuts at the median of the first, the middle and the last key, and leaves parts of up to 5 keys as they are.
// The pivot may move while the others are compared with it.
template <class I, class... E>
void rough_sort(I* keys, std::int64_t begin, std::int64_t end, const companion<E>&... companions) {
  while (end - begin > 5) {
    const std::int64_t last = end - 1;
    std::int64_t pivot = begin + (last - begin) / 2;
    if (keys[pivot] < keys[begin]) exchange(keys, pivot, begin, companions...);
    if (keys[last] < keys[pivot]) {
      exchange(keys, pivot, last, companions...);
      if (keys[pivot] < keys[begin]) exchange(keys, pivot, begin, companions...);
    }
    std::int64_t i = begin + 1, j = last - 1;
    while (i <= j) {
      while (keys[i] < keys[pivot]) ++i;
      while (keys[pivot] < keys[j]) --j;
      if (i < j) {
        exchange(keys, i, j, companions...);
        pivot = pivot == i ? j : pivot == j ? i : pivot;
      }
      if (i <= j) ++i, --j;
    }
    if (j + 1 - begin < end - i) {
      rough_sort(keys, begin, j + 1, companions...);
      begin = i;
    } else {
      rough_sort(keys, i, end, companions...);
      end = j + 1;
    }
  }
}

}  // namespace detail

// Longer lines have a sort of their own, which suits keys in any order.
constexpr std::int64_t longest_quicksort = 900000;

template <class I, class... E>
void sort_row(I* keys, std::int64_t n, const companion<E>&... companions) {
  // Either sort would leave such a line alone, more slowly.
  const auto not_ascending = [](I left, I right) { return left >= right; };
  if (n < 2 || std::adjacent_find(keys, keys + n, not_ascending) == keys + n) return;
  if (n <= longest_quicksort) return detail::quicksort<5>(keys, 0, n, 0, companions...);
  detail::rough_sort(keys, 0, n, companions...);
  detail::insertion_sort(keys, 0, n, companions...);
}

// The sort by which the distributed direct solver groups its rows. It leaves equal keys in another order.
template <class I>
void sort_pairs(I* keys, std::int64_t n, const companion<I>& partners) {
  detail::quicksort<10>(keys, 0, n, 0, partners);
}

}  // namespace ozr::sparse
