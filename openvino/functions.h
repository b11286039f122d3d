#pragma once

#include <cstddef>
#include <cstdint>

// What we call of the OpenVINO run-time. Nothing of it is linked: these declarations only give the
// entries of entry_table.h their types. The run-time was not compiled against them, so no compiler
// notices a record that goes by value in place of by pointer, or a missing `...`.
namespace zem::ov {

struct Core;
struct Model;
struct CompiledModel;
struct Request;
struct Tensor;
struct Port;

struct Shape {
  int64_t rank;
  int64_t* dims;
};

struct Devices {
  char** names;
  size_t count;
};

using Status = int;  // 0 is success

// The element type of bytes: releases number their types differently. In those that give one of
// these codes to another type, its elements have another size.
inline constexpr int kUnsigned8[] = {17, 16, 14};

extern "C" {

Status ov_shape_create(int64_t rank, const int64_t* dims, Shape* out);
void ov_shape_free(Shape* shape);

// The tensor only wraps the memory.
Status ov_tensor_create_from_host_ptr(int element_type, Shape shape, void* memory, Tensor** out);
Status ov_tensor_get_shape(const Tensor* tensor, Shape* out);
Status ov_tensor_get_byte_size(const Tensor* tensor, size_t* out);
Status ov_tensor_data(const Tensor* tensor, void** out);
void ov_tensor_free(Tensor* tensor);

Status ov_core_create(Core** out);
// One key and its value follow.
Status ov_core_set_property(const Core* core, const char* device, ...);
Status ov_core_get_available_devices(const Core* core, Devices* out);
void ov_available_devices_free(Devices* devices);
void ov_core_free(Core* core);

Status ov_core_read_model_from_memory_buffer(const Core* core, const char* text, size_t length,
                                             const Tensor* weights, Model** out);
void ov_model_free(Model* model);

Status ov_const_port_get_shape(const Port* port, Shape* out);
void ov_output_const_port_free(Port* port);

// `count` texts follow: keys and values in turn.
Status ov_core_compile_model(const Core* core, const Model* model, const char* device, size_t count,
                             CompiledModel** out, ...);
Status ov_compiled_model_inputs_size(const CompiledModel* model, size_t* out);
Status ov_compiled_model_outputs_size(const CompiledModel* model, size_t* out);
Status ov_compiled_model_input_by_index(const CompiledModel* model, size_t index, Port** out);
Status ov_compiled_model_input_by_name(const CompiledModel* model, const char* name, Port** out);
Status ov_compiled_model_output_by_name(const CompiledModel* model, const char* name, Port** out);
Status ov_compiled_model_create_infer_request(const CompiledModel* model, Request** out);
void ov_compiled_model_free(CompiledModel* model);

Status ov_infer_request_get_input_tensor_by_index(const Request* request, size_t index,
                                                  Tensor** out);
Status ov_infer_request_get_output_tensor_by_index(const Request* request, size_t index,
                                                   Tensor** out);
Status ov_infer_request_infer(Request* request);
void ov_infer_request_free(Request* request);

}  // extern "C"

}  // namespace zem::ov
