#pragma once

#include "platform/device_program.h"

namespace zem {

// The texel (0, 0, z) of u1 becomes the mean of slice z of t0. For programs that deal slices.
void MeanOfSlices(ProgramPass& pass);
// The `work` of programs that read all of t0 for a few texels.
double WorkOfInput(const Bindings& bound);

}  // namespace zem
