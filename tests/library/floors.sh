#!/bin/sh
# Calls go down only, and so do inclusions: the layer works over any core that keeps the contracts of common/.
status=0
forbid() {
  grep -rnE "^# *include \"($2)" "$1" && status=1
}
forbid common 'src/|platform/'
forbid platform 'src/'
forbid src 'platform/core/'
[ $status -eq 0 ] || echo "These inclusions lead to a floor that their source may not see."
# What the core looks up by name are the message-passing functions that the program brings.
if grep -rnE 'dl(v?sym|open|addr1?) *\(' platform/core | grep -v '^platform/core/messages/'; then
  echo "The core calls its own functions and the system's, nobody else's."
  status=1
fi
exit $status
