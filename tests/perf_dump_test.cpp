/*
 * Builds perf records by hand with fixed stamps, turns them into a JSON report and compares the
 * times per run, layer, layer type and layer description, along with their averages. The same
 * index in run_records, host_stamps and device_stamps means the same run, so each test gives the
 * three vectors equal length.
 */
#include <string>

#include <gtest/gtest.h>
#include <json/reader.h>
#include <json/value.h>
#include <json/writer.h>

#include "zem/config/zemdevinfo.h"
#include "zem/core/zemperfdump.h"

namespace zem {
namespace {

// Times of one layer in one run.
void Stamp(ZEMPerfCounter::Stamps& stamps, const std::string& layer, uint64_t start, uint64_t end) {
  stamps[layer + "@@start"] = start;
  stamps[layer + "@@end"] = end;
}

TEST(PerfDump, WholeDocument) {
  PerfRecord record;
  record.running_mode = ZEMRUNNINGMODE_AVX;
  record.worker_cnt = 4;
  // The expected average of these runs is the middle value, 120; a plain mean of 100, 120 and 500
  // would be 240.
  record.run_records = {{1000, 1100}, {2000, 2120}, {3000, 3500}};
  for (const char* name : {"c1", "c2"}) {
    record.layer_info[name] = {{kPerfCounterLayerType, "Convolution"},
                               {kPerfCounterLayerDesc, "Convolution_k3s1g1o32"}};
  }
  // Without a description the layer counts under its type only, which leaves cost_by_datacase null
  // in run 2.
  record.layer_info["SyncToCustomBuff_c2"] = {{kPerfCounterLayerType, "SyncToCustomBuff"}};
  record.host_stamps.resize(3);
  record.device_stamps.resize(3);
  Stamp(record.host_stamps[0], "c1", 1000, 1040);
  Stamp(record.host_stamps[0], "c2", 1040, 1100);
  Stamp(record.host_stamps[1], "c1", 2000, 2020);
  // Only the difference matters: 16 - 7 gives a c1_devtime of 9.
  Stamp(record.device_stamps[1], "c1", 7, 16);
  // A start alone gives no c1 entry in run 2, yet layer averages still divide by three runs: c1 is
  // (40 + 20) / 3 = 20, and SyncToCustomBuff_c2 is 10 / 3, cut to 3.
  record.host_stamps[2]["c1@@start"] = 3000;  // it never ended
  Stamp(record.host_stamps[2], "SyncToCustomBuff_c2", 3490, 3500);

  Json::Value expected;
  ASSERT_TRUE(Json::Reader().parse(R"({
    "running_mode": 2, "platform": 0, "acc_threads_cnt": 4,
    "origin_record": {
      "0": {
        "net_all_time": 100,
        "cost_by_layer": {"c1": 40, "c2": 60},
        "cost_by_type": {"Convolution": 100, "Convolution_devtime": 0},
        "cost_by_datacase": {"Convolution_k3s1g1o32": 100, "Convolution_k3s1g1o32_devtime": 0}
      },
      "1": {
        "net_all_time": 120,
        "cost_by_layer": {"c1": 20, "c1_devtime": 9},
        "cost_by_type": {"Convolution": 20, "Convolution_devtime": 9},
        "cost_by_datacase": {"Convolution_k3s1g1o32": 20, "Convolution_k3s1g1o32_devtime": 9}
      },
      "2": {
        "net_all_time": 500,
        "cost_by_layer": {"SyncToCustomBuff_c2": 10},
        "cost_by_type": {"SyncToCustomBuff": 10, "SyncToCustomBuff_devtime": 0},
        "cost_by_datacase": null
      }
    },
    "avg_record": {
      "net_all_time": 120,
      "cost_by_layer": {
        "c1": 20, "c1_devtime": 3, "c2": 20, "c2_devtime": 0,
        "SyncToCustomBuff_c2": 3, "SyncToCustomBuff_c2_devtime": 0
      },
      "cost_by_type": {
        "Convolution": 40, "Convolution_devtime": 3,
        "SyncToCustomBuff": 3, "SyncToCustomBuff_devtime": 0
      },
      "cost_by_datacase": {"Convolution_k3s1g1o32": 40, "Convolution_k3s1g1o32_devtime": 3}
    }
  })",
                                   expected));
  expected["zem_version"] = ZEMGetVersion();
  expected["device_info"] = ZEMDevInfo::GetModelName();
  Json::Value document;
  EXPECT_EQ(ZEM_OK, GeneratePerfDumpJson(record, document));
  // Compared as text because Json::Value equality tells signed from unsigned integers.
  EXPECT_EQ(Json::StyledWriter().write(expected), Json::StyledWriter().write(document));
}

TEST(PerfDump, FailedRunCountsAsNoTime) {
  PerfRecord record;
  // The second end lies before its start, so the run counts as 0 rather than -2000 and still
  // enters the average: (100 + 0) / 2 = 50.
  record.run_records = {{1000, 1100}, {2000, 0}};
  record.host_stamps.resize(2);
  record.device_stamps.resize(2);
  Json::Value document;
  GeneratePerfDumpJson(record, document);
  EXPECT_EQ(0, document["origin_record"]["1"]["net_all_time"].asInt64());
  EXPECT_EQ(50, document["avg_record"]["net_all_time"].asInt64());
}

}  // namespace
}  // namespace zem
