// Nodes of Fourier descriptors, with what the core keeps in them.
#pragma once

#include <memory>
#include <new>

#include "common/core/dft_records.h"
#include "common/workspace.h"
#include "ozr/dft.h"
#include "platform/core/dft/real_line.h"
#include "platform/core/services.h"

namespace ozr_core {

using ozr::workspace;

template <class R>
struct fft_node : ozr::dft_node {
  static constexpr bool is_single = sizeof(R) == sizeof(float);

  workspace<std::complex<R>> tables;
  line_transform<R> line;            // works on those
  real_line_transform<R> real_line;  // does instead, in the root of real data
  ozr::dft_dimension own_dimension;  // where no caller describes the dimensions
  int64_t own_words[5];
  void* own_services[static_cast<int>(ozr::dft_thread_service::count)];
};

template <class R>
fft_node<R>& core_node(ozr::dft_node& node) {
  return static_cast<fft_node<R>&>(node);
}
template <class R>
const fft_node<R>& core_node(const ozr::dft_node& node) {
  return static_cast<const fft_node<R>&>(node);
}

// Null when memory is refused.
template <class R>
fft_node<R>* new_node() {
  void* block = ozr_serv_malloc(sizeof(fft_node<R>), 0);
  if (!block) return nullptr;
  auto* const node = new (block) fft_node<R>();
  node->precision = fft_node<R>::is_single ? node->single_precision : node->double_precision;
  return node;
}

// Makes the functions of the node's line work, for its length. Returns a status.
template <class R>
int32_t prepare_line(fft_node<R>& node);

// Frees the node and all that follow it.
void free_nodes(ozr::dft_node* first);

// Gives the root of a long line a plan for four steps, and takes it back. Returns a status.
template <class R>
int32_t plan_four_steps(fft_node<R>& root);
template <class R>
void free_four_steps(fft_node<R>& root);

}  // namespace ozr_core
