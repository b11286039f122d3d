/*
 * Takes a layer's pass from prepared tensors to a dispatch on the device. RunOnDevice finds the
 * layer's state for that device, loads the program on first use, opens the first input and output
 * as textures and hands them to DispatchWith as a LayerPass. The layer's own dispatch then calls
 * LayerPass::Run, which ends in RunPass. The state has to exist beforehand, since a pass without
 * one fails.
 */
#include "d3d/zemlayer_d3d.h"

#include "net/open_buffs.h"
#include "zem/engine/zemcontext.h"
#include "zem/net/zemnet.h"

namespace zem {
namespace {

constexpr char kTag[] = "ZEMLayerD3D";

}  // namespace

// Null when the net, its context or the resource manager is missing; SyncParamToDev then skips the
// upload.
std::shared_ptr<ZEMRTResourceD3D> DeviceOf(const ZEMLayer& layer) {
  const std::shared_ptr<ZEMNet> net = layer.net();
  const auto manager = net && net->ctx() ? net->ctx()->rt_resource_mgr() : nullptr;
  return manager ? WithDevice(manager->rtresource()) : nullptr;
}

// The tensor keeps the buffer, in both.
ZEMBuffD3d* TextureToRead(ZEMTensor& tensor, ZEMDataType_ type) {
  std::shared_ptr<ZEMBuff> buff;
  OpenToRead(type, tensor, buff, kTag);
  // Null both when nothing was opened and when the buffer is of another kind.
  return dynamic_cast<ZEMBuffD3d*>(buff.get());
}

ZEMBuffD3d* TextureToWrite(ZEMTensor& tensor, ZEMDataType_ type) {
  std::shared_ptr<ZEMBuff> buff;
  OpenToWrite(type, tensor, buff, kTag);
  return dynamic_cast<ZEMBuffD3d*>(buff.get());
}

ID3D11ShaderResourceView* LayerPass::InputSRV(size_t index) const {
  // An index past the end becomes null like a texture that can't be opened, so layers can pass the
  // result straight to Run.
  ZEMBuffD3d* buff =
      index < inputs.size() ? TextureToRead(*inputs[index], in.data_type()) : nullptr;
  return buff ? buff->GetSRV() : nullptr;
}

ZEMErrorCode_ LayerPass::Run(std::initializer_list<ID3D11ShaderResourceView*> reads,
                             std::initializer_list<WriteSlot> writes,
                             std::initializer_list<ID3D11Buffer*> constants) const {
  // The group size comes from the program itself, so the count follows when a program with other
  // groups is used.
  return Run(reads, writes, constants, GroupsFor(out.dim(), shader->program.group));
}

ZEMErrorCode_ LayerPass::Run(std::initializer_list<ID3D11ShaderResourceView*> reads,
                             std::initializer_list<WriteSlot> writes,
                             std::initializer_list<ID3D11Buffer*> constants, Extent3 groups) const {
  return RunPass(rt->immediate_context(), shader, reads, writes, constants, groups);
}

bool DeviceLayer::IsSupported(const std::shared_ptr<ZEMRTResource>&, bool,
                              const ZEMLayer::Tensors&) {
  return true;
}

// The base knows no programs; a layer that doesn't override this fails in RunOnDevice.
Ref<ID3D11ComputeShader> DeviceLayer::LoadShader(const std::string&, ZEMRTResourceD3D&) {
  return nullptr;
}

Ref<ID3D11ComputeShader> DeviceLayer::LoadShaderOf(const ShaderTable& table,
                                                   const std::string& name,
                                                   ZEMRTResourceD3D& rt) const {
  // Names must match exactly. An entry that fails to load and a missing entry both give null, but
  // log different lines.
  for (const auto& [entry, info] : table.entries) {
    if (name != entry) continue;
    Ref<ID3D11ComputeShader> shader = GetShaderLoader()->LoadShaderFromInfo(rt, info);
    if (!shader) ZEM_LOG_AT(kLogError, place_, "load shader failed");
    return shader;
  }
  ZEM_LOG_AT(kLogError, place_, "_shaders forword not  exist");
  return nullptr;
}

ZEMErrorCode_ DeviceLayer::RunOnDevice(const std::shared_ptr<ZEMRTResource>& resource,
                                       ZEMDataType_ type, bool inplace, ZEMLayer::Tensors& inputs,
                                       ZEMLayer::Tensors& outputs) {
  const std::shared_ptr<ZEMRTResourceD3D> rt = WithDevice(resource);
  DeviceParam* state = FindState(rt.get());
  if (!state) {
    ZEM_LOG_AT(kLogError, place_, "query device param failed");
    return ZEM_FAILED;
  }
  // A reference into the state, so a loaded program is kept for later passes. After a failed load
  // it stays null and the next pass tries again.
  Ref<ID3D11ComputeShader>& shader = inplace ? state->shader_inplace : state->shader;
  if (!shader) shader = LoadShader(inplace ? "forword_inplace" : "forword", *rt);
  if (!shader) {
    ZEM_LOG_AT(kLogError, place_, "load _compute_shader%s shader failed",
               inplace ? "_Inplace" : "");
    return ZEM_FAILED;
  }
  ZEMBuffD3d* in = TextureToRead(*inputs[0], type);
  // The output is opened only after the input succeeded. Further inputs are left to
  // LayerPass::InputSRV.
  ZEMBuffD3d* out = in ? TextureToWrite(*outputs[0], type) : nullptr;
  if (!out) return ZEM_FAILED;
  // The pass mostly holds references to locals and arguments here, so it must not be kept beyond
  // this call.
  return DispatchWith(*state, {rt, shader, inputs, *in, *out}, inplace);
}

}  // namespace zem
