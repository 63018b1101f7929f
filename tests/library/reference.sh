#!/usr/bin/env bash
# The test programs of the reference BLAS and LAPACK, as Debian packages them, have no complaints about the library.
#
#   reference.sh LIBRARY
set -euo pipefail
folder=$(mktemp -d)
trap 'rm -rf "$folder"' EXIT
export programs=/usr/lib/$(gcc -print-multiarch)

# They choose block sizes by an ilaenv of their own.
sed -nE '/_([cz]dot[cu]|ilaenv) /d; s/^(ozr_(blas|lapack)_(\w+)) .*/.globl \3_; \3_: jmp \1@PLT/p' src/exports.txt |
  gcc -shared -fPIC -Iinclude tests/library/reference.c -x assembler - -x none "$1" -Wl,-z,noexecstack \
    -Wl,-rpath,"${1%/*}" -o "$folder/names.so"
cd "$folder"

# Runs PROGRAM of a PACKAGE on INPUT, and repeats its complaints.
#
# Some thresholds are so tight that the order of a sum decides; faults make ratios of thousands. Newer programs also try
# gemmtr, which the library doesn't have.
#
# Left out is what is known, in this order: orgqr leaves lwork unchecked, the core doesn't see how the programs steer
# reductions in two stages, and the one for type s compares second solutions with the first right side.
run() {
  ulimit -s hard
  {
    sed -E 's/^[0-9.]+( +threshold)/200.0\1/I; /GEMMTR/d' "$programs/$1/$3.in" |
      timeout 600 env LD_PRELOAD=./names.so MALLOC_PERTURB_=165 "$programs/$1/$2" 2>&1 || echo "*** It ended with $?."
    cat "$3.out"  # of level 2 and 3
  } 2>/dev/null |
    grep -E '\*\*\*|FAIL|failed|INFO *=|nvalid|not attempted|test\( *[0-9]+\) *=|error:|ERROR:' |
    grep -vE '8 not detected by .(OR|UN)GQR|.QR routines|_2STAGE with|.ST routines|SLATRS3.*test\(10\)|STR:' |
    sed -u "s/^/$2, $3: /"
}
export -f run
# Without gd, where eigenvalues are so much alike that rounding decides whether they can change places.
complaints=$(
  {
    for p in s d c z; do
      for level in 1 2 3; do echo blas64 xblat$level$p ${p}blat$level; done
      echo lapack64 xlintst$p ${p}test
      echo lapack64 xlintstrf$p ${p}test_rfp
      for input in nep sep se2 svd glm gqr gsv csd lse ${p}{ec,ed,gg,sb,sg,bb}; do echo lapack64 xeigtst$p $input; done
    done
    echo lapack64 xlintstds dstest lapack64 xlintstzc zctest
  } | xargs -P "$(nproc)" -n 3 bash -c 'run "$@"' run
)
[ -z "$complaints" ] || { echo "$complaints"; exit 1; }
