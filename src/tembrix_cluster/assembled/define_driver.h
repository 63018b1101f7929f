// Defines an exported driver that hands the arguments of a list to a function.
#pragma once

#include "src/tembrix/factor_arguments.h"
#include "src/tembrix_cluster/assembled/arguments.h"

// Turns an argument list into an exported extern "C" function that fills an arguments record from
// its parameters, hands it to the given function and returns that function's result.
#define OZR_TAKE_HANDLE(name) given.name = name
// Each driver gets a namespace of its own, so the alias arguments can be declared again in the
// same source.
#define OZR_DEFINE_CLUSTER_DRIVER(name, LIST, Arguments, T, Int, function) \
  namespace ozr::tembrix::name##_types {                                   \
    using arguments = Arguments<T, Int>;                                   \
    extern "C" OZR_API std::int64_t name(OZR_CLUSTER_PARAMETERS(LIST)) {   \
      arguments given;                                                     \
      LIST(OZR_TAKE_ARGUMENT, OZR_TAKE_HANDLE, void());                    \
      return function(given);                                              \
    }                                                                      \
  }
