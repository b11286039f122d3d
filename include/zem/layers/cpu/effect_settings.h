#pragma once

// What the image effects compute with: plain numbers, for every back-end.
namespace zem {

// The colour to remove, and what counts in the distance from it.
struct ChromaKey {
  float luma_weight = 0;
  float neg_luma_weight = 1;  // of the chroma
  float h_weight = 1;
  float y_value = 0;  // y, u and v go from 0 to 1
  float u_value = 0;
  float v_value = 0;
  float h_value = 0;  // the hue in degrees; for the SUV distance a term that is made of it
};

// Distances from the key colour.
struct KeyRamps {
  float similarity = 0;  // up to here a pixel is backdrop
  float smoothness = 0;  // this much further it is opaque
  float spill = 0;       // this much further it has all of its colour
};

// The values that become 0 and 255.
struct MatteBounds {
  float upper = 0.7f;
  float lower = 0.3f;
};

struct FilterTaps {
  int kernel_w;
  int kernel_h;
  const float* weights;  // row after row
};

}  // namespace zem
