/* A host that loads the layer, calls the core through it and unloads it again.
 *
 *   host LIBRARY   the layer, or a plug-in that links it
 */
#include <dlfcn.h>
#include <stdio.h>

int main(int count, char** arguments) {
  if (count != 2) return 2;
  void* layer = dlopen(arguments[1], RTLD_NOW | RTLD_GLOBAL);
  double (*seconds)(void) = layer ? (double (*)(void))dlsym(layer, "ozr_serv_dsecnd") : NULL;
  if (!seconds) return fprintf(stderr, "%s\n", dlerror()), 2;
  seconds();
  dlclose(layer);
  puts(dlopen("libozr_threads.so", RTLD_NOW | RTLD_NOLOAD) ? "still loaded" : "unloaded");
  return 0;
}
