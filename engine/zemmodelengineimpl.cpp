#include "zem/engine/zemmodelengineimpl.h"

#include <algorithm>
#include <cstring>

#include "core/guarded.h"
#include "core/running_modes.h"
#include "engine/perf_dump_file.h"
#include "zem/core/zemglobal.h"
#include "zem/core/zemmultithreadacc.h"
#include "zem/core/zemperfcounter.h"
#include "zem/core/zempublicfunc.h"
#include "zem/core/zemrtresource.h"
#include "zem/core/zemutils.h"
#include "zem/engine/zemcontext.h"
#include "zem/net/zemlayerreg.h"
#include "zem/net/zemnet.h"
#include "zem/net/zemnetpool.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMModelEngineImpl";

}  // namespace

ZEMModelEngineImpl::ZEMModelEngineImpl(ZEMContextInterface* ctx) : ZEMModelEngine(ctx) {}

ZEMModelEngineImpl::~ZEMModelEngineImpl() {
  if (!net_) return;
  Guarded(kTag, [this] {
    const std::shared_ptr<ZEMRTResourceMgr> manager = ctx()->rt_resource_mgr();
    manager->rtresource()->NetReturned(net_.get());
    if (!net_->can_cache()) manager->rtresource()->RemoveTensorMap4Net(net_.get());
    return manager->net_pool()->FreeNet(net_);
  });
}

ZEMErrorCode_ ZEMModelEngineImpl::Initialize(ZEMModelEngineParam_* param) {
  ZEMErrorCode_ code = ZEMModelEngine::Initialize(param);
  if (code != ZEM_OK) {
    ZEM_LOG(kLogError, kTag, "ZEMModelEngine init failed:%d", code);
    return code;
  }
  const ZEMRunningMode_ mode = inner_engine_param_.running_mode;
  if (ZEMLayerRegistry::ShareRegistry()->GetLayerCreatorMap(mode).empty()) {
    ZEM_LOG(kLogError, kTag, "layer_creator_map is empty");
    return ZEM_NOT_SUPPORTED;
  }
  const std::shared_ptr<ZEMRTResourceMgr> manager = ctx()->rt_resource_mgr();
  code = manager->net_pool()->LoadNet(this, net_);
  if (code != ZEM_OK) {
    ZEM_LOG(kLogError, kTag, "load net from net pool failed");
    return code;
  }
  manager->rtresource()->NetTaken(net_.get());
  FindBlobs();
  return !IsGpuRunningMode(mode) && IsEnableMemReuse() ? SizeTensorMemCache() : ZEM_OK;
}

ZEMErrorCode_ ZEMModelEngineImpl::SizeTensorMemCache() {
  const uint64_t start = ZEMGetTickCount();
  ZEMCalcResourceRequirement need;
  ZEMErrorCode_ code = GetCalcResourceRequirement(need);
  if (code != ZEM_OK) {
    ZEM_LOG(kLogError, kTag, "GetCalcResourceRequirement %s failed, ret:%d",
            inner_engine_param_.param_file.c_str(), code);
    return code;
  }
  uint64_t size = 0;
  ctx()->GetTensorMemCache(size);
  const auto wanted = static_cast<unsigned long long>(need.cpu_mem_size);
  ZEM_LOG(kLogInfo, kTag, "cur tensor mem cache size:%llu, need:%llu",
          static_cast<unsigned long long>(size), wanted);
  if (size < need.cpu_mem_size &&
      ctx()->ResizeTensorMemCache(need.cpu_mem_size) == ZEM_RESIZE_CACHE_FAILED) {
    ZEM_LOG(kLogInfo, kTag,
            "resize the tensor mem cache to %llu failed, disable the mem reuse for this model",
            wanted);
    disable_mem_reuse_ = true;
    GetGlobalInstance()->key_value_report().Report("zem_resize_tensormem_failed", {});
    return ZEM_OK;
  }
  ZEM_LOG(kLogInfo, kTag, "calc requirement costs:%llu ms",
          static_cast<unsigned long long>(ZEMGetTickCount() - start));
  return ZEM_OK;
}

int ZEMModelEngineImpl::FindTensor(const std::string& blob) const {
  const std::map<std::string, int>& indices = net_->tensor_name_to_idx();
  const auto found = indices.find(blob);
  return found == indices.end() ? -1 : found->second;
}

