#!/bin/sh
# The headers that declare BLAS and LAPACK are those that the core's lists make.
set -eu
folder=$(mktemp -d)
trap 'rm -rf "$folder"' EXIT
platform/core/write_headers.sh "$folder"
for header in "$folder"/*.h; do
  diff "include/ozr/${header##*/}" "$header" && continue
  echo "The committed declarations (<) differ from those of the core's lists (>). Run ./dev headers."
  exit 1
done
