/* What the example hosts share: pictures in files, and an end with a reason when a call fails. */
#pragma once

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

/* The library tells a lot. When a call fails, its first error says why, the others only where. */
static char first_error[512];

static void keep_error(int level, const char* line) {
  if (level >= 3 && !first_error[0]) snprintf(first_error, sizeof(first_error), "%s", line);
}

static void fail(const char* what, int code) {
  fprintf(stderr, "%s failed (%d)\n%s", what, code, first_error);
  exit(1);
}

static void check(const char* what, ZEMErrorCode_ code) {
  if (code != ZEM_OK) fail(what, code);
  first_error[0] = 0;
}

static void refuse(const char* path) {
  fprintf(stderr, "%s isn't there, or is no whole PPM picture (P6, 255 as its largest value)\n",
          path);
  exit(1);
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
  if (!file || getc(file) != 'P' || getc(file) != '6') refuse(path);
  const int width = read_number(file);
  const int height = read_number(file);
  if (width < 1 || height < 1 || read_number(file) != 255) refuse(path);
  const Picture picture = new_picture(width, height);
  if (fread(picture.pixels, 3, (size_t)width * height, file) != (size_t)width * height) {
    refuse(path);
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
