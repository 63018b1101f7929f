/* A small call of each family, which tells whether its result is right. */
#pragma once

#include <math.h>
#include <stdlib.h>
#include <string.h>

#include "ozr/blas.h"
#include "ozr/dft.h"
#include "ozr/eigen.h"
#include "ozr/graph.h"
#include "ozr/lapack.h"
#include "ozr/pdepl.h"
#include "ozr/sparse_qr.h"
#include "ozr/spblas.h"
#include "ozr/tembrix_cluster.h"

/* A diagonal matrix with the numbers from 1 on, dense and by rows. */
enum { dense_order = 200, dense_size = dense_order * dense_order, order = 20000 };
/* The BLAS and LAPACK calls take their arguments by address, so these constants need to be
   objects. */
static const int64_t dense_n = dense_order, n = order, one = 1;
static const double plus = 1, nothing = 0;
static double dense[dense_size], diagonal[order], ones[dense_size];
static int32_t numbers[order];
static int64_t starts[order + 1];
static const ozr_sparse_descriptor general = {.type = OZR_SPARSE_GENERAL};
static const ozr_sparse_descriptor lower = {OZR_SPARSE_TRIANGULAR, OZR_SPARSE_LOWER,
                                            OZR_SPARSE_STORED_DIAGONAL};

/* Must run before any family is called. Since starts[i] = i, the same array serves as row starts,
   as row ends when shifted by one, and as column indices: row 5 runs from 5 to 6 and holds the
   value 6 in column 5. */
static void make_matrix(void) {
  for (int64_t i = 0; i <= order; ++i) starts[i] = i;
  for (int64_t i = 0; i < order; ++i) diagonal[i] = numbers[i] = i + 1;
  for (int64_t i = 0; i < dense_order; ++i) dense[i * dense_order + i] = i + 1;
  for (int64_t i = 0; i < dense_size; ++i) ones[i] = 1;
}

/* Compares relative errors from the last element back and stops at the first one that is too
   large, which leaves count above 0. NaN fails the comparison and so counts as different. No
   expected value may be 0. */
static int equal(const double* found, const double* expected, int64_t count) {
  while (count > 0 && fabs(found[count - 1] / expected[count - 1] - 1) < 1e-12) --count;
  return count == 0;
}

static int blas(void) {
  double* c = malloc(sizeof dense);
  ozr_blas_dgemm("N", "N", &dense_n, &dense_n, &dense_n, &plus, ones, &dense_n, dense, &dense_n, &nothing, c,
                 &dense_n);
  int right = 1;
  /* Multiplying by the diagonal from the right scales column j by j + 1. With storage by columns,
     i / dense_order is the column: element 200 is the first of column 1 and must be 2. The numbers
     are small integers, so the comparison can be exact. */
  for (int64_t i = 0; i < dense_size; ++i) right &= c[i] == i / dense_order + 1;
  free(c);
  return right;
}

/* The factorisation overwrites its matrix, so it works on a copy and dense stays intact for other
   calls. The right side is the diagonal itself, which makes the solution all ones. */
static int lapack(void) {
  double *a = malloc(sizeof dense), x[dense_order];
  int64_t pivots[dense_order], info = 1;
  memcpy(a, dense, sizeof dense);
  memcpy(x, diagonal, sizeof x);
  ozr_lapack_dgetrf(&dense_n, &dense_n, a, &dense_n, pivots, &info);
  /* Solves only with factors that are there; otherwise info keeps the failure of dgetrf. */
  if (info == 0) ozr_lapack_dgetrs("N", &dense_n, &one, a, &dense_n, pivots, x, &dense_n, &info);
  free(a);
  return info == 0 && equal(x, ones, dense_order);
}

/* A handle for the leading part of the diagonal matrix. Any number of rows up to order will do, as
   the arrays are the same for all sizes. */
static ozr_sparse_matrix_i8* handle(int64_t rows) {
  ozr_sparse_matrix_i8* matrix = NULL;
  ozr_sparse_d_create_csr_i8(&matrix, 0, rows, rows, starts, starts + 1, starts, diagonal);
  return matrix;
}

