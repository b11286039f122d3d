/*
 * Turns a picture into a coloured pencil drawing.
 *
 *   pencil MODEL PICTURE.ppm DRAWING.ppm      (reads MODEL.param and MODEL.bin)
 */
#include <ctype.h>
#include <stdio.h>
#include <stdlib.h>

#include "zem_core.h"

/* Pixels of three bytes, row by row. */
typedef struct Picture {
  int width;
  int height;
  unsigned char* pixels;
} Picture;

/* The library tells a lot. Its last error is worth reading when a call fails. */
static char last_error[512];

static void keep_error(int level, const char* line) {
  if (level >= 3) snprintf(last_error, sizeof(last_error), "%s", line);
}

static void fail(const char* what, int code) {
  fprintf(stderr, "%s failed (%d)\n%s", what, code, last_error);
  exit(1);
}

static void check(const char* what, ZEMErrorCode_ code) {
  if (code != ZEM_OK) fail(what, code);
}

static Picture new_picture(int width, int height) {
  Picture picture = {width, height, malloc((size_t)width * height * 3)};
  if (!picture.pixels) fail("making a picture", 1);
  return picture;
}

/* The next number of the header, and the one character behind it. */
static int read_number(FILE* file) {
  int c = getc(file);
  for (; c == '#' || isspace(c); c = getc(file)) {
    while (c == '#' && getc(file) != '\n' && !feof(file)) continue;
  }
  int number = 0;
  for (; isdigit(c); c = getc(file)) number = number * 10 + c - '0';
  return number;
}

static Picture read_picture(const char* path) {
  FILE* file = fopen(path, "rb");
  if (!file || getc(file) != 'P' || getc(file) != '6') fail(path, 1);
  const int width = read_number(file);
  const int height = read_number(file);
  if (width < 1 || height < 1 || read_number(file) != 255) fail(path, 1);
  const Picture picture = new_picture(width, height);
  if (fread(picture.pixels, 3, (size_t)width * height, file) != (size_t)width * height) {
    fail(path, 1);
  }
  fclose(file);
  return picture;
}

static void write_picture(const char* path, const Picture* picture) {
  FILE* file = fopen(path, "wb");
  if (!file) fail(path, 1);
  fprintf(file, "P6\n%d %d\n255\n", picture->width, picture->height);
  fwrite(picture->pixels, 3, (size_t)picture->width * picture->height, file);
  if (fclose(file) != 0) fail(path, 1);
}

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
