#!/bin/sh
# The README's programs build against an installed copy and run with nothing of the build folder.
#
#   installed.sh CMAKE BUILD_FOLDER COMPILER [FLAG ...]
set -eu
cmake=$1 build=$2
shift 2

folder=$(mktemp -d)
trap 'rm -rf "$folder"' EXIT
"$cmake" --install "$build" --prefix "$folder/first" >/dev/null
prefix=$folder/moved
mv "$folder/first" "$prefix"
export PKG_CONFIG_LIBDIR="$prefix/lib/pkgconfig"
fail() {
  echo "$1"
  exit 1
}

diff -r include/ozr "$prefix/include/ozr"
for library in libozr_threads.so libozr_core.so.1 libwvt.so.12; do
  [ -e "$prefix/lib/$library" ] || fail "$library isn't installed"
done
for header in include/ozr/*.h; do
  echo "#include <ozr/${header##*/}>" | "$@" -Wall -Werror $(pkg-config --cflags ozr_threads) -fsyntax-only -xc -
done

awk '/^```$/ && inside { exit } inside { print } /^```c$/ { inside = 1 }' README.md >"$folder/solve.c"
awk '/^#include <mpi.h>$/ { inside = 1 } /^```$/ { inside = 0 } inside' README.md >"$folder/spread.c"
cd "$folder"
"$@" solve.c $(pkg-config --cflags --libs ozr_threads) -o solve
printed=$(env -u LD_LIBRARY_PATH LD_DEBUG=libs LD_DEBUG_OUTPUT=searched ./solve)
[ "$printed" = "1 2" ] || fail "The program printed '$printed'."
grep -q "calling init: $prefix/.*libozr_core" searched.* || fail "The installed core wasn't loaded."
if grep -F "$build" searched.* || readelf -d "$prefix"/lib/*.so | grep -F "$build"; then
  fail "The installed copy looks into the build folder."
fi

# MPICH is the program's to bring.
if readelf -d "$prefix"/lib/*.so* | grep -i 'NEEDED.*mpi'; then
  fail "The installed copy needs a message-passing library."
fi
[ $# -eq 1 ] || exit 0  # MPICH isn't built for sanitizers
"$@" spread.c $(pkg-config --cflags --libs ozr_threads) $(env -u PKG_CONFIG_LIBDIR pkg-config --cflags --libs mpich) -o spread
printed=$(mpiexec.mpich -n 3 ./spread | sort | xargs)
[ "$printed" = "x1 = 1 x2 = 2 x3 = 3" ] || fail "The ranks printed '$printed'."
