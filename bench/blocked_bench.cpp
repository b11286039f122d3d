// The channel-blocked modes: convolutions against oneDNN, other layers against mode 0.
#include "bench/conv_shapes.h"
#include "bench/net_race.h"
#include "layers/blocked/conv_executor.h"

namespace zem::bench {
namespace {

// The shapes come in an initializer_list whose array dies after the call, so a row copies its
// shape along with the mode and instruction set.
void AddConvRows(const std::string& prefix, ZEMRunningMode_ mode, OneDnn::Isa isa,
                 std::initializer_list<ConvShape> shapes) {
  for (const ConvShape& s : shapes) {
    // The name shows when oneDNN is held to AVX2, so such a row isn't read as a race with its
    // widest code.
    const char* peer = isa == OneDnn::Isa::kAvx2 ? "Conv_vs_avx2/" : "Conv/";
    AddRow(prefix + peer + NameOf(s), [=](benchmark::State& state) {
      OneDnn::Require(isa);
      Layer layer(mode, SetupOf("Convolution", s, s.kernel / 2));
      Race(state, [&] { layer.Run(); }, {{"onednn", OneDnn::Convolution(s)}});
    });
  }
}

// The parameters are part of the row's name because one type may appear twice, as Pooling does for
// NC8x with "0 2 2 0 0" and "0 3 2 1 0".
void AddLayerRows(const std::string& prefix, ZEMRunningMode_ mode,
                  const std::vector<Layer::Setup>& setups) {
  for (const Layer::Setup& setup : setups) {
    AddRow(prefix + "/" + setup.type + " " + setup.params, [=](benchmark::State& state) {
      Layer layer(mode, setup), plain(ZEMRUNNINGMODE_C, setup);
      Race(state, [&] { layer.Run(); }, {{"plain", [&] { plain.Run(); }}});
    });
  }
}

// The kernels of most blocks on data in the first cache, in multiply-adds a second.
template <class Row>
void AddKernelRows() {
  // kWidth is indexed by the number of blocks, so its entry for kBlocks bounds the tile width.
  // Narrower tiles get rows too, since they have kernels of their own.
  for (int pixels = 1; pixels <= Row::kWidth[Row::kBlocks]; ++pixels) {
    AddRow("BlockedKernel/" + KernelName<Row>(Row::kBlocks, pixels), [=](benchmark::State& state) {
      // A block holds 64 pixels of L floats, so kBlock is the distance in floats from one block to
      // the next: 512 for 8 lanes.
      constexpr int L = Row::kLanes, kChannels = 64, kTiles = 4, kBlock = 64 * L;
      // The test sits inside the row, so the row is still listed on a processor without these
      // lanes and reports why it was skipped.
      if (!UseBlocks(BlockedType(L))) return state.SkipWithError("not on this processor");
      PackedFloats in, weights, out;
      // kChannels / L blocks of 64 * L floats come to 4096 floats, or 16 KB, whatever the lane
      // count. That keeps the input small enough for the first cache.
      in.AssignZeros(kChannels / L * kBlock);
      weights.AssignZeros(Row::kBlocks * kChannels * L);
      out.AssignZeros(Row::kBlocks * kBlock);
      ProductArgs args = {in.data(), out.data(), weights.data(), nullptr, kChannels,
                          kBlock,    kBlock,     kChannels * L,  kTiles};
      args.pixel_step = L;
      // A block of weights joins L input lanes to L output lanes, so it has L * L values: 64 for 8
      // lanes.
      args.weight_in_block = L * L;
      for (auto _ : state) KernelOf<Row>(Row::kBlocks, pixels)(&args);
      // One call makes pixels * kChannels * L multiply-adds for each tile and output block. Four
      // tiles of 3 pixels with 4 blocks of 8 lanes give 4 * 3 * 64 * 4 * 8 = 24576.
      state.SetItemsProcessed(state.iterations() * kTiles * pixels * kChannels * Row::kBlocks * L);
    });
  }
}

// One tile of 64 channels to 64 in every state of the table, in multiply-adds a second.
void AddPackedProductRows() {
  using Table = NC4HW4KernelTable;
  for (const auto& [form, table] :
       {std::pair{"SSE", &Table::kSse}, {"AVX", &Table::kAvx}, {"FMA", &Table::kFma}}) {
    // The first three widths go to the tail routine unless one equals tile_pixels; the last is the
    // full tile, which has its own routine and takes no pixel count.
    for (const int pixels : {1, 5, 8, table->tile_pixels}) {
      const bool whole = pixels == table->tile_pixels;
      const std::string name = std::string(whole ? "PackedMatMul" : "PackedMatMulTail") + form;
      AddRow("BlockedKernel/" + name + "4x" + std::to_string(pixels), [=](benchmark::State& state) {
        constexpr size_t kChannels = 64;
        // One check covers the three tables, so even the SSE rows are skipped where blocks of 8
        // can't be used.
        if (!UseBlocks(ZEM_FP32_NC8X)) return state.SkipWithError("not on this processor");
        PackedFloats a, b, c;
        // 64 * 64 floats hold 64 channels of up to 64 pixels, and for b the full 64 by 64 weights.
        for (PackedFloats* operand : {&a, &b, &c}) operand->AssignZeros(kChannels * kChannels);
        // For 5 pixels the words are 20, 64, 64 and 80. Entries beyond these four, if the array
        // has more, are zero.
        const size_t parameter[kPackedWords] = {4u * pixels, kChannels, kChannels, 16u * pixels};
        for (auto _ : state) {
          whole ? table->PackedMatMul(c.data(), a.data(), b.data(), parameter, nullptr, nullptr,
                                      nullptr)
                : table->PackedMatMulTail(c.data(), a.data(), b.data(), pixels, parameter, nullptr,
                                          nullptr, nullptr);
        }
        // Each pixel joins 64 inputs to 64 outputs, so 5 pixels count as 20480 multiply-adds a
        // call.
        state.SetItemsProcessed(state.iterations() * pixels * kChannels * kChannels);
      });
    }
  }
}

void AddNC4HW4Rows() {
  constexpr ZEMRunningMode_ NC4 = ZEMRUNNINGMODE_AVX_NC4HW4;
  AddConvRows("NC4HW4", NC4, OneDnn::Isa::kAvx2,
              {{64, 64, 56, 56, 3},
               {32, 32, 128, 128, 3},
               {128, 128, 28, 28, 3},
               {64, 64, 64, 64, 5},
               {64, 64, 56, 56, 1},
               {128, 128, 56, 56, 1},
               {64, 64, 56, 56, 3, 2},
               {3, 32, 224, 224, 3, 2},
               {128, 128, 56, 56, 3, 1, 128},
               {32, 32, 112, 112, 3, 1, 32},
               {128, 128, 56, 56, 3, 2, 128}});
  const ZEMBlobDimension_ image = {1, 32, 56, 56};
  AddLayerRows("NC4HW4", NC4,
               {{"Bilinearupsampling", "2", {image}},
                {"Softmax", "0 0 0", {image}},
                {"Eltwise", "1 0", {image, image}}});
  AddPackedProductRows();
  // Whole nets are raced with the AVX mode, a stronger rival than the plain C mode used for single
  // layers.
  AddNetRows("NC4HW4Net", NC4, ZEMRUNNINGMODE_AVX);
}

bool AddRows() {
  AddNC4HW4Rows();
  constexpr ZEMRunningMode_ NC8X = ZEMRUNNINGMODE_FMA_NC8HWC8_FP32;
  AddConvRows("NC8x", NC8X, OneDnn::Isa::kAvx2,
              {{64, 64, 56, 56, 3},
               {32, 32, 128, 128, 3},
               {128, 128, 28, 28, 3},
               {256, 256, 14, 14, 3},
               {64, 64, 64, 64, 5},
               {64, 64, 56, 56, 1},
               {128, 128, 56, 56, 1},
               {64, 64, 56, 56, 3, 2},
               {3, 32, 224, 224, 3, 2},
               {3, 64, 224, 224, 7, 2},
               {128, 128, 56, 56, 3, 1, 128},
               {32, 32, 112, 112, 3, 1, 32},
               {128, 128, 56, 56, 3, 2, 128}});
  const ZEMBlobDimension_ image = {1, 32, 56, 56};
  AddLayerRows("NC8x", NC8X,
               {{"Bilinearupsampling", "2", {image}},
                {"Softmax", "0 0 0", {image}},
                {"Pooling", "0 2 2 0 0", {image}},
                {"Pooling", "0 3 2 1 0", {image}},
                {"Tanh", "0 0 0", {image}},
                {"Eltwise", "1 0", {image, image}}});
  // The two kernel families have their own tables of blocks and widths, so each adds its own set
  // of rows.
  AddKernelRows<ConvNC8xTileFMA>();
  AddKernelRows<PointwiseNC8xFMA>();
  AddNetRows("NC8xNet", NC8X, ZEMRUNNINGMODE_AVX);
  return true;
}

bool AddNC16xRows() {
  constexpr ZEMRunningMode_ NC16X = ZEMRUNNINGMODE_AVX512F_NC16HWC16_FP32;
  // The peer may use AVX-512 here, which matches the 16 lanes of this mode; the lists above hold
  // it to AVX2.
  AddConvRows("NC16x", NC16X, OneDnn::Isa::kAvx512,
              {{64, 64, 56, 56, 3},          {64, 64, 180, 320, 3},
               {32, 32, 128, 128, 3},        {128, 128, 28, 28, 3},
               {256, 256, 14, 14, 3},        {64, 32, 64, 64, 3},
               {32, 12, 64, 64, 3},          {64, 4, 64, 64, 3},
               {64, 64, 64, 64, 5},          {16, 32, 64, 64, 5},
               {64, 64, 56, 56, 1},          {128, 128, 56, 56, 1},
               {256, 64, 56, 56, 1},         {512, 512, 14, 14, 1},
               {64, 64, 56, 56, 3, 2},       {128, 256, 28, 28, 3, 2},
               {3, 64, 224, 224, 7, 2},      {3, 32, 224, 224, 3, 2},
               {3, 16, 224, 224, 3},         {128, 128, 56, 56, 3, 1, 128},
               {32, 32, 112, 112, 3, 1, 32}, {128, 128, 56, 56, 3, 2, 128}});
  const ZEMBlobDimension_ image = {1, 32, 56, 56};
  AddLayerRows("NC16x", NC16X,
               {{"Bilinearupsampling", "2", {image}},
                {"Softmax", "0 0 0", {image}},
                {"Eltwise", "1 0", {image, image}}});
  AddKernelRows<NC16xConvTileKernel<1>>();
  AddKernelRows<NC16xPointwiseKernel>();
  AddNetRows("NC16xNet", NC16X, ZEMRUNNINGMODE_AVX);
  for (const ConvNet& net : ConvNets()) {
    // Nets with `pads` set are left out of the race between the two blocked modes.
    if (net.pads) continue;
    AddRow("NC16xNet/" + net.name + "/vs_mode_45", [=](benchmark::State& state) {
      // Both runners are built inside the row, so nets that are filtered out on the command line
      // cost nothing.
      NetRunner own(net, NC16X), rival(net, ZEMRUNNINGMODE_FMA_NC8HWC8_FP32);
      Race(state, [&] { own.Run(); }, {{"mode_45", [&] { rival.Run(); }}});
    });
  }
  return true;
}

// The right side runs only if the left returns true, so AddRows has to keep returning true for the
// NC16x rows to exist.
const bool g_added = AddRows() && AddNC16xRows();

}  // namespace
}  // namespace zem::bench
