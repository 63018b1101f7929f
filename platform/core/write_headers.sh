#!/bin/sh
# Writes the headers that declare the routines of BLAS and LAPACK into a folder.
#
#   write_headers.sh FOLDER
set -eu
here=$(dirname "$0")
for library in blas lapack; do
  LC_ALL=C awk -v library=$library -v header=1 -f "$here/routines.awk" "$here/$library.routines" >"$1/${library}_core.h"
done
