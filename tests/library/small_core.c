/* A core with one function, which tells when the layer hands over its look-up and when it takes it back. */
#include <stdio.h>

double ozr_serv_dsecnd(void) { return 0; }
void ozr_serv_set_layer_lookup(void* (*look_up)(const char*)) { puts(look_up ? "bound" : "released"); }
