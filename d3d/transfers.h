#pragma once

#include <span>

#include "d3d/zemfunction_d3d.h"

// Between host memory and RGBA textures, through the programs of conversion_programs.h, which the
// run-time resource hands out. What answers false has logged why.
namespace zem {

// Planes of floats. For ZEM_D3D_FP16 they are cut to halves, not rounded.
bool UpdateD3dRGBATexture(ID3D11Device* device, ID3D11DeviceContext* context,
                          ID3D11ComputeShader* shader, ID3D11Texture3D* texture, const float* data,
                          ZEMDataType_ type, int channels);
// Planes whose elements are of `type` already.
bool UpdateD3dRGBATextureAsItIs(ID3D11Device* device, ID3D11DeviceContext* context,
                                ID3D11ComputeShader* shader, ID3D11Texture3D* texture,
                                const void* data, ZEMDataType_ type, int channels);
// The texture is as wide as the kernel and as high as the kernels of all outputs. Too few weights
// answer false.
bool UpdateD3dRGBAConvWeight(ID3D11Device* device, ID3D11DeviceContext* context,
                             ID3D11Texture3D* texture, std::span<const float> weights,
                             ZEMDataType_ type, int input_channels, int kernel_h);
// These two fill slice 0. Pixels have min(channels, 3) bytes.
bool UpdateD3dRGBATextureFromNV12(ID3D11Device* device, ID3D11DeviceContext* context,
                                  ID3D11ComputeShader* shader, ID3D11Texture3D* texture,
                                  const void* frame);
bool UpdateD3dRGBATextureFromRGB(ID3D11Device* device, ID3D11DeviceContext* context,
                                 ID3D11ComputeShader* shader, ID3D11Texture3D* texture,
                                 const void* image, int channels = 3);

// `type` is that of the host's data: planes of floats (ZEM_D3D_FP32) or of halves (ZEM_D3D_FP16),
// an image or a frame.
bool DownloadD3dRGBATexture(ID3D11Device* device, ID3D11DeviceContext* context,
                            ID3D11ComputeShader* shader, const D3D11_TEXTURE3D_DESC& desc,
                            ID3D11ShaderResourceView* view, void* data, ZEMDataType_ type,
                            int channels);

}  // namespace zem
