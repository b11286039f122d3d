/*
 * Splits an activation in two: limits handed out as clamp parameters, and the slopes and spare
 * lanes finished on the pixels afterwards.
 */
#include "layers/blocked/conv_executor.h"

#include <cfloat>

namespace zem {

PostClampParams ConvExecutor::GetPostClampParams() const {
  const Activation activation = conv_param_->activation();
  if (activation.type == Activation::kClip) return {1, 1, activation.min, activation.max};
  return {1, 1, activation.type == Activation::kRelu ? 0 : -FLT_MAX, FLT_MAX};
}

void ConvExecutor::FinishPixels(const Image& picture, Band pixels) const {
  Activation activation = conv_param_->activation();
  if (activation.type == Activation::kRelu || activation.type == Activation::kClip) activation = {};
  // With 6 channels the second block has two spare lanes, which need zeroing even without an
  // activation.
  if (activation.type == Activation::kNone && picture.c % 4 == 0) return;
  // Pixels become rows of width one, so a band may begin in the middle of a picture's row.
  const Image column = {1, picture.c, picture.h * picture.w, 1, picture.data};
  BlockedKernels<4>::Get().activate(column, column, pixels, activation);
}

}  // namespace zem
