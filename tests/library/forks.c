/* Forks while threads make their first calls: the library is being loaded and prepared just then. The first
 * call of every child must be right, and so must those of its parent.
 *
 * Hosts are forked before the library has been called, so each of them meets it anew.
 */
#include <errno.h>
#include <pthread.h>
#include <signal.h>
#include <stdio.h>
#include <sys/wait.h>
#include <time.h>
#include <unistd.h>

#include "families.h"

/* Calls all families, from the given one on. */
static void* call_all(void* first) {
  for (int i = 0; i < family_count; ++i) {
    const int family = ((int)(intptr_t)first + i) % family_count;
    if (!families[family].call()) {
      fprintf(stderr, "%s is wrong in the process that forks\n", families[family].name);
      exit(1);
    }
  }
  return NULL;
}

enum { forks_per_host = 8, hosts = 25, time_of_all_forks = 60 /* ms */, patience = 100 /* s */ };

static int run_host(int host) {
  pthread_t threads[3];
  pid_t children[forks_per_host];
  for (int t = 0; t < 3; ++t)
    if (pthread_create(&threads[t], NULL, call_all, (void*)(intptr_t)(host + 4 * t))) return 1;
  for (int i = 0; i < forks_per_host; ++i) {
    nanosleep(&(struct timespec){.tv_nsec = time_of_all_forks * 1000000L / forks_per_host / (1 + host % 3)},
              NULL);
    if ((children[i] = fork()) == 0) {
      alarm(patience);
      _exit(!families[(host + i) % family_count].call());
    }
  }
  int failures = 0;
  for (int i = 0; i < forks_per_host; ++i) {
    int status = -1;
    waitpid(children[i], &status, 0);
    if (status == 0) continue;
    ++failures;
    fprintf(stderr, "host %d, child %d: %s %s\n", host, i, families[(host + i) % family_count].name,
            !WIFSIGNALED(status)          ? "is wrong"
            : WTERMSIG(status) == SIGALRM ? "hangs"
                                          : strsignal(WTERMSIG(status)));
  }
  for (int t = 0; t < 3; ++t) pthread_join(threads[t], NULL);
  return failures != 0;
}

/* Another library's handler. Forks are under way then without the knowledge of what is being loaded. */
static void take_time(void) {
  static int forks;
  nanosleep(&(struct timespec){.tv_nsec = forks++ % 4 * 3000000L}, NULL);
}

int main(void) {
  make_matrix();
  pthread_atfork(take_time, NULL, NULL);
  int failures = 0;
  for (int host = 0; host < hosts; ++host) {
    const pid_t process = fork();
    if (process == 0) _exit(run_host(host));
    int status = -1;
    waitpid(process, &status, 0);
    failures += status != 0;
  }
  return failures != 0;
}
