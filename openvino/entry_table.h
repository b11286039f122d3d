#pragma once

#include <type_traits>

#include "openvino/functions.h"

// The names that are looked up in the run-time, in that order.
// clang-format off
#define ZEM_OPENVINO_ENTRIES(CALLED, UNUSED) \
  UNUSED(ov_get_openvino_version) \
  UNUSED(ov_version_free) \
  CALLED(ov_shape_create) \
  CALLED(ov_shape_free) \
  CALLED(ov_tensor_create_from_host_ptr) \
  UNUSED(ov_tensor_create) \
  CALLED(ov_tensor_get_shape) \
  UNUSED(ov_tensor_get_element_type) \
  UNUSED(ov_tensor_get_size) \
  CALLED(ov_tensor_get_byte_size) \
  CALLED(ov_tensor_data) \
  CALLED(ov_tensor_free) \
  CALLED(ov_core_create) \
  CALLED(ov_core_set_property) \
  CALLED(ov_core_get_available_devices) \
  CALLED(ov_available_devices_free) \
  CALLED(ov_core_free) \
  UNUSED(ov_core_read_model) \
  CALLED(ov_core_read_model_from_memory_buffer) \
  UNUSED(ov_model_inputs_size) \
  UNUSED(ov_model_outputs_size) \
  UNUSED(ov_model_const_input_by_index) \
  UNUSED(ov_model_const_output_by_index) \
  CALLED(ov_model_free) \
  CALLED(ov_const_port_get_shape) \
  CALLED(ov_output_const_port_free) \
  CALLED(ov_compiled_model_inputs_size) \
  CALLED(ov_compiled_model_outputs_size) \
  CALLED(ov_compiled_model_input_by_index) \
  UNUSED(ov_compiled_model_output_by_index) \
  CALLED(ov_compiled_model_input_by_name) \
  CALLED(ov_compiled_model_output_by_name) \
  CALLED(ov_core_compile_model) \
  CALLED(ov_compiled_model_free) \
  CALLED(ov_compiled_model_create_infer_request) \
  UNUSED(ov_infer_request_set_input_tensor_by_index) \
  CALLED(ov_infer_request_get_input_tensor_by_index) \
  CALLED(ov_infer_request_get_output_tensor_by_index) \
  CALLED(ov_infer_request_infer) \
  CALLED(ov_infer_request_free)
// clang-format on

namespace zem::ov {

struct EntryTable {
#define ZEM_TYPED_ENTRY(name) decltype(&ov::name) name;
#define ZEM_UNTYPED_ENTRY(name) void* name;
  ZEM_OPENVINO_ENTRIES(ZEM_TYPED_ENTRY, ZEM_UNTYPED_ENTRY)
#undef ZEM_TYPED_ENTRY
#undef ZEM_UNTYPED_ENTRY
};

// All null until LoadOpenVINOLib fills it, and only read afterwards. Names that the run-time lacks
// stay null.
extern constinit EntryTable g_entries;

// False when the entry is missing or fails.
template <class Entry, class... Arguments>
bool Call(Entry entry, Arguments... arguments) {
  return entry && entry(arguments...) == 0;
}

// Owns a handle, or a record with memory of the run-time's, and gives it to kRelease.
template <class Value, auto kRelease>
class Owned {
 public:
  Owned() = default;
  Owned(const Owned&) = delete;
  Owned& operator=(const Owned&) = delete;
  ~Owned() { Reset(); }

  // Keeps what call(&value) makes. After a failure it is empty, whatever the call left there.
  template <class Maker>
  bool Fill(Maker call) {
    Reset();
    Value made{};
    if (!call(&made)) return false;
    value_ = made;
    return kIsRecord || held();
  }
  // The same for an entry whose last argument is the result.
  template <class Entry, class... Arguments>
  bool Make(Entry entry, Arguments... arguments) {
    return Fill([&](Value* out) { return Call(entry, arguments..., out); });
  }

  const Value& get() const { return value_; }

 private:
  static constexpr bool kIsRecord = !std::is_pointer_v<Value>;

  static const void* MemoryOf(const void* handle) { return handle; }
  static const void* MemoryOf(const Shape& shape) { return shape.dims; }
  static const void* MemoryOf(const Devices& devices) { return devices.names; }
  bool held() const { return MemoryOf(value_) != nullptr; }

  void Reset() {
    if (const auto release = g_entries.*kRelease; release && held()) {
      if constexpr (kIsRecord)
        release(&value_);
      else
        release(value_);
    }
    value_ = {};
  }

  Value value_{};
};

using OwnedCore = Owned<Core*, &EntryTable::ov_core_free>;
using OwnedModel = Owned<Model*, &EntryTable::ov_model_free>;
using OwnedCompiledModel = Owned<CompiledModel*, &EntryTable::ov_compiled_model_free>;
using OwnedRequest = Owned<Request*, &EntryTable::ov_infer_request_free>;
using OwnedTensor = Owned<Tensor*, &EntryTable::ov_tensor_free>;
using OwnedPort = Owned<Port*, &EntryTable::ov_output_const_port_free>;
using OwnedShape = Owned<Shape, &EntryTable::ov_shape_free>;
using OwnedDevices = Owned<Devices, &EntryTable::ov_available_devices_free>;

}  // namespace zem::ov
