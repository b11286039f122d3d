/*
 * Writes the weights of pencil.param. Networks usually learn theirs; these are simple enough to be
 * written down: the first layer looks for edges, the second draws them on pale colours.
 *
 *   pencil_weights pencil.bin
 */
#include <stdint.h>
#include <stdio.h>

int main(int argc, char** argv) {
  static const float kGrey[3] = {0.30f, 0.59f, 0.11f};
  static const float kSlope[3][3] = {{-0.25f, 0, 0.25f}, {-0.5f, 0, 0.5f}, {-0.25f, 0, 0.25f}};
  static const float kDark = -2.2f; /* how much an edge darkens the paper */
  static const float kColour = 0.5f;
  static const float kPaper[3] = {125, 123, 115};
  const uint32_t unused = 0; /* every convolution's record begins with such a word */

  /* Output channel, input channel, row, column. A negative slope is cut off by the layer behind,
   * so each direction is there both ways; the last three channels pass the colours on. */
  float look[7][3][3][3] = {0};
  for (int c = 0; c < 3; ++c) {
    for (int y = 0; y < 3; ++y) {
      for (int x = 0; x < 3; ++x) {
        look[0][c][y][x] = kGrey[c] * kSlope[y][x];
        look[1][c][y][x] = -kGrey[c] * kSlope[y][x];
        look[2][c][y][x] = kGrey[c] * kSlope[x][y];
        look[3][c][y][x] = -kGrey[c] * kSlope[x][y];
      }
    }
    look[4 + c][c][1][1] = 1;
  }
  float draw[3][7] = {0};
  for (int c = 0; c < 3; ++c) {
    for (int edge = 0; edge < 4; ++edge) draw[c][edge] = kDark;
    draw[c][4 + c] = kColour;
  }

  FILE* file = argc == 2 ? fopen(argv[1], "wb") : NULL;
  if (!file) {
    fprintf(stderr, "usage: pencil_weights FILE\n");
    return 1;
  }
  fwrite(&unused, sizeof(unused), 1, file);
  fwrite(look, sizeof(look), 1, file);
  fwrite(&unused, sizeof(unused), 1, file);
  fwrite(draw, sizeof(draw), 1, file);
  fwrite(kPaper, sizeof(kPaper), 1, file);
  return fclose(file) == 0 ? 0 : 1;
}
