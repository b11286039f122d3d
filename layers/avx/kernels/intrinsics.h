#pragma once

// What every source file of kernels includes before it opens its region.

// g++ 12 takes the undefined registers of its own intrinsics for mistakes.
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wuninitialized"
#pragma GCC diagnostic ignored "-Wmaybe-uninitialized"
#include <immintrin.h>
#pragma GCC diagnostic pop

#include <cfloat>
#include <cstdint>
#include <type_traits>

#include "zem/core/band.h"
#include "zem/core/zembuff_proxy.h"
