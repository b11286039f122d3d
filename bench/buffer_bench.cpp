/*
 * Measures how much faster SyncFromCustomBuff fills a tensor's buffer than a loop that places one
 * element at a time. The benchmark's argument picks an entry of kExchanges, which fixes the
 * layouts on both sides and the size. Import makes the tensor and host data, then lets Compare
 * time the import and ByElement on the same buffer.
 */
#include <vector>

#include "bench/compare.h"
#include "tests/resource_support.h"
#include "zem/core/zembuff_cpu.h"

namespace zem {
namespace {

// `type` is the layout of the tensor's buffer and `host_type` that of the data copied in.
struct Exchange {
  const char* name;
  ZEMDataType_ type;
  ZEMDataType_ host_type;
  int c;
  int h;
  int w;
};

constexpr Exchange kExchanges[] = {
    {"image to planes", ZEM_FP32, ZEM_UINT8_IMAGE, 3, 720, 1280},
    {"planes to padded planes", ZEM_FP32, ZEM_FP32, 3, 720, 1276},
    {"3 planes to groups of 8", ZEM_FP32_NC8X, ZEM_FP32, 3, 720, 1280},
    {"4 planes to groups of 8", ZEM_FP32_NC8X, ZEM_FP32, 4, 720, 1280},
    {"64 planes to groups of 4", ZEM_FP32_NC4HW4, ZEM_FP32, 64, 90, 160},
    {"512 values to groups of 16", ZEM_FP32_NC16X, ZEM_FP32, 512, 1, 1},
    {"3 bytes to pixels of 4", ZEM_NHWC4_UINT8, ZEM_NHWC_UINT8, 3, 720, 1280},
};

// Both offsets come from a layout, so one loop serves planes, groups and interleaved pixels. To
// and From must match the element types of the two buffers, as the pointers are cast unchecked.
template <typename To, typename From>
void ByElement(const Exchange& e, ZEMBuffCpu& buff, const ZEMBuffLayout& from, const void* host) {
  for (int ch = 0; ch < e.c; ++ch) {
    for (int y = 0; y < e.h; ++y) {
      for (int x = 0; x < e.w; ++x) {
        static_cast<To*>(buff.data())[buff.layout().Offset(0, ch, y, x)] =
            static_cast<const From*>(host)[from.Offset(0, ch, y, x)];
      }
    }
  }
}

// How much faster an import is than a loop over its elements.
void Import(benchmark::State& state) {
  const Exchange& e = kExchanges[state.range(0)];
  const test::Resource resource;
  const auto tensor = test::MakeTensor(1, e.c, e.h, e.w);
  tensor->GenerateData(resource.rt(), e.type, false, false);
  std::shared_ptr<ZEMBuff> buff;
  tensor->GetDataBuff(e.type, buff);
  auto& cpu = static_cast<ZEMBuffCpu&>(*buff);
  // One float per element is enough for either host type; byte formats read only the first
  // quarter.
  const std::vector<float> host(int64_t{e.c} * e.h * e.w, 1.0f);
  const int64_t plane = int64_t{e.h} * e.w;
  const bool planes = e.host_type == ZEM_FP32;
  // Planes step by h * w per channel and w per row. Interleaved pixels step by c per pixel and w *
  // c per row: 3840 values for 1280 pixels of 3.
  const ZEMBuffLayout from = planes ? ZEMBuffLayout{0, plane, e.w, 1, 1}
                                    : ZEMBuffLayout{0, 0, int64_t{e.w} * e.c, e.c, e.c};
  bench::Compare(
      state, [&] { buff->SyncFromCustomBuff(e.host_type, host.data()); },
      [&] {
        // The order counts: planes mean floats on both sides, then a float buffer means bytes from
        // an image, and what remains is bytes to bytes.
        if (planes) return ByElement<float, float>(e, cpu, from, host.data());
        if (e.type == ZEM_FP32) return ByElement<float, uint8_t>(e, cpu, from, host.data());
        ByElement<uint8_t, uint8_t>(e, cpu, from, host.data());
      });
  state.SetLabel(e.name);
}
// DenseRange includes its upper end, hence the minus 1: seven entries give 0 to 6.
BENCHMARK(Import)->DenseRange(0, std::size(kExchanges) - 1)->Unit(benchmark::kMicrosecond);

}  // namespace
}  // namespace zem
