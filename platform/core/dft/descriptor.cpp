// Makes, prepares and frees the nodes of Fourier descriptors. The layer makes the chain of a descriptor,
// fills it and calls the commit functions here.
#include "platform/core/dft/node.h"

using namespace ozr;
using namespace ozr_core;

namespace ozr_core {
namespace {

// A node stores instances of this as plain function pointers. The member pointer and the direction
// are template arguments, so each instance is tied to one transform of the node and needs no
// lookup at run time.
template <class R, auto line, bool forward>
int32_t run_line(const void* source, void* target, const dft_node* node, void* workspace) {
  using complex = std::complex<R>;
  (core_node<R>(*node).*line)
      .template run<forward>(static_cast<const complex*>(source), static_cast<complex*>(target),
                             static_cast<complex*>(workspace));
  return 0;
}

// The tables are filled in a local workspace first, so running out of memory leaves the node's
// previous tables and transform as they were.
template <auto line, class R>
int32_t prepare(fft_node<R>& node) {
  using transform = std::remove_reference_t<decltype(node.*line)>;
  workspace<std::complex<R>> tables(transform::table_size(node.length));
  if (!tables || !transform::fill_tables(node.length, tables.data())) return OZR_DFT_NO_MEMORY;
  // The transform keeps a bare pointer into the tables. Moving them into the node must therefore
  // hand over the same memory, and they have to live as long as the transform is used.
  node.*line = {node.length, tables.data()};
  node.tables = std::move(tables);
  // In bytes, not elements: a work size of 1000 complex floats gives 8000. plan_four_steps
  // compares this number with its threshold.
  node.workspace_bytes = (node.*line).work_size() * sizeof(std::complex<R>);
  if constexpr (fft_node<R>::is_single) {
    node.forward_single = run_line<R, line, true>;
    node.backward_single = run_line<R, line, false>;
  } else {
    node.forward_double = run_line<R, line, true>;
    node.backward_double = run_line<R, line, false>;
  }
  return 0;
}

template <class R>
int32_t free_node(dft_node* node) {
  // The plan owns two line nodes, which come back here through free_nodes. This has to happen
  // while the root is still alive.
  free_four_steps(core_node<R>(*node));
  std::destroy_at(&core_node<R>(*node));
  ozr_serv_free(node);
  return 0;
}

// Leaves the node's length unset and writes the result only on success.
template <class R>
int32_t create_node(dft_node** result, int32_t domain, int32_t rank, const dft_dimension* dimensions,
                    void* context) {
  fft_node<R>* const node = new_node<R>();
  if (!node) return OZR_DFT_NO_MEMORY;
  node->context = context;
  node->flags = dft_node::uncommitted;
  node->domain = domain;
  node->rank = rank;
  node->dimensions = dimensions;
  // These lead back into the node itself, so a bytewise copy would go on using the storage of the
  // first one.
  node->words = node->own_words;
  node->thread_services = node->own_services;
  node->placement = dft_node::in_place;
  node->whole_forward_scale = node->whole_backward_scale = 1;
  *result = node;
  return 0;
}

template <class R>
int32_t create_line(ozr_dft_descriptor** descriptor, int32_t domain, int64_t length) {
  if (length < 1 || (domain != OZR_DFT_COMPLEX && domain != OZR_DFT_REAL)) return OZR_DFT_INVALID;
  dft_node* root = nullptr;
  if (const int32_t status = create_node<R>(&root, domain, 1, nullptr, nullptr)) return status;
  // The dimension record lives in the node and so lasts as long as it does. That is why the node
  // is created without dimensions and gets them here.
  core_node<R>(*root).own_dimension = {length, {1, 1}, {}};
  root->dimensions = &core_node<R>(*root).own_dimension;
  *descriptor = reinterpret_cast<ozr_dft_descriptor*>(root);
  return 0;
}

// Stops at the first failure. Nodes prepared by then keep their tables until they are freed or
// committed again.
template <class R>
int32_t commit(dft_node* root) {
  for (dft_node* node = root; node; node = node->next)
    if (const int32_t status = prepare_line(core_node<R>(*node))) return status;
  // Comes last because it reads the root's workspace size. By default only work above 8 MiB, or
  // 1048576 complex floats, gets a plan; a prime length never does, as it has no divisor to make
  // rows of.
  return plan_four_steps(core_node<R>(*root));
}

}  // namespace

template <class R>
int32_t prepare_line(fft_node<R>& node) {
  if (node.length < 1) return OZR_DFT_INVALID;
  // Only the node with index 0 of a real transform runs real lines; the others run complex ones.
  return node.domain == OZR_DFT_REAL && node.index == 0 ? prepare<&fft_node<R>::real_line>(node)
                                                        : prepare<&fft_node<R>::line>(node);
}
template int32_t prepare_line(fft_node<float>&);
template int32_t prepare_line(fft_node<double>&);

void free_nodes(dft_node* first) {
  while (first) {
    // Read before the node's memory is given back.
    dft_node* const next = first->next;
    // The precision selects the destructor, so it must be the one the node was created with.
    first->precision == first->single_precision ? free_node<float>(first) : free_node<double>(first);
    first = next;
  }
}

}  // namespace ozr_core

extern "C" {

// Describes `rank` dimensions, whose records must outlive the node. The layer makes the other nodes of a
// chain with it.
OZR_API int32_t ozr_dft_create_node(dft_node** node, int32_t precision, int32_t domain, int32_t rank,
                                    const dft_dimension* dimensions, void* context) {
  // Every precision other than single counts as double.
  return precision == dft_node::single_precision
             ? create_node<float>(node, domain, rank, dimensions, context)
             : create_node<double>(node, domain, rank, dimensions, context);
}

int32_t ozr_dft_create_descriptor_s_1d(ozr_dft_descriptor** descriptor, int32_t domain, int64_t length) {
  return create_line<float>(descriptor, domain, length);
}
int32_t ozr_dft_create_descriptor_d_1d(ozr_dft_descriptor** descriptor, int32_t domain, int64_t length) {
  return create_line<double>(descriptor, domain, length);
}

// Frees the whole chain behind the descriptor. Clearing the pointer makes a second call find an
// empty chain and do nothing.
int32_t ozr_dft_free_descriptor(ozr_dft_descriptor** descriptor) {
  free_nodes(reinterpret_cast<dft_node*>(*descriptor));
  *descriptor = nullptr;
  return 0;
}

// The four entry points of a precision share one body, since domain, rank and lengths are read
// from the nodes.
#define OZR_COMMIT(p, R)                                                                                  \
  OZR_API int32_t ozr_dft_commit_descriptor_core_##p##_c2c_1d(dft_node* root) { return commit<R>(root); } \
  OZR_API int32_t ozr_dft_commit_descriptor_core_##p##_c2c_md(dft_node* root) { return commit<R>(root); } \
  OZR_API int32_t ozr_dft_commit_descriptor_core_##p##_r2c_1d(dft_node* root) { return commit<R>(root); } \
  OZR_API int32_t ozr_dft_commit_descriptor_core_##p##_r2c_md(dft_node* root) { return commit<R>(root); }
OZR_FOR_REAL_TYPES(OZR_COMMIT)
}
