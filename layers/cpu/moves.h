#pragma once

#include "layers/cpu/planes.h"

// What two layers do with their planes, for forms that have no layer at hand. The sizes must be
// those that the layer's Measure gives.
namespace zem {

void PermuteAxes(const Planes& in, const Planes& out, int c_dim, int h_dim, int w_dim);
void ShuffleChannels(const Planes& in, const Planes& out, int group);

}  // namespace zem
