// Settings of vector math, which each thread has for itself. Whoever runs a kernel on another thread finds
// these by name in the module of the kernels.
#include <cstdint>

#include "ozr/types.h"

namespace {

thread_local struct {
  void* error_callback = nullptr;
  uint32_t mode = 0;
  const void* input = nullptr;  // of the caller's first array: error reports count elements from here
  int32_t status = 0;
} settings;

}  // namespace

extern "C" {
OZR_API void* ozr_vml_kernel_GetErrorCallBack() { return settings.error_callback; }
OZR_API void ozr_vml_kernel_SetErrorCallBack(void* callback) { settings.error_callback = callback; }
OZR_API uint32_t ozr_vml_kernel_GetMode() { return settings.mode; }
OZR_API void ozr_vml_kernel_SetMode(uint32_t mode) { settings.mode = mode; }
OZR_API const void* ozr_vml_kernel_GetInterfInputVectorPointer() { return settings.input; }
OZR_API void ozr_vml_kernel_SetInterfInputVectorPointer(const void* input) { settings.input = input; }
OZR_API int32_t ozr_vml_kernel_GetErrStatus() { return settings.status; }
OZR_API void ozr_vml_kernel_SetErrStatus(int32_t status) { settings.status = status; }
}
