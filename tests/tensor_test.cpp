/*
 * Follows tensors that can hold the same data in several types at once, with a mark for each type
 * that is current. SyncFromCustomBuff writes one type, and GenerateData makes a buffer for
 * another, converting into it if its third argument is true. SyncToCustomBuff reads the data back,
 * converting where it can. The tests drive these calls and look at the marks through ValidTypes,
 * and the dump tests write tensors to files and read them back.
 */
#include <gtest/gtest.h>

#include <fstream>
#include <numeric>
#include <sstream>
#include <vector>

#include "tests/resource_support.h"
#include "tests/test_support.h"
#include "zem/core/zemutils.h"
#include "zem/net/zemlayer.h"

namespace zem {
namespace {

using test::MakeTensor;

constexpr ZEMDataType_ kNoType = static_cast<ZEMDataType_>(0);

// Lists type numbers in rising order; in the tests below 1 is ZEM_FP32 and 2 is ZEM_FP32_NC4HW4.
std::vector<int> ValidTypes(const ZEMTensor& tensor) {
  std::vector<int> types;
  for (int type = 0; type < ZEMTensor::kDataTypeCount; ++type) {
    if (tensor.IsDataTypeValid(static_cast<ZEMDataType_>(type))) types.push_back(type);
  }
  return types;
}

std::vector<float> Counting(int count) {
  std::vector<float> values(count);
  // Starting at 1 keeps the values different from a zeroed buffer and from the -1 used as a
  // marker.
  std::iota(values.begin(), values.end(), 1.0f);
  return values;
}

TEST(Tensors, NeedAUsableShape) {
  const test::Resource resource;
  float value = 0;
  // 65536 four times is 2^64, which wraps to 0 in 64 bits, and 2^30 * 2^30 wraps to 0 in 32 bits.
  // If the overflow went unnoticed, such shapes would pass as empty, and empty ones are accepted
  // below.
  const ZEMBlobDimension_ shapes[] = {
      {-1, -1, -1, -1}, {1, 1, -7, 1}, {65536, 65536, 65536, 65536}, {1, 1 << 30, 1 << 30, 1}};
  for (const ZEMBlobDimension_& d : shapes) {
    const auto tensor = MakeTensor(d.n, d.c, d.h, d.w);
    ZEMCalcResourceRequirement requirement;
    EXPECT_EQ(ZEM_FAILED, tensor->GenerateData(resource.rt(), ZEM_FP32, false, false));
    EXPECT_EQ(ZEM_FAILED, tensor->CalcRequirement(ZEM_FP32, requirement));
    EXPECT_FALSE(requirement.calculated);
    EXPECT_EQ(ZEM_FAILED, tensor->SyncFromCustomBuff(resource.rt(), ZEM_FP32, ZEM_FP32, &value));
    EXPECT_FALSE(tensor->valid());
  }
  // 2^50 floats take 2^52 bytes, a size that can be counted but not allocated, hence the other
  // error code.
  const auto huge = MakeTensor(1, 1 << 20, 1 << 15, 1 << 15);
  EXPECT_EQ(ZEM_ALLOC_FAILED, huge->GenerateData(resource.rt(), ZEM_FP32, false, false));
  const auto empty = MakeTensor(0, 3, 2, 0);
  for (ZEMDataType_ type : {ZEM_FP32, ZEM_FP32_NC8X, ZEM_FP32_NHWC, ZEM_UINT8_RAW}) {
    EXPECT_EQ(ZEM_OK, empty->GenerateData(resource.rt(), type, false, false)) << type;
  }
}

TEST(Tensors, KnowWhereTheirDataIs) {
  const test::Resource resource;
  const test::LogLines log;
  const auto tensor = MakeTensor(1, 5, 2, 3);
  std::shared_ptr<ZEMBuff> buff;
  EXPECT_EQ(ZEM_NO_DATA, tensor->GetDataBuff2Write(ZEM_FP32, buff));

  EXPECT_EQ(ZEM_OK, tensor->GenerateData(resource.rt(), ZEM_FP32, false, false));
  EXPECT_EQ(std::vector<int>({1}), ValidTypes(*tensor)) << "the first buffer counts as written";
  // Without the conversion flag the buffer is made but doesn't become current, so reading it fails
  // until the call with true fills it.
  EXPECT_EQ(ZEM_OK, tensor->GenerateData(resource.rt(), ZEM_FP32_NC4HW4, false, false));
  EXPECT_EQ(std::vector<int>({1}), ValidTypes(*tensor));
  EXPECT_EQ(ZEM_FAILED, tensor->GetDataBuff2Read(ZEM_FP32_NC4HW4, buff));
  EXPECT_EQ(ZEM_OK, tensor->GenerateData(resource.rt(), ZEM_FP32_NC4HW4, true, false));
  EXPECT_EQ(std::vector<int>({1, 2}), ValidTypes(*tensor));

  // Handing out a buffer for writing makes the other types stale, so only type 2 stays.
  EXPECT_EQ(ZEM_OK, tensor->GetDataBuff2Write(ZEM_FP32_NC4HW4, buff));
  EXPECT_EQ(std::vector<int>({2}), ValidTypes(*tensor));
  EXPECT_EQ(ZEM_NOT_SUPPORTED, tensor->GenerateData(resource.rt(), ZEM_FP32_NC8X, true, false))
      << "no way between two blocked layouts";
  EXPECT_EQ(std::vector<int>({2}), ValidTypes(*tensor));
  for (ZEMDataType_ type :
       {kNoType, ZEM_UINT8_IMAGE, ZEM_D3D_FP32, static_cast<ZEMDataType_>(77)}) {
    EXPECT_EQ(ZEM_NOT_SUPPORTED, tensor->GenerateData(resource.rt(), type, false, false)) << type;
  }

  // SetDimension takes n, w, h, c while MakeTensor takes n, c, h, w, so this is the shape the
  // tensor already has. The 6 channels further down are a change, which drops marks and buffers.
  EXPECT_EQ(ZEM_OK, tensor->SetDimension(1, 3, 2, 5));
  EXPECT_EQ(std::vector<int>({2}), ValidTypes(*tensor)) << "the same shape changes nothing";
  EXPECT_EQ(ZEM_OK, tensor->SetDimension(1, 3, 2, 6));
  EXPECT_FALSE(tensor->valid());
  EXPECT_EQ(ZEM_NO_DATA, tensor->GetDataBuff(ZEM_FP32, buff));
}

TEST(Tensors, ConvertBetweenPlanesAndGroups) {
  const test::Resource resource;
  for (ZEMDataType_ type : {ZEM_FP32_NC4HW4, ZEM_FP32_NC8X, ZEM_FP32_NC16X}) {
    // 21 channels leave the last group partly filled for each group size: 5 * 4 + 1, 2 * 8 + 5 and
    // 16 + 5.
    const auto tensor = MakeTensor(2, 21, 3, 5);
    const std::vector<float> values = Counting(2 * 21 * 3 * 5);
    ASSERT_EQ(ZEM_OK, tensor->SyncFromCustomBuff(resource.rt(), ZEM_FP32, ZEM_FP32,
                                                 const_cast<float*>(values.data())));
    ASSERT_EQ(ZEM_OK, tensor->GenerateData(resource.rt(), type, true, false));
    // The blocked type has to be the only current one, or the later call for ZEM_FP32 would find
    // nothing to convert.
    tensor->MarkValid(type);
    std::shared_ptr<ZEMBuff> planes;
    tensor->GetDataBuff(ZEM_FP32, planes);
    // Rows of 5 floats take the room of 8, so 1008 floats are overwritten for 630 values. A value
    // that isn't converted back shows as -1.
    std::fill_n(static_cast<float*>(planes->data()), 2 * 21 * 3 * 8, -1.0f);
    ASSERT_EQ(ZEM_OK, tensor->GenerateData(resource.rt(), ZEM_FP32, true, false));
    std::vector<float> result(values.size());
    ASSERT_EQ(ZEM_OK, planes->SyncToCustomBuff(ZEM_FP32, result.data()));
    EXPECT_EQ(values, result) << type;
  }
}

// A plan may give two types of one tensor the same place, though a net's own doesn't.
TEST(Tensors, ConvertInPlace) {
  const test::Resource resource(4096);
  int net = 0;
  // The address only identifies a net. There is no ZEMNet behind it, so it must not be followed.
  resource->set_cur_calculate_net(reinterpret_cast<ZEMNet*>(&net));
  const auto tensor = MakeTensor(1, 5, 2, 3);
  const auto block = std::make_shared<ZEMTensorMemBlock>();
  block->cpu_size = 2048;
  // Both types of the tensor own the same block, so converting one into the other overwrites the
  // source.
  block->owners = {{ZEM_FP32, tensor}, {ZEM_FP32_NC4HW4, tensor}};
  std::shared_ptr<ZEMTensorMemBlockMgr4Net> plan;
  resource->GetTensorMemBlockMgr4Net(resource->cur_calculate_net(), plan);
  plan->blocks().push_back(block);

  std::vector<float> values = Counting(30);
  ASSERT_EQ(ZEM_OK, tensor->SyncFromCustomBuff(resource.rt(), ZEM_FP32, ZEM_FP32, values.data()));
  ASSERT_EQ(ZEM_OK, tensor->GenerateData(resource.rt(), ZEM_FP32_NC4HW4, true, false));
  // Unlike with separate buffers, the planes are gone after the conversion and must not stay
  // marked as current.
  EXPECT_EQ(std::vector<int>({2}), ValidTypes(*tensor));
  std::vector<float> result(values.size());
  EXPECT_EQ(ZEM_OK, tensor->SyncToCustomBuff(resource.rt(), ZEM_FP32, result.data()));
  EXPECT_EQ(values, result);
  plan->blocks().clear();  // plan and tensor hold each other
}

TEST(Tensors, GiveTheirDataFromTheFirstBufferThatCan) {
  const test::Resource resource;
  const test::LogLines log;
  float value = 5;
  const auto tensor = MakeTensor(1, 1, 1, 1);
  EXPECT_EQ(ZEM_NO_DATA, tensor->SyncToCustomBuff(resource.rt(), ZEM_FP32, &value));
  tensor->MarkValid(ZEM_FP32);
  EXPECT_EQ(ZEM_NOT_SUPPORTED, tensor->SyncToCustomBuff(resource.rt(), ZEM_FP32, &value))
      << "valid, but without a buffer";
  // The first type is the tensor's, the second that of the values passed in. NHWC data can be read
  // back as NHWC, but not converted to planes.
  EXPECT_EQ(ZEM_OK,
            tensor->SyncFromCustomBuff(resource.rt(), ZEM_FP32_NHWC, ZEM_FP32_NHWC, &value));
  EXPECT_EQ(ZEM_NOT_SUPPORTED, tensor->SyncToCustomBuff(resource.rt(), ZEM_FP32, &value));
  float result = 0;
  EXPECT_EQ(ZEM_OK, tensor->SyncToCustomBuff(resource.rt(), ZEM_FP32_NHWC, &result));
  EXPECT_EQ(5, result);

  const auto fresh = MakeTensor(1, 1, 1, 1);
  EXPECT_EQ(ZEM_NOT_SUPPORTED,
            fresh->SyncFromCustomBuff(resource.rt(), ZEM_FP32, ZEM_FP32_NHWC, &value));
  EXPECT_FALSE(fresh->valid()) << "nothing was written";
}

TEST(Tensors, CopiesShareBuffers) {
  const test::Resource resource;
  float value = 1;
  const auto tensor = MakeTensor(1, 1, 1, 1);
  ASSERT_EQ(ZEM_OK, tensor->SyncFromCustomBuff(resource.rt(), ZEM_FP32, ZEM_FP32, &value));
  // The copy points at the same buffer, so the 2 written through it is also what the original
  // gives.
  const auto copy = std::make_shared<ZEMTensor>(*tensor);
  value = 2;
  ASSERT_EQ(ZEM_OK, copy->SyncFromCustomBuff(resource.rt(), ZEM_FP32, ZEM_FP32, &value));
  float result = 0;
  ASSERT_EQ(ZEM_OK, tensor->SyncToCustomBuff(resource.rt(), ZEM_FP32, &result));
  EXPECT_EQ(2, result);
}

std::string ReadFile(const std::string& path) {
  std::ostringstream text;
  // The temporary stream lives to the end of the statement, long enough for its buffer to be
  // copied. A file that can't be opened gives an empty string.
  text << std::ifstream(path, std::ios::binary).rdbuf();
  return text.str();
}

template <typename T>
std::vector<T> ReadValues(const std::string& path) {
  const std::string bytes = ReadFile(path);
  return std::vector<T>(reinterpret_cast<const T*>(bytes.data()),
                        reinterpret_cast<const T*>(bytes.data() + bytes.size()));
}

TEST(TensorDumps, Floats) {
  const test::Resource resource;
  const test::TempFolder folder;
  const std::string path = folder.path() + "/dump";
  std::vector<float> values = {0, 1, 2, 3, 4, 5};
  const auto tensor = MakeTensor(1, 2, 1, 3);
  {
    const test::LogLines log;
    DumpTensor2File(tensor, path);
    DumpFp32Tensor2Bin(tensor, path);
    EXPECT_FALSE(std::filesystem::exists(path)) << "there was no data";
  }

  // The second form converts first.
  ASSERT_EQ(ZEM_OK,
            tensor->SyncFromCustomBuff(resource.rt(), ZEM_FP32_NC4HW4, ZEM_FP32, values.data()));
  // The planes made here stay in the tensor, so the dumps after it work without the runtime.
  DumpTensor2File(resource.rt(), tensor, path);
  EXPECT_EQ(
      "tensor size [1,2,1,3]\n"
      "channel [0]:\nrow [0]:\n0.000000 1.000000 2.000000 \n\n"
      "channel [1]:\nrow [0]:\n3.000000 4.000000 5.000000 \n\n",
      ReadFile(path));
  DumpFp32Tensor2Bin(tensor, path);
  EXPECT_EQ(values, ReadValues<float>(path));

  const test::LogLines log;
  DumpTensor(tensor.get());
  EXPECT_TRUE(log.Has("the tensor size:nxcxwxh:1x2x3x1"));
  EXPECT_TRUE(log.Has("(0, 2):5.0000"));
  DumpTensor2File(tensor, folder.path() + "/missing/dump");
  EXPECT_TRUE(log.Has("cannot open the file ["));
}

TEST(TensorDumps, TraceOrder) {
  const test::LogLines log;
  const auto layer = std::make_shared<ZEMLayer>();
  layer->set_name("conv1");
  // The nesting is groups, steps in a group, layers in a step. The first group and the first step
  // of the second are empty and still get their heading.
  DumpTraceOrder({{}, {{}, {layer}}});
  std::vector<std::string> texts;
  for (const auto& line : log.Lines()) texts.push_back(line.text.substr(line.text.rfind('|') + 1));
  EXPECT_EQ(std::vector<std::string>(
                {"grp_idx:0", "grp_idx:1", "  seq_idx:0", "  seq_idx:1", "    layer:conv1"}),
            texts);
}

TEST(TensorDumps, BytesComeOutAsPlanes) {
  const test::Resource resource;
  const test::TempFolder folder;
  const std::string path = folder.path() + "/dump";
  std::shared_ptr<ZEMBuff> buff;

  const auto planes = MakeTensor(1, 1, 1, 5);
  ASSERT_EQ(ZEM_OK, planes->GenerateData(resource.rt(), ZEM_INT8, false, false));
  planes->GetDataBuff(ZEM_INT8, buff);
  // Only the last value is set; the zeros expected before it rely on a new buffer being cleared.
  static_cast<int8_t*>(buff->data())[4] = 3;
  DumpInt8Tensor2Bin(planes, path);
  EXPECT_EQ(std::vector<int8_t>({0, 0, 0, 0, 3}), ReadValues<int8_t>(path));
  // The scale divides in this dump: 3 / 0.5 = 6.
  DumpDeQuantFp32Tensor2Bin(planes, 0.5f, path);
  EXPECT_EQ(std::vector<float>({0, 0, 0, 0, 6}), ReadValues<float>(path));

  // The two channels alternate, so the first plane is 0, 1, 10, 11 and the second 100, 101, 110,
  // 111.
  int8_t pixels[] = {0, 100, 1, 101, 10, 110, 11, 111};
  const auto interleaved = MakeTensor(1, 2, 2, 2);
  ASSERT_EQ(ZEM_OK,
            interleaved->SyncFromCustomBuff(resource.rt(), ZEM_NHWC_INT8, ZEM_NHWC_INT8, pixels));
  DumpARMInt8Tensor2Bin(interleaved, path);
  EXPECT_EQ(std::vector<int8_t>({0, 1, 10, 11, 100, 101, 110, 111}), ReadValues<int8_t>(path));
  // In this dump the offset 1 is taken off and the scale multiplies: 10 gives (10 - 1) * 0.5 =
  // 4.5.
  DumpDeQuantArmFp32Tensor2Bin(interleaved, 0.5f, 1, path);
  EXPECT_EQ(std::vector<float>({-0.5f, 0, 4.5f, 5, 49.5f, 50, 54.5f, 55}), ReadValues<float>(path));
}

}  // namespace
}  // namespace zem
