// NOT the OpenVINO run-time: a stand-in for the tests, which is never installed. It shows that the
// engine calls in the right order with the right values and frees everything. It says nothing about
// real models, devices or speed.
//
// A model's text has a line for each port: "in" or "out", a name, the bytes of an element, and the
// dimensions. Element i of output j is (weights[i] + the sum of (k + 1) * inputs[k][i + j]) / 64,
// where weights and inputs are taken as bytes and indexes wrap around.
#include "tests/openvino_stand_in/stand_in.h"

#include <algorithm>
#include <cstdarg>
#include <cstdlib>
#include <cstring>
#include <span>
#include <sstream>

#include "openvino/functions.h"

extern "C" {
// C linkage keeps the name undecorated, so that a test can find the record by a symbol lookup.
zem::test::StandInRecord stand_in_record;
}

namespace zem::ov {

// Base of the handles. A copy counts as one more, since its destructor will count one less.
// Handles are deleted as their own types, so the destructor needn't be virtual.
struct Counted {
  Counted() { ++stand_in_record.live; }
  Counted(const Counted&) : Counted() {}
  ~Counted() { --stand_in_record.live; }
};

using Dims = std::vector<int64_t>;
using Bytes = std::span<unsigned char>;

struct PortLine {
  std::string name;
  size_t element_size = 0;
  Dims dims;
};

// Not counted itself, so that it can be copied from the model into the compiled model while each
// of these handles counts once.
struct Description {
  std::vector<PortLine> inputs, outputs;
  Bytes weights;  // the caller's, and first read by an inference
};

struct Core : Counted {};
struct Model : Counted, Description {};
struct CompiledModel : Counted, Description {};
struct Port : Counted {
  Dims dims;
};
// Only a view: the memory belongs to the host or to a request and must outlive the tensor. Freeing
// a tensor releases nothing but the handle.
struct Tensor : Counted {
  Dims dims;
  Bytes memory;
};
struct Request : Counted {
  // Not owned. The compiled model has to live until the request is freed, as its weights and port
  // shapes are read through this.
  const CompiledModel* model;
  // Mutable, because the tensor getters take a const request and still hand out memory that can be
  // written.
  mutable std::vector<std::vector<unsigned char>> inputs, outputs;
};

namespace {

constexpr Status kFailed = -1;

template <class T>
Status Give(T value, T* out) {
  *out = value;
  return 0;
}

void Note(const std::string& event) {
  const std::lock_guard lock(stand_in_record.mutex);
  stand_in_record.events.push_back(event);
}

// The count is that of texts, not of pairs. Two texts after "compile CPU" give "compile CPU
// PERFORMANCE_HINT LATENCY". The caller may only end its list afterwards.
void NoteProperties(std::string event, size_t count, va_list texts) {
  while (count-- > 0) (event += ' ') += va_arg(texts, const char*);
  Note(event);
}

// Shapes that no memory could hold get none.
std::vector<unsigned char> MemoryFor(const PortLine& port) {
  // A double can't wrap around as an integer product would: 4 bytes * 65536 * 65536 is about
  // 1.7e10, above the limit, and gets no memory. Two negative sizes cancel out and do get some.
  double bytes = port.element_size;
  for (const int64_t size : port.dims) bytes *= size;
  return std::vector<unsigned char>(bytes < 0 || bytes > 1e7 ? 0 : static_cast<size_t>(bytes));
}

// An unknown name fails and leaves the result as it was. Of two ports with one name the first is
// found.
Status FindPort(const std::vector<PortLine>& ports, const char* name, Port** out) {
  const auto found = std::ranges::find(ports, name, &PortLine::name);
  return found == ports.end() ? kFailed : Give(new Port{{}, found->dims}, out);
}

}  // namespace

extern "C" {

// Copies the dimensions, so a shape stays valid when the tensor or port it came from is freed.
// Each one needs its own ov_shape_free.
Status ov_shape_create(int64_t rank, const int64_t* dims, Shape* out) {
  ++stand_in_record.live;
  *out = {rank, new int64_t[rank]};
  std::copy_n(dims, rank, out->dims);
  return 0;
}
// Frees the array only, as the struct itself is the caller's.
void ov_shape_free(Shape* shape) {
  --stand_in_record.live;
  delete[] shape->dims;
}

Status ov_tensor_create_from_host_ptr(int element_type, Shape shape, void* memory, Tensor** out) {
  if (shape.rank != 1) return kFailed;
  // Any number but the expected one makes elements two bytes wide. 47 elements then report 94
  // bytes, by which a caller can tell that it used the wrong number.
  const int64_t elements = shape.dims[0], size = element_type == stand_in_record.unsigned8 ? 1 : 2;
  return Give(
      new Tensor{{}, {elements}, Bytes(static_cast<unsigned char*>(memory), elements * size)}, out);
}
Status ov_tensor_get_shape(const Tensor* tensor, Shape* out) {
  return ov_shape_create(tensor->dims.size(), tensor->dims.data(), out);
}
Status ov_tensor_get_byte_size(const Tensor* tensor, size_t* out) {
  return Give(tensor->memory.size(), out);
}
Status ov_tensor_data(const Tensor* tensor, void** out) {
  // The type is named because the pointer to bytes and the void** would lead to different ones.
  return Give<void*>(tensor->memory.data(), out);
}
void ov_tensor_free(Tensor* tensor) { delete tensor; }

Status ov_core_create(Core** out) { return Give(new Core, out); }
Status ov_core_set_property(const Core*, const char* device, ...) {
  va_list texts;
  va_start(texts, device);
  // One property is read, a key and its value, whatever else is passed.
  NoteProperties(std::string("set ") + device, 2, texts);
  va_end(texts);
  return 0;
}
Status ov_core_get_available_devices(const Core*, Devices* out) {
  static char cpu[] = "CPU", gpu[] = "GPU", npu[] = "NPU";
  ++stand_in_record.live;
  // Only the array of pointers is allocated. The names are static, so a test may replace an entry
  // of the list without upsetting its release.
  return Give({new char* [3] { cpu, gpu, npu }, 3}, out);
}
void ov_available_devices_free(Devices* devices) {
  --stand_in_record.live;
  delete[] devices->names;
}
void ov_core_free(Core* core) {
  Note("free core");
  delete core;
}

Status ov_core_read_model_from_memory_buffer(const Core*, const char* text, size_t length,
                                             const Tensor* weights, Model** out) {
  // Takes over the view and not the tensor, which may be freed once the model is read. The bytes
  // behind it must stay until the last inference.
  Description model = {{}, {}, weights->memory};
  std::istringstream lines(std::string(text, length));
  for (std::string line; std::getline(lines, line);) {
    std::istringstream words(line);
    std::string side;
    PortLine port;
    // A blank or short line fails the whole model, while a text without lines gives a model
    // without ports.
    if (!(words >> side >> port.name >> port.element_size)) return kFailed;
    // Takes numbers up to the end of the line or the first word that isn't one: "in a 4 1 3 2 2"
    // has the dimensions 1, 3, 2, 2.
    for (int64_t size; words >> size;) port.dims.push_back(size);
    (side == "in" ? model.inputs : model.outputs).push_back(port);
  }
  return Give(new Model{{}, model}, out);
}
void ov_model_free(Model* model) { delete model; }

Status ov_const_port_get_shape(const Port* port, Shape* out) {
  return ov_shape_create(port->dims.size(), port->dims.data(), out);
}
void ov_output_const_port_free(Port* port) { delete port; }

Status ov_core_compile_model(const Core*, const Model* model, const char* device, size_t count,
                             CompiledModel** out, ...) {
  va_list texts;
  va_start(texts, out);
  NoteProperties(std::string("compile ") + device, count, texts);
  va_end(texts);
  // Copies the ports and the view of the weights, so the model can be freed before the compiled
  // one.
  return Give(new CompiledModel{{}, *model}, out);
}
Status ov_compiled_model_inputs_size(const CompiledModel* model, size_t* out) {
  return Give(model->inputs.size(), out);
}
Status ov_compiled_model_outputs_size(const CompiledModel* model, size_t* out) {
  return Give(model->outputs.size(), out);
}
Status ov_compiled_model_input_by_index(const CompiledModel* model, size_t index, Port** out) {
  return Give(new Port{{}, model->inputs.at(index).dims}, out);
}
Status ov_compiled_model_input_by_name(const CompiledModel* model, const char* name, Port** out) {
  return FindPort(model->inputs, name, out);
}
Status ov_compiled_model_output_by_name(const CompiledModel* model, const char* name, Port** out) {
  return FindPort(model->outputs, name, out);
}
Status ov_compiled_model_create_infer_request(const CompiledModel* model, Request** out) {
  // Buffers are added in the order of the ports, so one index serves both lists.
  auto* request = new Request{{}, model, {}, {}};
  for (const PortLine& port : model->inputs) request->inputs.push_back(MemoryFor(port));
  for (const PortLine& port : model->outputs) request->outputs.push_back(MemoryFor(port));
  return Give(request, out);
}
void ov_compiled_model_free(CompiledModel* model) {
  Note("free compiled model");
  delete model;
}

Status ov_infer_request_get_input_tensor_by_index(const Request* request, size_t index,
                                                  Tensor** out) {
  // Each call makes a new handle to the same buffer. The dimensions are those of the model's text,
  // even where MemoryFor gave no bytes.
  return Give(new Tensor{{}, request->model->inputs.at(index).dims, request->inputs[index]}, out);
}
Status ov_infer_request_get_output_tensor_by_index(const Request* request, size_t index,
                                                   Tensor** out) {
  return Give(new Tensor{{}, request->model->outputs.at(index).dims, request->outputs[index]}, out);
}
Status ov_infer_request_infer(Request* request) {
  // Neither the weights nor an input may be empty when there is output to compute, since indexes
  // are taken modulo their sizes.
  const Bytes weights = request->model->weights;
  for (size_t j = 0; j < request->outputs.size(); ++j) {
    // Counts floats by the bytes there are, whatever element size the port names: 16 elements of 2
    // bytes are 8 floats.
    for (size_t i = 0; i < request->outputs[j].size() / sizeof(float); ++i) {
      float sum = weights[i % weights.size()];
      for (size_t k = 0; k < request->inputs.size(); ++k) {
        // For output 1, element 0 reads weight 0 and byte 1 of each input. With 10, 20 and 30
        // there, it is (10 + 20 + 2 * 30) / 64 = 1.40625.
        sum += (k + 1) * request->inputs[k][(i + j) % request->inputs[k].size()];
      }
      sum /= 64;
      // Copied bytewise, because the buffer is one of bytes and not of floats.
      std::memcpy(&request->outputs[j][i * sizeof(float)], &sum, sizeof(float));
    }
  }
  return 0;
}
void ov_infer_request_free(Request* request) {
  Note("free request");
  delete request;
}

// Looked up and never called. One more of their kind, ov_version_free, is missing on purpose.
void ov_get_openvino_version() { std::abort(); }
// The parameters are left out, as a lookup goes by the name alone.
void ov_tensor_create() { std::abort(); }
void ov_tensor_get_element_type() { std::abort(); }
void ov_tensor_get_size() { std::abort(); }
void ov_core_read_model() { std::abort(); }
void ov_model_inputs_size() { std::abort(); }
void ov_model_outputs_size() { std::abort(); }
void ov_model_const_input_by_index() { std::abort(); }
void ov_model_const_output_by_index() { std::abort(); }
void ov_compiled_model_output_by_index() { std::abort(); }
void ov_infer_request_set_input_tensor_by_index() { std::abort(); }

}  // extern "C"

}  // namespace zem::ov
