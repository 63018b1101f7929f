/* Types and declaration helpers that the headers of all families share. */
#ifndef OZR_TYPES_H
#define OZR_TYPES_H

#include <stdint.h>

#ifdef __cplusplus
#  include <complex>
typedef std::complex<float> ozr_complex8;
typedef std::complex<double> ozr_complex16;
#  define OZR_BEGIN_DECLARATIONS extern "C" {
#  define OZR_END_DECLARATIONS }
#else
typedef float _Complex ozr_complex8;
typedef double _Complex ozr_complex16;
#  define OZR_BEGIN_DECLARATIONS
#  define OZR_END_DECLARATIONS
#endif

/* The upper half of a float. */
typedef uint16_t ozr_bf16;

#define OZR_API __attribute__((visibility("default")))

/* Expands X(letter, type) for the element types of the library, in the order s, d, c, z. */
#define OZR_FOR_REAL_TYPES(X) X(s, float) X(d, double)
#define OZR_FOR_COMPLEX_TYPES(X) X(c, ozr_complex8) X(z, ozr_complex16)
#define OZR_FOR_ALL_TYPES(X) OZR_FOR_REAL_TYPES(X) OZR_FOR_COMPLEX_TYPES(X)

#endif
