/*
 * Records when a net, its layers and the copies of its outputs start and end, separately for each
 * run. InitWithEngine first learns the layers and which of them produces each input and output
 * blob; the recording methods for blobs rely on that table. Stamps are kept under text tags made
 * of the layer's name and a suffix, so start and end must build the name in the same way. Copies
 * to the host count as layers of their own, named after the producer.
 */
#include "zem/core/zemperfcounter.h"

#include <algorithm>

#include "zem/core/zemlog.h"
#include "zem/core/zemmultithreadacc.h"
#include "zem/core/zemrtresource.h"
#include "zem/core/zemutils.h"
#include "zem/engine/zem_model_engine_base.h"
#include "zem/net/zemnet.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.zemperfcounter";
constexpr char kOutputCopy[] = "SyncToCustomBuff";

// Copies into the host's buffers appear as layers of a type of their own.
std::string OutputCopyName(const std::string& producer) {
  // The producer "fc" gives "SyncToCustomBuff_fc", which keeps the copy's times apart from those
  // of the layer itself.
  return std::string(kOutputCopy).append("_").append(producer);
}

}  // namespace

ZEMPerfCounter::ZEMPerfCounter(const std::shared_ptr<ZEMRTResource>& resource, int run_capacity)
    : resource_(resource), run_capacity_(run_capacity) {
  // Without a resource or its threads, worker_cnt_ keeps its initial value.
  if (resource && resource->acc_threads()) worker_cnt_ = resource->acc_threads()->acc_thread_cnt();
}

ZEMPerfCounterOnlyNet::ZEMPerfCounterOnlyNet(const std::shared_ptr<ZEMRTResource>& resource,
                                             int run_capacity)
    : ZEMPerfCounterEmpty(resource, run_capacity) {
  // Room for each run is made up front, since the recording methods index these vectors and don't
  // grow them. Valid runs are therefore 0 to run_capacity - 1.
  run_records_.resize(run_capacity);
  host_stamps_.resize(run_capacity);
  device_stamps_.resize(run_capacity);
}

ZEMErrorCode_ ZEMPerfCounterOnlyNet::InitWithEngine(ZEMModelEngine* engine) {
  running_mode_ = engine->inner_engine_param().running_mode;
  return ZEM_OK;
}

ZEMErrorCode_ ZEMPerfCounterOnlyNet::RecordNetStart(int run) {
  if (!IsRun(run)) return ZEM_FAILED;
  // The pair holds the start in first and the end in second.
  run_records_[run].first = GetTickCountUS();
  return ZEM_OK;
}

ZEMErrorCode_ ZEMPerfCounterOnlyNet::RecordNetEnd(int run) {
  if (!IsRun(run)) return ZEM_FAILED;
  run_records_[run].second = GetTickCountUS();
  return ZEM_OK;
}

ZEMErrorCode_ ZEMPerfCounterCpu::InitWithEngine(ZEMModelEngine* engine) {
  // The counter holds the resource weakly and doesn't keep it alive. If the resource is gone, or
  // has no current net, there are no layers to read and the call fails.
  const std::shared_ptr<ZEMRTResource> resource = resource_.lock();
  const ZEMNet* net = resource ? resource->cur_calculate_net() : nullptr;
  if (!net) {
    ZEM_LOG(kLogError, kTag, "fetch layers info from net failed, the net is nil");
    return ZEM_FAILED;
  }
  for (const std::shared_ptr<ZEMLayer>& layer : net->layers()) {
    // Keyed by name, so layers of the same name would share one entry.
    std::map<std::string, std::string>& info = layer_info_[layer->name()];
    info[kPerfCounterLayerType] = layer->layer_type();
    std::string description = layer->Describe();
    // The description is left out when empty, so readers must expect the key to be missing.
    if (!description.empty()) info[kPerfCounterLayerDesc] = std::move(description);
  }
  const ZEMModelEngineParamInner& param = engine->inner_engine_param();
  // The result is ignored here: an input that no layer produces is logged and merely gets no
  // entry, so later records for it return ZEM_FAILED.
  for (const std::string& blob : param.input_blobs) FindProducer(*net, blob);
  for (const std::string& blob : param.output_blobs) {
    if (!FindProducer(*net, blob)) continue;
    // FindProducer has just filled in this blob's producer, so the lookup can't add an empty one.
    // Two outputs of one layer share a single copy entry.
    layer_info_[OutputCopyName(blob_producers_[blob])][kPerfCounterLayerType] = kOutputCopy;
  }
  return ZEMPerfCounterOnlyNet::InitWithEngine(engine);
}

bool ZEMPerfCounterCpu::FindProducer(const ZEMNet& net, const std::string& blob) {
  for (const std::shared_ptr<ZEMLayer>& layer : net.layers()) {
    // The first layer in the net's order that lists the blob among its outputs is taken, even if a
    // later one writes it too.
    if (std::ranges::count(layer->output_blobs(), blob) == 0) continue;
    blob_producers_[blob] = layer->name();
    return true;
  }
  ZEM_LOG(kLogError, kTag, "get productor failed for %s", blob.c_str());
  return false;
}

ZEMErrorCode_ ZEMPerfCounterCpu::RecordTag(const std::string& tag, int run) {
  if (!IsRun(run)) return ZEM_FAILED;
  // Recording a tag again within the same run replaces the earlier stamp.
  host_stamps_[run][tag] = GetTickCountUS();
  return ZEM_OK;
}

ZEMErrorCode_ ZEMPerfCounterCpu::RecordLayerStart(const std::string& layer, int run) {
  // The layer "fc" is stored as "fc@@start" here and as "fc@@end" by RecordLayerEnd; the shared
  // part before "@@" is what pairs them.
  return RecordTag(layer + "@@start", run);
}

ZEMErrorCode_ ZEMPerfCounterCpu::RecordLayerEnd(const std::string& layer, int run) {
  return RecordTag(layer + "@@end", run);
}

ZEMErrorCode_ ZEMPerfCounterCpu::RecordBlobLayerStart(const std::string& blob, int run) {
  // Uses find rather than [], which would add an empty producer for an unknown blob and make later
  // lookups succeed.
  const auto producer = blob_producers_.find(blob);
  return producer == blob_producers_.end() ? ZEM_FAILED : RecordLayerStart(producer->second, run);
}

ZEMErrorCode_ ZEMPerfCounterCpu::RecordBlobLayerEnd(const std::string& blob, int run) {
  const auto producer = blob_producers_.find(blob);
  return producer == blob_producers_.end() ? ZEM_FAILED : RecordLayerEnd(producer->second, run);
}

ZEMErrorCode_ ZEMPerfCounterCpu::RecordSyncStart(const std::string& blob, int run) {
  const auto producer = blob_producers_.find(blob);
  // For the blob "prob" made by the layer "fc", the stamp goes to "SyncToCustomBuff_fc@@start".
  // Blobs without a known producer record nothing.
  return producer == blob_producers_.end()
             ? ZEM_FAILED
             : RecordLayerStart(OutputCopyName(producer->second), run);
}

ZEMErrorCode_ ZEMPerfCounterCpu::RecordSyncEnd(const std::string& blob, int run) {
  const auto producer = blob_producers_.find(blob);
  // Must derive the name just as RecordSyncStart does, or the end would have no matching start.
  return producer == blob_producers_.end() ? ZEM_FAILED
                                           : RecordLayerEnd(OutputCopyName(producer->second), run);
}

}  // namespace zem