void ZEMModelEngineImpl::FindBlobs() {
  net_->set_host_input_type(inner_engine_param_.input_data_type);
  for (const std::string& name : inner_engine_param_.input_blobs) {
    InputBlob blob{FindTensor(name), {}};
    std::vector<std::shared_ptr<ZEMLayer>> readers;
    net_->GetConsumers(name, -1, readers);
    for (const std::shared_ptr<ZEMLayer>& reader : readers) {
      const ZEMDataType_ type = reader->InputTypeFor(inner_engine_param_.input_data_type);
      if (std::count(blob.types.begin(), blob.types.end(), type) == 0) blob.types.push_back(type);
    }
    // What nobody reads or asks for has no type and isn't copied.
    const bool wanted = std::ranges::count(inner_engine_param_.output_blobs, name) > 0;
    if (blob.types.empty() && wanted) blob.types.push_back(ZEM_FP32);
    // Of a name listed twice the last buffer counts. The tensor has its size when data is copied.
    for (InputBlob& earlier : inputs_) {
      if (earlier.index == blob.index) earlier.types.clear();
    }
    inputs_.push_back(std::move(blob));
  }
  for (const std::string& name : inner_engine_param_.output_blobs) {
    outputs_.push_back(FindTensor(name));
  }
}

ZEMErrorCode_ ZEMModelEngineImpl::ConfigRunningEnv(std::shared_ptr<ZEMRTResource>& rt) {
  if (!net_) {
    ZEM_LOG(kLogError, kTag, "_zem_net is null:%d", ZEM_INVALID_ARGUMENT);
    return ZEM_INVALID_ARGUMENT;
  }
  rt = ctx()->rt_resource_mgr()->rtresource();
  const ZEMErrorCode_ code = rt->ConfigRunningEnv();
  if (code != ZEM_OK) ZEM_LOG(kLogError, kTag, "config running env failed, ret:%d", code);
  return code;
}

ZEMErrorCode_ ZEMModelEngineImpl::BeginPass(ZEMRTResource& rt, std::shared_ptr<Tensors>& tensors) {
  const ZEMErrorCode_ code = rt.GetTensorMap4Net(net_.get(), tensors);
  if (code != ZEM_OK) {
    ZEM_LOG(kLogError, kTag, "get tensor map for model:%s failed, ret:%d",
            inner_engine_param_.param_file.c_str(), code);
    return code;
  }
  for (const std::shared_ptr<ZEMTensor>& tensor : *tensors) {
    if (tensor) tensor->Invalide();
  }
  for (size_t i = 0; i < inputs_.size(); ++i) {
    if (inputs_[i].index < 0) {
      ZEM_LOG(kLogError, kTag, "the input tensor %s is not exist",
              inner_engine_param_.input_blobs[i].c_str());
      return ZEM_INVALID_ARGUMENT;
    }
    std::shared_ptr<ZEMTensor>& tensor = (*tensors)[inputs_[i].index];
    if (!tensor) tensor = std::make_shared<ZEMTensor>();
    const ZEMBlobDimension_& dim = inner_engine_param_.input_dim[i];
    tensor->SetDimension(dim.n, dim.w, dim.h, dim.c);
  }
  return ZEM_OK;
}

// Runs `produce` unless an earlier output's run has left this one in its tensor already.
template <typename Produce>
ZEMErrorCode_ ZEMModelEngineImpl::ProduceOutput(size_t output, const Tensors& tensors,
                                                Produce produce) {
  const std::string& name = inner_engine_param_.output_blobs[output];
  if (outputs_[output] < 0) {
    ZEM_LOG(kLogError, kTag, "the output tensor %s is not exist", name.c_str());
    return ZEM_INVALID_ARGUMENT;
  }
  const std::shared_ptr<ZEMTensor>& tensor = tensors[outputs_[output]];
  if (tensor && tensor->valid()) return ZEM_OK;
  const ZEMErrorCode_ code = produce(name);
  if (code != ZEM_OK) {
    ZEM_LOG(kLogError, kTag, "forward the blob:%s failed, ret:%d", name.c_str(), code);
  }
  return code;
}

// ---- processing

