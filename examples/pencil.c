/*
 * Turns a picture into a coloured pencil drawing.
 *
 *   pencil MODEL PICTURE.ppm DRAWING.ppm      (reads MODEL.param and MODEL.bin)
 */
#include <stdio.h>
#include <stdlib.h>

#include "host.h"
#include "zem_core.h"

int main(int argc, char** argv) {
  if (argc != 4) {
    fprintf(stderr, "usage: pencil MODEL PICTURE.ppm DRAWING.ppm\n");
    return 1;
  }
  char param_file[1024], bin_file[1024];
  snprintf(param_file, sizeof(param_file), "%s.param", argv[1]);
  snprintf(bin_file, sizeof(bin_file), "%s.bin", argv[1]);
  const Picture photo = read_picture(argv[2]);
  ZEMSetLogFuncSimple(keep_error);

  /* A context on the processor, with one thread. It now owns init_param. */
  ZEMInitParam_* init_param = NULL;
  void* ctx = NULL;
  check("ZEMGetInitParam4CPU", ZEMGetInitParam4CPU(1, &init_param));
  check("ZEMInitialize", ZEMInitialize(init_param, &ctx));

  /* An engine: the model's files, and what goes in and comes out. The library turns the bytes of
   * a picture into the network's numbers and back. */
  const char* inputs[] = {"picture"};
  const char* outputs[] = {"drawing"};
  ZEMBlobDimension_ size = {1, 3, photo.height, photo.width};
  ZEMModelEngineParam_ param = {0};
  param.param_file = param_file;
  param.bin_file = bin_file;
  param.input_blobs = inputs;
  param.input_dim = &size;
  param.input_count = 1;
  param.output_blobs = outputs;
  param.output_count = 1;
  param.running_mode = -1; /* the fastest of this machine */
  param.input_data_type = ZEM_UINT8_IMAGE;
  param.output_data_type = ZEM_UINT8_IMAGE;
  void* engine = NULL;
  check("ZEMModelEngineCreate", ZEMModelEngineCreate(ctx, &param, &engine));

  /* One inference. On video this line runs for every frame. */
  check("ZEMModelEngineGetBlobDimension", ZEMModelEngineGetBlobDimension(engine, "drawing", &size));
  const Picture drawing = new_picture(size.w, size.h);
  void* input_buffers[] = {photo.pixels};
  void* output_buffers[] = {drawing.pixels};
  check("ZEMModelEngineDoProcess", ZEMModelEngineDoProcess(engine, input_buffers, output_buffers));
  write_picture(argv[3], &drawing);

  check("ZEMModelEngineDestroy", ZEMModelEngineDestroy(engine));
  check("ZEMUninitialize", ZEMUninitialize(ctx));
  free(drawing.pixels);
  free(photo.pixels);
  return 0;
}
