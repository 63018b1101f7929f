// Shows the library at work.
//
//   demo            a dense system on one thread and on all cores, then a sparse one from a 3D grid
//   demo FILE       the sparse system of a Matrix Market file
#include <cstdio>
#include <exception>

#include "demo/demo.h"

int main(int count, char** arguments) {
  try {
    if (count > 1) {
      solve_sparse(read_matrix_market(arguments[1]));
    } else {
      solve_dense(4000);
      solve_sparse(cube(60));
    }
  } catch (const std::exception& failure) {
    std::fprintf(stderr, "demo: %s\n", failure.what());
    return 1;
  }
}