ZEMErrorCode_ ZEMModelEngineImpl::DoProcess(void** inputs, void** outputs) {
  if (HasNullBuffer(inputs, inputs_.size()) || HasNullBuffer(outputs, outputs_.size())) {
    ZEM_LOG(kLogError, kTag, "an input or output buffer is null");
    return ZEM_INVALID_ARGUMENT;
  }
  return DoProcessImpl(inputs, outputs, false, nullptr);
}

ZEMErrorCode_ ZEMModelEngineImpl::GetBlobDimension(const char* name, ZEMBlobDimension_& dimension) {
  if (!name) return ZEM_INVALID_ARGUMENT;
  std::vector<ZEMBlobDimension_> dims;
  const ZEMErrorCode_ code = DoProcessImpl(nullptr, nullptr, true, &dims);
  if (code != ZEM_OK) {
    ZEM_LOG(kLogError, kTag, "run task failed, ret code:%d", code);
    return code;
  }
  const std::vector<std::string>& names = inner_engine_param_.output_blobs;
  const ZEMBlobDimension_* found = nullptr;
  for (size_t i = 0; i < names.size(); ++i) {
    if (names[i] != name) continue;
    // Listed twice, a blob that two layers produce may have two sizes.
    if (found && std::memcmp(found, &dims[i], sizeof(*found)) != 0) return ZEM_FAILED;
    found = &dims[i];
  }
  if (found) dimension = *found;
  return ZEM_OK;
}

ZEMErrorCode_ ZEMModelEngineImpl::DoProcessImpl(void** inputs, void** outputs, bool shape_only,
                                                std::vector<ZEMBlobDimension_>* dims) {
  std::shared_ptr<ZEMRTResource> rt;
  ZEMErrorCode_ code = ConfigRunningEnv(rt);
  if (code != ZEM_OK) return code;
  const std::unique_ptr<ZEMPerfCounter> perf =
      rt->CreateZEMPerfCounter(shape_only ? 1 : GetPerfCount(), rt);
  rt->set_cur_calculate_net(net_.get());
  perf->InitWithEngine(this);
  rt->BeginRequest(requirement_.net_tensor_cpu_mem_size);
  rt->set_use_tensor_mem_cache(IsEnableMemReuse() && !disable_mem_reuse_ &&
                               !IsGpuRunningMode(inner_engine_param_.running_mode));

  // Whatever happens in there, the resource must be ready for the next request.
  const bool shares_rows = !shape_only && GetModeRow(inner_engine_param_.running_mode).SharesRows();
  rt->set_shares_rows(shares_rows);
  if (shares_rows) rt->acc_threads()->BeginRequest();
  code = Guarded(kTag, [&] { return RunAll({rt, *perf, inputs, outputs, shape_only, dims}); });
  if (shares_rows) rt->acc_threads()->EndRequest();
  rt->set_shares_rows(false);

  const ZEMErrorCode_ recycled = rt->RecycleResource(this);
  if (recycled != ZEM_OK) ZEM_LOG(kLogError, kTag, "recycle resource failed, ret:%d", recycled);
  if (!shape_only && IsEnablePerfDump() != 0) WritePerfDump(*this, *perf);
  if (code != ZEM_OK) ZEM_LOG(kLogError, kTag, "do process failed, ret:%d", code);
  return code;
}

ZEMErrorCode_ ZEMModelEngineImpl::RunAll(const Request& request) {
  ZEMPerfCounter& perf = request.perf;
  ZEMErrorCode_ code = ZEM_OK;
  for (int run = 0; run < perf.run_capacity(); ++run) {
    perf.set_current_run(run);
    if (!request.shape_only) perf.RecordNetStart(run);
    code = RunOnce(request, run);
    if (code != ZEM_OK && code != ZEM_DATA_UNREADY) {
      ZEM_LOG(kLogWarning, kTag, "run model failed");
      return code;
    }
    if (!request.shape_only) perf.RecordNetEnd(run);
  }
  return code;
}

