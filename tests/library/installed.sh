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
for library in libozr_threads.so libozr_threads.so.1 libozr_core.so.1 libwvt.so.12; do
  [ -e "$prefix/lib/$library" ] || fail "$library isn't installed"
done
for language in "c -std=c11" "c++ -std=c++17"; do
  strict="-Wall -Wextra -pedantic -Werror $(pkg-config --cflags ozr_threads) -x$language"
  for header in include/ozr/*.h; do
    echo "#include <ozr/${header##*/}>" | "$@" $strict -fsyntax-only -
  done
  # Some routines are declared in two headers, which agree.
  (cd include && printf '#include <%s>\n' ozr/*.h) | "$@" $strict -fsyntax-only -
  "$@" $strict -fsyntax-only tests/library/dense.c
done
dense=$PWD/tests/library/dense.c

# The programs are numbered in their order. One needs MPICH, which is the program's to bring.
awk -v folder="$folder" '
  /^```$/ { file = "" }
  file { print >file }
  /^```c$/ { file = folder "/" ++count ".c" }' README.md
cd "$folder"
own_path=-Wl,-rpath,$(pkg-config --variable=libdir ozr_threads)
for program in $(grep -L '<mpi.h>' $(grep -l 'main(' *.c) | sed 's/\.c//'); do
  "$@" $program.c $(pkg-config --cflags --libs ozr_threads) "$own_path" -o $program
  env -u LD_LIBRARY_PATH LD_DEBUG=libs LD_DEBUG_OUTPUT=searched ./$program >>printed
done
printed=$(xargs <printed)
[ "$printed" = "1 2 2 9 1 2 1 2 3 5 -3 2 3.41421" ] || fail "The programs printed '$printed'."
grep -q "calling init: $prefix/.*libozr_core" searched.* || fail "The installed core wasn't loaded."
if grep -F "$build" searched.* || readelf -d "$prefix"/lib/*.so | grep -F "$build"; then
  fail "The installed copy looks into the build folder."
fi

cat >CMakeLists.txt <<TEXT
cmake_minimum_required(VERSION 3.25)
project(newcomer C)
find_package(ozr_threads 1 REQUIRED)
add_executable(dense "$dense")
target_link_libraries(dense ozr_threads::ozr_threads)
TEXT
compiler=$1
shift
"$cmake" -G Ninja -B dense -DCMAKE_PREFIX_PATH="$prefix" -DCMAKE_C_COMPILER="$compiler" -DCMAKE_C_FLAGS="$*" >/dev/null
"$cmake" --build dense >/dev/null
printed=$(env -u LD_LIBRARY_PATH dense/dense | xargs)
[ "$printed" = "1 2 0.3 0.4 1 3 4 3 1 2" ] || fail "The program built by CMake printed '$printed'."

if readelf -d "$prefix"/lib/*.so* | grep -i 'NEEDED.*mpi'; then
  fail "The installed copy needs a message-passing library."
fi
[ $# -eq 0 ] || exit 0  # MPICH isn't built for sanitizers
"$compiler" $(grep -l '<mpi.h>' *.c) $(pkg-config --cflags --libs ozr_threads) "$own_path" \
  $(env -u PKG_CONFIG_LIBDIR pkg-config --cflags --libs mpich) -o spread
printed=$(mpiexec.mpich -n 3 ./spread | sort | xargs)
[ "$printed" = "x1 = 1 x2 = 2 x3 = 3" ] || fail "The ranks printed '$printed'."
