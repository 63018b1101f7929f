#!/bin/sh
# The layer finds its companions in fixed places, says so when one is missing, and unloads cleanly.
#
#   companions.sh LAYER CORE SCHEDULER SMALL_CORE CALLER HOST
set -eu
layer=$1 core=$2 scheduler=$3 small_core=$4 caller=$5 host=$6

folder=$(mktemp -d)
trap 'rm -rf "$folder"' EXIT
mkdir -p "$folder/a/b" "$folder/a/wvt/vc14" "$folder/elsewhere"
own=$folder/a/b
cp "$layer" "$own"
export LD_LIBRARY_PATH="$folder/elsewhere:$own"

failures=0
# expect TEXT COMMAND ...: the command prints the text, somewhere
expect() {
  text=$1
  shift
  printed=$("$@" 2>&1 | cat)
  case $printed in
    *"$text"*) ;;
    *)
      echo "$* printed '$printed' instead of '$text'"
      failures=$((failures + 1))
      ;;
  esac
}

# Alone
expect 4 "$caller" layer
expect "can't load libozr_core.so.1" "$caller" core
expect "can't load libwvt.so.12" "$caller" scheduler

# The system's search comes last, the layer's own folder before it, and a folder beside that one first.
cp "$core" "$folder/elsewhere/libozr_core.so.1"
cp "$scheduler" "$folder/elsewhere/libwvt.so.12"
expect "$folder/elsewhere/libozr_core.so.1" "$caller" core
expect "$folder/elsewhere/libwvt.so.12" "$caller" scheduler
cp "$core" "$own/libozr_core.so.1"
cp "$scheduler" "$own/libwvt.so.12"
expect "$own/libozr_core.so.1" "$caller" core
expect "$own/libwvt.so.12" "$caller" scheduler
cp "$scheduler" "$folder/a/wvt/vc14/libwvt.so.12"
expect "$folder/a/wvt/vc14/libwvt.so.12" "$caller" scheduler

# A core without the function that is called
cp "$small_core" "$own/libozr_core.so.1"
expect "lacks ozr_serv_get_version" "$caller" core

expect unloaded "$host" "$own/$(basename "$layer")"
exit $failures
