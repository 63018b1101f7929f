#!/bin/sh
# Prints the export list of the built layer, a name a line with its kind:
#
#   list_exports.sh LAYER_LIBRARY EXPORTS
#
#   NAME implemented     a function of this layer
#   NAME forwarded       a jump to the core's function of that name
#   NAME alias TARGET    a second name for TARGET. These lines are written by hand; the others are found.
set -eu
{
  awk '$2 == "alias"' "$2" | LC_ALL=C sort -u
  nm -D --defined-only "$1"
} | awk '
  $2 == "alias" { target[$1] = $3; next }
  $3 in target { print $3, "alias", target[$3]; next }
  $2 == "T" { print $3, "implemented" }
  $2 == "W" { print $3, "forwarded" }' | LC_ALL=C sort
