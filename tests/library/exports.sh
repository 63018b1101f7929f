#!/bin/sh
# The built layer exports exactly the names of src/exports.txt, each in the way that stands there.
set -eu
if src/runtime/list_exports.sh "$1" src/exports.txt | diff src/exports.txt -; then
  exit 0
fi
echo "The built names (>) differ from src/exports.txt (<). Is that what you want? Then run ./dev exports."
exit 1
