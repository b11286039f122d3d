#pragma once

#include "zem/core/band.h"
#include "zem/core/zembuff_proxy.h"
#include "zem/layers/cpu/effect_settings.h"
#include "zem/layers/cpu/frame_ring.h"

// The image effects: the rows of layers/cpu/effect_rows.h, compiled for AVX2. Nothing is fused, so
// mattes and filters have the bits of the plain forms.
namespace zem {

void CKUVDistanceKernelAVX(const float* cos_table, const ChromaKey& key, const ZEMBuffFp32Proxy& in,
                           const ZEMBuffFp32Proxy& out, Band rows);
// Of a whole picture; `distance` has the size of `out` and takes what the filter reads.
void CKUVDistanceFilterKernelAVX(const float* cos_table, const ChromaKey& key,
                                 const FilterTaps& taps, const ZEMBuffFp32Proxy& in,
                                 const ZEMBuffFp32Proxy& distance, const ZEMBuffFp32Proxy& out);
void CKSUVDistanceKernelAVX(const ChromaKey& key, const ZEMBuffFp32Proxy& in,
                            const ZEMBuffFp32Proxy& out, Band rows);
void CKAlphaAdjustKernelAVX(const KeyRamps& ramps, const ZEMBuffFp32Proxy& in,
                            const ZEMBuffFp32Proxy& out, Band rows);
void CKAlphaMapKernelAVX(const MatteBounds& bounds, const ZEMBuffFp32Proxy& in,
                         const ZEMBuffFp32Proxy& out, Band rows);
void CKColorAdjustKernelAVX(const KeyRamps& ramps, const ZEMBuffFp32Proxy& distance,
                            const ZEMBuffFp32Proxy& image, const ZEMBuffFp32Proxy& out, Band rows);
void FilterApplyKernelAVX(const FilterTaps& taps, const ZEMBuffFp32Proxy& in,
                          const ZEMBuffFp32Proxy& out, Band rows);
void FilterNormKernelAVX(const FilterTaps& taps, const MatteBounds& bounds,
                         const ZEMBuffFp32Proxy& in, const ZEMBuffFp32Proxy& out, Band rows);
void FrameSmoothKernelAVX(const FrameRing& ring, const float* weights, const ZEMBuffFp32Proxy& out);

}  // namespace zem
