#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "zem_core.h"

namespace zem {

class ZEMModelEngine;
class ZEMNet;
class ZEMRTResource;
struct PerfRecord;

// What a counter knows of a layer. Only convolutions have a description.
inline constexpr char kPerfCounterLayerType[] = "kPerfCounterLayerType";
inline constexpr char kPerfCounterLayerDesc[] = "kPerfCounterLayerDesc";

// Timing hooks of one processing call. A run index outside the run capacity answers 18.
class ZEM_API ZEMPerfCounter {
 public:
  using Stamps = std::map<std::string, uint64_t>;  // "<layer>@@start", "<layer>@@end", or a tag
  using LayerInfo = std::map<std::string, std::map<std::string, std::string>>;

  ZEMPerfCounter(const std::shared_ptr<ZEMRTResource>& resource, int run_capacity);

  virtual ~ZEMPerfCounter() = default;
  // The engine's net is the resource's current one by now.
  virtual ZEMErrorCode_ InitWithEngine(ZEMModelEngine* engine) = 0;
  virtual ZEMErrorCode_ RecordNetStart(int run) = 0;
  virtual ZEMErrorCode_ RecordNetEnd(int run) = 0;
  virtual ZEMErrorCode_ RecordLayerStart(const std::string& layer, int run) = 0;
  virtual ZEMErrorCode_ RecordLayerEnd(const std::string& layer, int run) = 0;
  // The layer that produces the blob.
  virtual ZEMErrorCode_ RecordBlobLayerStart(const std::string& blob, int run) = 0;
  virtual ZEMErrorCode_ RecordBlobLayerEnd(const std::string& blob, int run) = 0;
  // The copy of an output into the host's buffer.
  virtual ZEMErrorCode_ RecordSyncStart(const std::string& blob, int run) = 0;
  virtual ZEMErrorCode_ RecordSyncEnd(const std::string& blob, int run) = 0;
  virtual ZEMErrorCode_ RecordTag(const std::string& tag, int run) = 0;

  int run_capacity() const { return run_capacity_; }
  int current_run() const { return current_run_; }
  void set_current_run(int run) { current_run_ = run; }

 protected:
  friend PerfRecord TakePerfRecord(ZEMPerfCounter& counter);

  bool IsRun(int run) const { return run >= 0 && run < run_capacity_; }

  std::vector<std::pair<uint64_t, uint64_t>> run_records_;  // start and end in microseconds
  std::vector<Stamps> host_stamps_;
  std::vector<Stamps> device_stamps_;
  LayerInfo layer_info_;
  std::weak_ptr<ZEMRTResource> resource_;
  int run_capacity_;
  int current_run_ = 0;
  ZEMRunningMode_ running_mode_ = ZEMRUNNINGMODE_C;
  int worker_cnt_ = 0;
};

// Measuring is off: no hook does anything.
class ZEM_API ZEMPerfCounterEmpty : public ZEMPerfCounter {
 public:
  using ZEMPerfCounter::ZEMPerfCounter;

  ZEMErrorCode_ InitWithEngine(ZEMModelEngine*) override { return ZEM_OK; }
  ZEMErrorCode_ RecordNetStart(int) override { return ZEM_OK; }
  ZEMErrorCode_ RecordNetEnd(int) override { return ZEM_OK; }
  ZEMErrorCode_ RecordLayerStart(const std::string&, int) override { return ZEM_OK; }
  ZEMErrorCode_ RecordLayerEnd(const std::string&, int) override { return ZEM_OK; }
  ZEMErrorCode_ RecordBlobLayerStart(const std::string&, int) override { return ZEM_OK; }
  ZEMErrorCode_ RecordBlobLayerEnd(const std::string&, int) override { return ZEM_OK; }
  ZEMErrorCode_ RecordSyncStart(const std::string&, int) override { return ZEM_OK; }
  ZEMErrorCode_ RecordSyncEnd(const std::string&, int) override { return ZEM_OK; }
  ZEMErrorCode_ RecordTag(const std::string&, int) override { return ZEM_OK; }
};

// Times whole runs.
class ZEM_API ZEMPerfCounterOnlyNet : public ZEMPerfCounterEmpty {
 public:
  ZEMPerfCounterOnlyNet(const std::shared_ptr<ZEMRTResource>& resource, int run_capacity);

  ZEMErrorCode_ InitWithEngine(ZEMModelEngine* engine) override;
  ZEMErrorCode_ RecordNetStart(int run) override;
  ZEMErrorCode_ RecordNetEnd(int run) override;
};

// Also times every layer and every copy from and to the host.
class ZEM_API ZEMPerfCounterCpu : public ZEMPerfCounterOnlyNet {
 public:
  using ZEMPerfCounterOnlyNet::ZEMPerfCounterOnlyNet;

  ZEMErrorCode_ InitWithEngine(ZEMModelEngine* engine) override;
  ZEMErrorCode_ RecordLayerStart(const std::string& layer, int run) override;
  ZEMErrorCode_ RecordLayerEnd(const std::string& layer, int run) override;
  ZEMErrorCode_ RecordBlobLayerStart(const std::string& blob, int run) override;
  ZEMErrorCode_ RecordBlobLayerEnd(const std::string& blob, int run) override;
  ZEMErrorCode_ RecordSyncStart(const std::string& blob, int run) override;
  ZEMErrorCode_ RecordSyncEnd(const std::string& blob, int run) override;
  ZEMErrorCode_ RecordTag(const std::string& tag, int run) override;

 protected:
  std::map<std::string, std::string> blob_producers_;  // the engine's inputs and outputs only

 private:
  bool FindProducer(const ZEMNet& net, const std::string& blob);
};

}  // namespace zem
