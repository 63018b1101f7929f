#!/bin/sh
# Reads what the linker is told about the functions of the core's objects: LABELS is a script that gives every NAME the hidden
# second name core_NAME, and REPLACED has an option for each __wrap_NAME, so that calls of NAME go there.
#
#   make_labels.sh LABELS REPLACED OBJECT ...
set -eu
labels=$1 replaced=$2
shift 2
nm --defined-only --extern-only "$@" | awk -v labels="$labels" -v replaced="$replaced" '
  BEGIN { printf "" >labels; printf "" >replaced }
  $2 !~ /[TW]/ { next }
  $3 ~ /^(__)?ozr_/ { print "PROVIDE_HIDDEN(core_" $3 " = " $3 ");" >labels }
  sub(/^__wrap_/, "", $3) { print "--wrap=" $3 >replaced }'
