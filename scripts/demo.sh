#!/usr/bin/env bash
# Builds the library and two example hosts. One turns a picture into a pencil drawing and, with
# another network, keys out what is red; the other makes a dark, noisy video of it and restores that.
#
#   scripts/demo.sh                     the picture that comes with the example
#   scripts/demo.sh PICTURE.ppm         one of yours
set -euo pipefail
picture=$(realpath "${1:-$(dirname "$0")/../examples/picture.ppm}")
cd "$(dirname "$0")/.."
scripts/install.sh

mkdir -p build
echo "building the library: the first time takes some minutes"
targets=(pencil pencil_weights night offload_bridge ZemExternal)
if ! { cmake -S . -B build -G Ninja && cmake --build build --target "${targets[@]}"; } >build/demo.log 2>&1; then
  tail -n 40 build/demo.log
  exit 1
fi
mkdir -p build/demo
cp examples/pencil.param examples/key.param build/demo/
build/bin/pencil_weights build/demo/pencil.bin
build/bin/pencil build/demo/pencil "$picture" build/demo/drawing.ppm
: >build/demo/key.bin  # this network has no weights
build/bin/pencil build/demo/key "$picture" build/demo/keyed.ppm
build/bin/night "$picture" build/demo/night_before.ppm build/demo/night_after.ppm >>build/demo.log
echo "picture: $picture"
echo "red keyed out: $PWD/build/demo/keyed.ppm"
echo "at night: $PWD/build/demo/night_before.ppm"
echo "restored: $PWD/build/demo/night_after.ppm"
echo "drawing: $PWD/build/demo/drawing.ppm"
