/* A thread that is being cancelled calls the library. It ends after the call and not inside, and its process lives on.
 * Each call is made in a process of its own, as its first one and again.
 */
#include <fcntl.h>
#include <pthread.h>
#include <signal.h>
#include <stdio.h>
#include <string.h>
#include <sys/wait.h>
#include <unistd.h>

#include "families.h"
#include "ozr/service.h"

/* Where the system lets such a thread end. */
static int32_t say(void) { return (int32_t)write(STDOUT_FILENO, "", 0); }

/* Writing no bytes gives 0, so the answer is 0 although the call is a point where a cancelled
   thread may end. */
static int32_t tell_progress(const int32_t* thread, const int32_t* per_cent, const char* stage,
                             int64_t length) {
  return (void)thread, (void)per_cent, (void)stage, (void)length, say();
}
static int solver_that_talks(void) {
  ozr_serv_set_progress_interface(tell_progress);
  return solves(0, 0, 1);
}
static int solver_with_files(void) { return solves(0, 2, 0); }

static int64_t refused_position;
/* Adds the 0 that say returns, so the position arrives unchanged. */
static void tell_refusal(const char* routine, const int64_t* position, int64_t length) {
  (void)routine, (void)length, refused_position = *position + say();
}
/* The "?" is a wrong first argument, hence position 1. The second call comes after the handler is
   taken away and goes through the library's own report; refused_position keeps the value from the
   first. */
static int refusals(void) {
  ozr_serv_set_xerbla_interface(tell_refusal);
  ozr_blas_dgemm("?", "N", &n, &n, &n, &plus, ones, &n, ones, &n, &nothing, dense, &n);
  ozr_serv_set_xerbla_interface(NULL);
  ozr_blas_dgemm("?", "N", &n, &n, &n, &plus, ones, &n, ones, &n, &nothing, dense, &n);
  return refused_position == 1;
}

/* Many chains beside each other, which several threads solve. They watch how busy the machine is. */
static int sweeps(void) {
  /* Row i depends on row i - 2000 alone, which makes 2000 independent chains of 100 rows each. */
  enum { rows = 200000, chains = 2000 };
  int64_t *start = malloc((rows + 1) * sizeof *start), *column = malloc(2 * rows * sizeof *column), count = 0;
  /* One block holds both x and y, so free(x) releases the two. */
  double *value = malloc(2 * rows * sizeof *value), *x = malloc(2 * rows * sizeof *x), *y = x + rows;
  for (int64_t i = 0; i < rows; ++i) {
    start[i] = count;
    /* The row says y[i] - y[i - chains] = x[i]. As x is 1 in the first 2000 rows and 0 after them,
       every y is 1. */
    if (i >= chains) column[count] = i - chains, value[count++] = -1;
    column[count] = i, value[count++] = 1;
    x[i] = i < chains;
  }
  start[rows] = count;
  ozr_sparse_matrix_i8* matrix = NULL;
  int right = ozr_sparse_d_create_csr_i8(&matrix, 0, rows, rows, start, start + 1, column, value) == 0 &&
              ozr_sparse_set_trsv_hint_i8(matrix, OZR_SPARSE_PLAIN, lower, 1000) == 0 &&
              ozr_sparse_optimize_i8(matrix) == 0;
  for (int repeat = 0; repeat < 20 && right; ++repeat)
    right =
        ozr_sparse_d_trsv_i8(OZR_SPARSE_PLAIN, 1, matrix, lower, x, y) == 0 && y[0] == 1 && y[rows - 1] == 1;
  ozr_sparse_destroy_i8(matrix);
  free(start), free(column), free(value), free(x);
  return right;
}

static const struct family others[] = {{"solver_that_talks", solver_that_talks},
                                       {"solver_with_files", solver_with_files},
                                       {"refusals", refusals},
                                       {"sweeps", sweeps}};

static int is_right;
static void* call_cancelled(void* call) {
  /* Cancellation is deferred by default, so the request stays pending during the call. Had the
     thread ended inside, is_right would still be 0; had the request got lost, the thread would
     return NULL instead of PTHREAD_CANCELED. */
  pthread_cancel(pthread_self());
  is_right = ((const struct family*)call)->call();
  pthread_testcancel();
  return NULL;
}

static int run(const struct family* family) {
  /* A call that hangs is ended by SIGALRM, which main then prints as the reason. */
  alarm(100);
  /* The inner dup2 returns the descriptor of stdout, which the outer one copies to stderr. Only
     the child goes quiet; the parent still reports. */
  dup2(dup2(open("/dev/null", O_WRONLY), STDOUT_FILENO), STDERR_FILENO);
  for (int repeat = 0; repeat < 2; ++repeat) {
    pthread_t thread;
    void* end = NULL;
    is_right = 0;
    if (pthread_create(&thread, NULL, call_cancelled, (void*)family) || pthread_join(thread, &end) ||
        !is_right || end != PTHREAD_CANCELED)
      return 1;
  }
  return 0;
}

int main(void) {
  /* The children inherit the filled arrays. The parent itself makes no library call, so the first
     call in each child really is the first. */
  make_matrix();
  int failures = 0;
  for (int i = 0; i < family_count + (int)(sizeof others / sizeof *others); ++i) {
    const struct family* family = i < family_count ? &families[i] : &others[i - family_count];
    const pid_t process = fork();
    if (process == 0) _exit(run(family));
    int status = -1;
    waitpid(process, &status, 0);
    if (status == 0) continue;
    ++failures;
    fprintf(stderr, "%s: %s\n", family->name,
            WIFSIGNALED(status) ? strsignal(WTERMSIG(status)) : "not finished");
  }
  return failures != 0;
}