ZEMErrorCode_ ZEMModelEngineImpl::RunOnce(const Request& request, int run) {
  const auto& [rt, perf, inputs, outputs, shape_only, dims] = request;
  const ZEMModelEngineParamInner& param = inner_engine_param_;
  std::shared_ptr<Tensors> tensors;
  ZEMErrorCode_ code = BeginPass(*rt, tensors);
  if (code != ZEM_OK) return code;

  for (size_t i = 0; i < inputs_.size(); ++i) {
    if (inputs_[i].types.empty()) continue;
    ZEMTensor& tensor = *(*tensors)[inputs_[i].index];
    const ZEMDataType_ type = inputs_[i].types.front();
    tensor.GenerateData(rt, type, false, false);
    if (shape_only) continue;
    perf.RecordBlobLayerStart(param.input_blobs[i], run);
    code = tensor.SyncFromCustomBuff(rt, type, param.input_data_type, inputs[i]);
    perf.RecordBlobLayerEnd(param.input_blobs[i], run);
    if (code != ZEM_OK) {
      ZEM_LOG(kLogError, kTag, "sync from custom buff failed, ret:%d", code);
      return code;
    }
  }

  if (dims) dims->assign(outputs_.size(), {});
  for (size_t i = 0; i < outputs_.size(); ++i) {
    code = ProduceOutput(i, *tensors, [&](const std::string& name) {
      return net_->Forward(rt, shape_only, param.input_blobs, name, *tensors, &perf);
    });
    if (code != ZEM_OK) return code;
    ZEMTensor& tensor = *(*tensors)[outputs_[i]];
    if (dims) (*dims)[i] = tensor.dim();
    if (shape_only) continue;
    const std::string& name = param.output_blobs[i];
    perf.RecordSyncStart(name, run);
    code = tensor.SyncToCustomBuff(rt, param.output_data_type, outputs[i]);
    perf.RecordSyncEnd(name, run);
    if (code == ZEM_DATA_UNREADY) {
      ZEM_LOG(kLogError, kTag, "data unready:%s", name.c_str());
    } else if (code != ZEM_OK) {
      ZEM_LOG(kLogError, kTag, "SyncToCustomBuff:%s failed, ret:%d", name.c_str(), code);
      return code;
    }
  }
  return code;
}

// ---- questions about the net

// The net's plan packs its tensors into shared blocks. Everything else that the layers ask for lies
// behind them: what they need without a plan, less what the planned tensors would take by
// themselves.
ZEMErrorCode_ ZEMModelEngineImpl::GetCalcResourceRequirement(
    ZEMCalcResourceRequirement& requirement) {
  std::shared_ptr<ZEMRTResource> rt;
  ZEMErrorCode_ code = ConfigRunningEnv(rt);
  if (code != ZEM_OK) return code;
  std::shared_ptr<Tensors> tensors;
  code = BeginPass(*rt, tensors);
  if (code != ZEM_OK) return code;

  ZEMCalcResourceRequirement need;
  code = CalcUnplanned(rt, *tensors, need.cpu_mem_size);
  if (code != ZEM_OK) return code;
  ZEM_LOG(kLogInfo, kTag, "without pinpong, requirement.cpu_mem_size:%llu",
          static_cast<unsigned long long>(need.cpu_mem_size));

  if (IsEnableMemPingpong()) {
    ZEMCalcResourceRequirement plan;
    uint64_t alone = 0;
    code = net_->GetMemPingpongPlanByTensorTopo(rt, inner_engine_param_.input_blobs,
                                                inner_engine_param_.output_blobs, *tensors, plan,
                                                &alone);
    if (code != ZEM_OK) {
      ZEM_LOG(kLogError, kTag, "calc the mem pingpong plan failed, ret:%d", code);
      return code;
    }
    ZEM_LOG(kLogInfo, kTag, "tensor with pingpong need size:%llu",
            static_cast<unsigned long long>(plan.cpu_mem_size));
    ZEM_LOG(kLogInfo, kTag, "if no pinpong, net tensors need size:%llu",
            static_cast<unsigned long long>(alone));
    if (!IsEnableMemReuse()) {
      need.cpu_mem_size = alone;  // the layers weren't asked
    } else if (need.cpu_mem_size < alone) {
      ZEM_LOG(kLogError, kTag, "the layers count less memory than their outputs take");
      need.cpu_mem_size = alone;
    }
    need.cpu_mem_size = need.cpu_mem_size - alone + plan.cpu_mem_size;
    need.net_tensor_cpu_mem_size = plan.cpu_mem_size;
    need.net_tensor_gpu_mem_size = plan.gpu_mem_size;
    ZEM_LOG(kLogInfo, kTag,
            "mem use with pingpong, requirement.cpu_mem_size:%llu, "
            "requirement.net_tensor_cpu_mem_size:%llu",
            static_cast<unsigned long long>(need.cpu_mem_size),
            static_cast<unsigned long long>(need.net_tensor_cpu_mem_size));
  }
  requirement = requirement_ = need;
  return ZEM_OK;
}

