/* A program that links nothing but the layer.
 *
 *   caller layer       prints the code of the threading layer, which needs no companion
 *   caller core        calls a function of the core and prints the file that it came from
 *   caller clock       calls the one function that the small core has
 *   caller scheduler   the same for the task scheduler
 */
#include <stdio.h>
#include <string.h>

#include "ozr/blas.h"
#include "ozr/lapack.h"
#include "ozr/service.h"

extern double ozr_serv_dsecnd(void);
extern int64_t ozr_vsl_serv_threader_get_num_threads_limit(void);

static int print_loaded(const char* library) {
  char line[4096];
  FILE* maps = fopen("/proc/self/maps", "r");
  while (maps && fgets(line, sizeof line, maps)) {
    if (!strstr(line, library)) continue;
    fputs(strchr(line, '/'), stdout);
    return 0;
  }
  return 1;
}

int main(int count, char** arguments) {
  const char* wanted = count > 1 ? arguments[1] : "";
  if (strcmp(wanted, "layer") == 0) return printf("%d\n", ozr_serv_get_thread_layer()) < 0;
  if (strcmp(wanted, "core") == 0) {
    ozr_version version;
    ozr_serv_get_version(&version);
    return print_loaded("libozr_core");
  }
  if (strcmp(wanted, "clock") == 0) return ozr_serv_dsecnd() < 0;
  if (strcmp(wanted, "scheduler") == 0) {
    return ozr_vsl_serv_threader_get_num_threads_limit() < 1 || print_loaded("libwvt");
  }
  return 2;
}
