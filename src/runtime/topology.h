// The machine as thread counts see it.
#pragma once

#include <algorithm>

#include "platform/os/resources.h"

namespace ozr {

struct topology {
  int nodes;
  int cores_per_node;
  int logical;
  bool hyper_threading;

  constexpr int cores() const { return nodes * cores_per_node; }
  friend constexpr bool operator==(const topology&, const topology&) = default;
};

// Every node counts as many cores as the others, so a remainder is left out; each has one at least.
constexpr topology topology_of(const os::processors& usable) {
  return {usable.nodes, std::max(1, usable.cores / usable.nodes), usable.logical,
          usable.cores != usable.logical};
}

// This machine, read at the first call.
const topology& machine();

}  // namespace ozr