ZEMErrorCode_ ZEMModelEngineImpl::CalcUnplanned(const std::shared_ptr<ZEMRTResource>& rt,
                                                Tensors& tensors, uint64_t& bytes) {
  for (size_t i = 0; i < inputs_.size(); ++i) {
    for (const ZEMDataType_ type : inputs_[i].types) {
      ZEMCalcResourceRequirement need;
      const ZEMErrorCode_ code = tensors[inputs_[i].index]->CalcRequirement(type, need);
      if (code != ZEM_OK) {
        ZEM_LOG(kLogError, kTag, "calc requirement of %s failed, ret:%d",
                inner_engine_param_.input_blobs[i].c_str(), code);
        return code;
      }
      ZEM_LOG(kLogDebug, kTag, "~~~:input:%d need:%llu", static_cast<int>(i),
              static_cast<unsigned long long>(need.cpu_mem_size));
      bytes += need.cpu_mem_size;
    }
  }
  for (size_t i = 0; i < outputs_.size(); ++i) {
    ZEMCalcResourceRequirement need;
    const ZEMErrorCode_ code = ProduceOutput(i, tensors, [&](const std::string& name) {
      return net_->GetCalcResourceRequirement(rt, inner_engine_param_.input_blobs, name, tensors,
                                              need);
    });
    if (code == ZEM_DATA_UNREADY) break;
    if (code != ZEM_OK) {
      ZEM_LOG(kLogWarning, kTag, "run model failed, _run_ret:%d", code);
      return code;
    }
    bytes += need.cpu_mem_size;
  }
  return ZEM_OK;
}

ZEMErrorCode_ ZEMModelEngineImpl::DoCalcNetGflops(void**, void**, double* gflops) {
  // The count reads the tensors' sizes, which only a pass over the net gives them.
  ZEMErrorCode_ code = DoProcessImpl(nullptr, nullptr, true, nullptr);
  if (code != ZEM_OK) return code;
  std::shared_ptr<ZEMRTResource> rt;
  code = ConfigRunningEnv(rt);
  if (code != ZEM_OK) return code;
  std::shared_ptr<Tensors> tensors;
  code = BeginPass(*rt, tensors);
  if (code != ZEM_OK) return code;

  *gflops = 0.0;
  for (size_t i = 0; i < outputs_.size(); ++i) {
    double work = 0.0;
    code = ProduceOutput(i, *tensors, [&](const std::string& name) {
      return net_->CalcNetGflops(rt, inner_engine_param_.input_blobs, name, *tensors, work);
    });
    if (code != ZEM_OK) {
      ZEM_LOG(kLogWarning, kTag, "run model failed, _run_ret:%d", code);
      return code;
    }
    *gflops = std::max(*gflops, work);
  }
  return ZEM_OK;
}

ZEMErrorCode_ ZEMModelEngineImpl::Config(const char* layer_name, const char* content) {
  std::shared_ptr<ZEMRTResource> rt;
  ZEMErrorCode_ code = ConfigRunningEnv(rt);
  if (code != ZEM_OK) return code;
  std::shared_ptr<ZEMLayer> layer;
  code = net_->GetLayer(layer_name, layer);
  if (code != ZEM_OK) {
    ZEM_LOG(kLogError, kTag, "layer not found:%d,%s", code, layer_name);
    return ZEM_INVALID_ARGUMENT;
  }
  net_->set_can_cache(false);  // the model's next engine must not find it changed
  return layer->Config(content);
}

ZEMErrorCode_ ZEMModelEngineImpl::ClearCalcCache() {
  std::shared_ptr<ZEMRTResource> rt;
  ZEMErrorCode_ code = ConfigRunningEnv(rt);
  if (code != ZEM_OK) return code;
  code = net_->ClearCalcCache();
  if (code != ZEM_OK) ZEM_LOG(kLogError, kTag, "clear calc cache failed, ret:%d", code);
  return code;
}

}  // namespace zem
