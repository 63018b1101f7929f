/* Discrete Fourier transforms of one line, in place and without a scale: a forward and a backward transform
   multiply the data by their length. All functions return 0, or the reason for a failure. */
#ifndef OZR_DFT_H
#define OZR_DFT_H

#include "types.h"

OZR_BEGIN_DECLARATIONS

/* Elements of the data before the forward transform. The transform of n real numbers is n / 2 + 1 complex
   ones, and the data need room for them. */
enum { OZR_DFT_COMPLEX = 32, OZR_DFT_REAL = 33 };

enum {
  OZR_DFT_NO_MEMORY = 1,
  OZR_DFT_INVALID = 3,  /* a length, a code, or no data */
  OZR_DFT_NO_LAYER = 6, /* the core was called without the layer */
  OZR_DFT_COMMITTED_BEFORE = 7,
  OZR_DFT_NOT_COMMITTED = 8
};

typedef struct ozr_dft_descriptor ozr_dft_descriptor;

OZR_API int32_t ozr_dft_create_descriptor_s_1d(ozr_dft_descriptor** descriptor, int32_t domain,
                                               int64_t length);
OZR_API int32_t ozr_dft_create_descriptor_d_1d(ozr_dft_descriptor** descriptor, int32_t domain,
                                               int64_t length);
OZR_API int32_t ozr_dft_commit_descriptor(ozr_dft_descriptor* descriptor);

/* result[j] = sum of data[k] e^(-2 pi i j k / n), or with + for the backward transform. */
OZR_API int32_t ozr_dft_compute_forward(ozr_dft_descriptor* descriptor, void* data);
OZR_API int32_t ozr_dft_compute_backward(ozr_dft_descriptor* descriptor, void* data);

/* Clears the pointer, too. */
OZR_API int32_t ozr_dft_free_descriptor(ozr_dft_descriptor** descriptor);

OZR_END_DECLARATIONS

#endif
