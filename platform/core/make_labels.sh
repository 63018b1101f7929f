#!/bin/sh
# Writes the linker script that gives every function NAME of the core's objects the hidden second name core_NAME.
#
#   make_labels.sh OUTPUT OBJECT ...
set -eu
output=$1
shift
nm --defined-only --extern-only "$@" |
  awk '$2 ~ /[TW]/ && $3 ~ /^(__)?ozr_/ { print "PROVIDE_HIDDEN(core_" $3 " = " $3 ");" }' >"$output"
