// Sequential kernels of the core's sparse BLAS, and the words in which they are asked for.
#pragma once

#include "src/core/operation.h"
