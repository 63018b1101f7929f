/* A core with one function. */
double ozr_serv_dsecnd(void) { return 0; }
