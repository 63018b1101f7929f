/* Calls that use the workers, at the moments when a program or a plug-in comes and goes: the loader's lock
 * may be held then, and objects with destructors may be gone. A wrong result ends the process.
 *
 * As a plug-in it calls from its constructor and its destructor; as a program also from a handler of exit()
 * and from the last destructor of a thread.
 */
#include <pthread.h>
#include <stdlib.h>

#include "ozr/blas.h"
#include "ozr/sparse.h"

enum { order = 300, size = order * order };
static double ones[size], result[size];

static void expect_results(int64_t count, double expected) {
  for (int64_t i = 0; i < count; ++i)
    if (result[i] != expected) abort();
}

/* With the identity matrix. */
static void sparse_product(void) {
  static int64_t numbers[size + 1];
  for (int64_t i = 0; i <= size; ++i) numbers[i] = i;
  ozr_sparse_matrix_i8* matrix;
  if (ozr_sparse_d_create_csr_i8(&matrix, 0, size, size, numbers, numbers + 1, numbers, ones)) abort();
  const ozr_sparse_descriptor general = {.type = OZR_SPARSE_GENERAL};
  if (ozr_sparse_d_mv_i8(OZR_SPARSE_PLAIN, 2, matrix, general, ones, 0, result)) abort();
  expect_results(size, 2);
  ozr_sparse_destroy_i8(matrix);
}

static const int64_t n = order;
static const double one = 1, zero = 0;

__attribute__((constructor)) static void come(void) {
  for (int64_t i = 0; i < size; ++i) ones[i] = 1;
  /* Again and again, until workers have surely had a part. */
  for (int repeat = 0; repeat < 20; ++repeat)
    ozr_blas_dgemm("N", "N", &n, &n, &n, &one, ones, &n, ones, &n, &zero, result, &n);
  expect_results(size, order);
  sparse_product();
}

/* With a kernel that nobody has called before. */
__attribute__((destructor)) static void go(void) {
  for (int repeat = 0; repeat < 20; ++repeat)
    ozr_blas_dsymm("L", "L", &n, &n, &one, ones, &n, ones, &n, &zero, result, &n);
  expect_results(size, order);
  sparse_product();
}

static void at_thread_end(void* unused) {
  (void)unused;
  sparse_product();
}

static void* short_life(void* key) {
  pthread_setspecific(*(pthread_key_t*)key, key);
  sparse_product();
  return NULL;
}

int main(void) {
  pthread_key_t key;
  pthread_t thread;
  return pthread_key_create(&key, at_thread_end) || pthread_create(&thread, NULL, short_life, &key) ||
         pthread_join(thread, NULL) || atexit(sparse_product);
}
