#!/bin/sh
# No thread_local object has a destructor: callers call from their own destructors, when it may have run, and a
# library with one pending can't be unloaded.
#
#   thread_locals.sh FOLDER
if nm -AD --undefined-only "$1"/*.so | grep __cxa_thread_atexit; then
  echo "This library has a thread_local object with a destructor."
  exit 1
fi
