// The core's clock.
#pragma once

extern "C" double core_ozr_serv_dsecnd();

namespace ozr::core {

// Only differences mean anything.
inline double seconds() { return core_ozr_serv_dsecnd(); }

}  // namespace ozr::core