/* The product with ones gives the diagonal, and the triangular solve in place turns it back into
   ones. The chain stops at the first step that fails, but the handle and y are released either
   way. */
static int sparse(void) {
  double* y = malloc(sizeof diagonal);
  ozr_sparse_matrix_i8* matrix = handle(order);
  const int right =
      ozr_sparse_d_mv_i8(OZR_SPARSE_PLAIN, 1, matrix, general, ones, 0, y) == 0 &&
      equal(y, diagonal, order) && ozr_sparse_set_trsv_hint_i8(matrix, OZR_SPARSE_PLAIN, lower, 9) == 0 &&
      ozr_sparse_optimize_i8(matrix) == 0 &&
      ozr_sparse_d_trsv_i8(OZR_SPARSE_PLAIN, 1, matrix, lower, y, y) == 0 && equal(y, ones, order);
  ozr_sparse_destroy_i8(matrix);
  free(y);
  return right;
}

static int spblas(void) {
  double y[dense_order];
  ozr_spblas_ozr_cspblas_dcsrgemv("N", &dense_n, diagonal, starts, starts, ones, y);
  return equal(y, diagonal, dense_order);
}

/* The right side is the diagonal, so the solution is all ones. */
static int sparse_qr(void) {
  double x[dense_order];
  ozr_sparse_matrix_i8* matrix = handle(dense_order);
  const int status = ozr_sparse_d_qr_i8(OZR_SPARSE_PLAIN, matrix, general, OZR_SPARSE_COLUMN_MAJOR, 1, x,
                                        dense_order, diagonal, dense_order);
  ozr_sparse_destroy_i8(matrix);
  return status == 0 && equal(x, ones, dense_order);
}

static int eigen(void) {
  int64_t parameters[OZR_EIGEN_PARAMETER_COUNT] = {[OZR_EIGEN_TOLERANCE] = 9}, found = 0;
  double value = 0, residual;
  ozr_sparse_matrix_i8* matrix = handle(dense_order);
  const int status = ozr_sparse_d_ev_i8("L", parameters, matrix, general, 1, &found, &value, NULL, &residual);
  ozr_sparse_destroy_i8(matrix);
  /* The eigenvalues are 1 to 200, and the one wanted is the largest, 200. */
  return status == 0 && found == 1 && fabs(value - dense_order) < 1e-6;
}

static int dft(void) {
  enum { length = 1 << 16 };
  double* data = calloc(2 * length, sizeof *data);
  /* A single 1 at the origin transforms to 1 in every place. Real and imaginary parts alternate,
     so each pair must be exactly 1 and 0. */
  data[0] = 1;
  ozr_dft_descriptor* descriptor = NULL;
  int right = ozr_dft_create_descriptor_d_1d(&descriptor, OZR_DFT_COMPLEX, length) == 0 &&
              ozr_dft_commit_descriptor(descriptor) == 0 && ozr_dft_compute_forward(descriptor, data) == 0;
  for (int64_t i = 0; i < length; ++i) right &= data[2 * i] == 1 && data[2 * i + 1] == 0;
  ozr_dft_free_descriptor(&descriptor);
  free(data);
  return right;
}

/* The cosine transform of 200 intervals has 201 points, hence the extra element in x. Forward and
   then backward must bring back the ones. */
static int pdepl(void) {
  double x[dense_order + 1], reals[4 * dense_order];
  int64_t transform = 0, integers[20], status = 0;
  memcpy(x, ones, sizeof x);
  /* Asks for the needed length first, as reals has a fixed size of 800. */
  if (ozr_pdett_d_real_count(OZR_PDETT_COSINE, dense_order) > 4 * dense_order) return 0;
  ozr_pdett_d_prepare(OZR_PDETT_COSINE, dense_order, &transform, integers, reals, &status);
  ozr_pdett_d_forward_trig_transform(x, &transform, integers, reals, &status);
  ozr_pdett_d_backward_trig_transform(x, &transform, integers, reals, &status);
  return status == 0 && equal(x, ones, dense_order + 1);
}

