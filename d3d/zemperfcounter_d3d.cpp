/*
 * Times layers on the device with timestamp queries, next to what the base class records. The
 * start of a layer opens the disjoint query and takes a stamp; the end takes another, closes the
 * query and waits for the answers, which are stored in microseconds by run and name. The layers
 * share one disjoint query, so a layer must end before the next one starts. Without a device or
 * that query, only the base class records.
 */
#include "d3d/zemperfcounter_d3d.h"

#include <chrono>
#include <thread>

#include "d3d/zemrtresource_d3d.h"
#include "zem/core/zemlog.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMPerfCounterD3D";

// A timestamp query has no Begin: End alone asks for the time at which the device gets to this
// point in its commands.
Ref<ID3D11Query> Stamp(const ZEMRTResourceD3D& rt) {
  Ref<ID3D11Query> query;
  if (rt.device()->CreateQuery(D3D11_QUERY_TIMESTAMP, query) == S_OK) {
    rt.immediate_context()->End(query);
  }
  return query;
}

// Any answer but "not ready" ends the wait.
template <typename Data>
bool Await(ID3D11DeviceContext& context, ID3D11Query* query, Data& data) {
  for (;;) {
    const HRESULT result = context.GetData(query, &data, sizeof(data));
    // S_FALSE means that the device isn't there yet. There is no time limit, and the sleep keeps
    // the wait from using up a core.
    if (result != S_FALSE) return result == S_OK;
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
  }
}

}  // namespace

ZEMPerfCounterD3D::ZEMPerfCounterD3D(const std::shared_ptr<ZEMRTResource>& resource,
                                     int run_capacity)
    : ZEMPerfCounterCpu(resource, run_capacity) {
  if (const auto rt = WithDevice(resource)) {
    // A failure leaves the query null, which the recording methods check.
    rt->device()->CreateQuery(D3D11_QUERY_TIMESTAMP_DISJOINT, disjoint_query_);
  }
}

ZEMErrorCode_ ZEMPerfCounterD3D::RecordLayerStart(const std::string& layer, int run) {
  if (!IsRun(run)) return ZEM_FAILED;
  const auto rt = WithDevice(resource_.lock());
  if (rt && disjoint_query_) {
    rt->immediate_context()->Begin(disjoint_query_);
    // Stamped after Begin, and at the end before End, because stamps can be compared only within
    // the disjoint query.
    timestamp_queries_[layer + "@@start"] = Stamp(*rt);
  }
  return ZEMPerfCounterCpu::RecordLayerStart(layer, run);
}

ZEMErrorCode_ ZEMPerfCounterD3D::RecordLayerEnd(const std::string& layer, int run) {
  if (!IsRun(run)) return ZEM_FAILED;
  const auto rt = WithDevice(resource_.lock());
  if (rt && disjoint_query_) {
    timestamp_queries_[layer + "@@end"] = Stamp(*rt);
    rt->immediate_context()->End(disjoint_query_);
    TakeDeviceStamps(*rt->immediate_context(), layer, run);
  }
  // Comes after the wait for the device, so the layer's work there is done by the time the base
  // class records the end.
  return ZEMPerfCounterCpu::RecordLayerEnd(layer, run);
}

void ZEMPerfCounterD3D::TakeDeviceStamps(ID3D11DeviceContext& context, const std::string& layer,
                                         int run) {
  const std::string start = layer + "@@start";
  const std::string end = layer + "@@end";
  // A name never stamped gets a null entry here and is treated like a query that couldn't be made.
  if (!timestamp_queries_[start] || !timestamp_queries_[end]) return;
  D3D11_QUERY_DATA_TIMESTAMP_DISJOINT clock;
  if (!Await(context, disjoint_query_, clock)) {
    ZEM_LOG(kLogError, kTag, "Couldn't retrieve timestamp disjoint query data");
    return;
  }
  // The device's clock changed or stopped in between, so the difference of the stamps would mean
  // nothing.
  if (clock.disjoint) {
    ZEM_LOG(kLogError, kTag, "Timestamps disjoint");
    return;
  }
  // Whole ticks: at 10 MHz this is 10, and 25,000 ticks become 2,500 microseconds. A clock below 1
  // MHz gives 0, which is caught before the division.
  const uint64_t ticks_per_us = clock.frequency / 1'000'000;
  uint64_t first = 0;
  uint64_t last = 0;
  if (ticks_per_us == 0 || !Await(context, timestamp_queries_[start], first) ||
      !Await(context, timestamp_queries_[end], last)) {
    return;
  }
  // Stored only when both stamps have arrived, so a run never gets a new start without its end.
  device_stamps_[run][start] = first / ticks_per_us;
  device_stamps_[run][end] = last / ticks_per_us;
}

}  // namespace zem
