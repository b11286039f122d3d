/*
 * Films a picture at night, with a quarter of its light and a noisy camera, and restores the video
 * with the two video engines. Writes the last frame before and after, in grey.
 *
 *   night PICTURE.ppm BEFORE.ppm AFTER.ppm
 */
#include <stdio.h>
#include <stdlib.h>

#include "host.h"
#include "zem_core.h"

enum { kFrames = 30 };

/* The luma of the camera's next frame. Three dice make noise with a deviation of about 3. */
static void film(const Picture* scene, unsigned char* luma) {
  for (size_t i = 0; i < (size_t)scene->width * scene->height; ++i) {
    const unsigned char* rgb = scene->pixels + 3 * i;
    const int light = (77 * rgb[0] + 150 * rgb[1] + 29 * rgb[2]) / 256 / 4;
    const int noise = rand() % 7 + rand() % 7 + rand() % 5 - 8;
    luma[i] = light + noise > 0 ? light + noise : 0;
  }
}

static void write_grey(const char* path, const unsigned char* luma, int width, int height) {
  const Picture grey = new_picture(width, height);
  for (size_t i = 0; i < (size_t)width * height * 3; ++i) grey.pixels[i] = luma[i / 3];
  write_picture(path, &grey);
  free(grey.pixels);
}

int main(int argc, char** argv) {
  if (argc != 4) {
    fprintf(stderr, "usage: night PICTURE.ppm BEFORE.ppm AFTER.ppm\n");
    return 1;
  }
  const Picture scene = read_picture(argv[1]);
  const int width = scene.width, height = scene.height;
  ZEMSetLogFuncSimple(keep_error);

  ZEMInitParam_* init_param = NULL;
  void* ctx = NULL;
  check("ZEMGetInitParam4CPU", ZEMGetInitParam4CPU(1, &init_param));
  check("ZEMInitialize", ZEMInitialize(init_param, &ctx));

  /* Both engines are made for one frame size. */
  const ZEMRunningMode_ fastest = -1;
  void *denoiser = NULL, *brightener = NULL;
  check("ZEMVideoDenoiseEngineCreate",
        ZEMVideoDenoiseEngineCreate(ctx, width, height, 0, fastest, true, &denoiser));
  check("ZEMLowlightEngineCreate",
        ZEMLowlightEngineCreate(ctx, width, height, 0, 0, fastest, &brightener));

  unsigned char* luma = malloc((size_t)width * height);
  if (!luma) fail("making a frame", 1);
  float strength = 1;
  unsigned char enhanced = 0;
  void* inputs[] = {luma, &strength};
  void* outputs[] = {NULL, &enhanced};
  for (int frame = 1; frame <= kFrames; ++frame) {
    film(&scene, luma);
    if (frame == kFrames) write_grey(argv[2], luma, width, height);
    /* The noise goes first: brightening would raise it too. */
    check("ZEMVideoDenoiseDoProcessInplace", ZEMVideoDenoiseDoProcessInplace(denoiser, inputs));
    check("ZEMLowlightEngineDoProcess", ZEMLowlightEngineDoProcess(brightener, inputs, outputs));
  }
  write_grey(argv[3], luma, width, height);

  check("ZEMLowlightEngineDestroy", ZEMLowlightEngineDestroy(brightener));
  check("ZEMVideoDenoiseEngineDestroy", ZEMVideoDenoiseEngineDestroy(denoiser));
  check("ZEMUninitialize", ZEMUninitialize(ctx));
  free(luma);
  free(scene.pixels);
  return 0;
}
