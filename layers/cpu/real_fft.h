#pragma once

namespace zem {

// The Fourier transform of `n` real values. Its plan is opaque because files built for one
// instruction set include this header: they must not bring along copies of any container.
struct RealFftPlan;

// Null for n below 1.
RealFftPlan* RealFftPlanCreate(int n);
void RealFftPlanDestroy(RealFftPlan* plan);

// Gives the sums of in[j] * e^(-2 pi i j k / n), not scaled, for the frequencies k from 0 to n / 2:
// the real part of 0, then the real and the imaginary part of each. The last one of an even n has
// no imaginary part either. `in` and `out` hold n floats each and may not overlap. The plan has
// room for one transform at a time.
void RealFftForward(RealFftPlan* plan, const float* in, float* out);

}  // namespace zem