/* The first step analyses, factorises and solves, the second releases what the solver holds. Both
   get the same solver array, through which the second finds the work of the first. The right side
   is the diagonal, so x must be all ones. */
static int solves(int distributed, int64_t out_of_core, int64_t message_level) {
  const int64_t type = OZR_TEMBRIX_REAL_DEFINITE, all = OZR_TEMBRIX_ANALYSE_FACTORISE_SOLVE,
                release = OZR_TEMBRIX_RELEASE;
  const int32_t alone = OZR_TEMBRIX_ALONE;
  int64_t control[64] = {[OZR_TEMBRIX_ZERO_BASED] = 1, [OZR_TEMBRIX_OUT_OF_CORE] = out_of_core}, error = 1;
  void* solver[64] = {NULL};
  double* x = malloc(sizeof diagonal);
  for (int step = 0; step < 2; ++step) {
    const int64_t* phase = step == 0 ? &all : &release;
    /* The release writes its status to a throwaway object, so that error still tells how the solve
       went. Error starts at 1, so a status that is never written counts as a failure. */
    int64_t* status = step == 0 ? &error : &(int64_t){0};
    if (distributed) {
      ozr_cpds_tembrix(solver, &one, &one, &type, phase, &n, diagonal, starts, starts, NULL, &one, control,
                       &message_level, diagonal, x, status, &alone);
    } else {
      ozr_pds_tembrix(solver, &one, &one, &type, phase, &n, diagonal, starts, starts, NULL, &one, control,
                      &message_level, diagonal, x, status);
    }
  }
  const int right = error == 0 && equal(x, ones, order);
  free(x);
  return right;
}
static int tembrix(void) { return solves(0, 0, 0); }
static int tembrix_cluster(void) { return solves(1, 0, 0); }

/* Multiplies the diagonal matrix by the vector of its own numbers, so element i is the square of i
   + 1. The largest, 20000 squared, is 400000000 and fits in 32 bits. The result is read from y,
   the array given to w, which is freed only after w is destroyed. */
static int graph(void) {
  int32_t* y = malloc(sizeof numbers);
  ozr_graph_matrix* a = NULL;
  ozr_graph_vector *x = NULL, *w = NULL;
  int right = ozr_graph_matrix_create_internal(&a) == 0 && ozr_graph_vector_create_internal(&x) == 0 &&
              ozr_graph_vector_create_internal(&w) == 0 &&
              ozr_graph_matrix_set_csr_internal(a, order, order, starts, OZR_GRAPH_INT64, starts,
                                                OZR_GRAPH_INT64, numbers, OZR_GRAPH_INT32) == 0 &&
              ozr_graph_vector_set_dense_internal(x, order, numbers, OZR_GRAPH_INT32) == 0 &&
              ozr_graph_vector_set_dense_internal(w, order, y, OZR_GRAPH_INT32) == 0 &&
              ozr_graph_mxv_internal(w, NULL, OZR_GRAPH_REPLACE, OZR_GRAPH_PLUS_TIMES_INT32, a, x, NULL,
                                     OZR_GRAPH_WHOLE, OZR_GRAPH_AUTOMATIC) == 0;
  for (int64_t i = 0; i < order && right; ++i) right = y[i] == numbers[i] * numbers[i];
  ozr_graph_matrix_destroy_internal(&a);
  ozr_graph_vector_destroy_internal(&x);
  ozr_graph_vector_destroy_internal(&w);
  free(y);
  return right;
}

/* The name is for reports; the function returns nonzero if its result is right. */
struct family {
  const char* name;
  int (*call)(void);
};
static const struct family families[] = {{"blas", blas},
                                         {"lapack", lapack},
                                         {"sparse", sparse},
                                         {"spblas", spblas},
                                         {"graph", graph},
                                         {"dft", dft},
                                         {"pdepl", pdepl},
                                         {"sparse_qr", sparse_qr},
                                         {"eigen", eigen},
                                         {"tembrix", tembrix},
                                         {"tembrix_cluster", tembrix_cluster}};
/* Counted from the table, so a new row there is picked up by the loops that use this number. */
enum { family_count = sizeof families / sizeof *families };
