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
exit $status
