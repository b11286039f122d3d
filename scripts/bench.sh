#!/usr/bin/env bash
# Builds and runs the benchmarks, or those whose names match a pattern: scripts/bench.sh [PATTERN].
# oneDNN, the peer for layers, keeps one instruction set for a process, so there are three runs, and
# one in front of them for memory, which needs a fresh process.
# Whole nets have onnxruntime as their peer where ONNXRUNTIME names its library, or npm can get it.
set -euo pipefail
cd "$(dirname "$0")/.."
scripts/install.sh libdnnl-dev
cmake -S . -B build -G Ninja -DZEM_BUILD_BENCH=ON >/dev/null
cmake --build build --target zem_bench >/dev/null
if [ -z "${ONNXRUNTIME:-}" ] && command -v npm >/dev/null; then
  [ -d build/peer/node_modules ] ||
    npm install --silent --ignore-scripts --prefix build/peer onnxruntime-node@1.31.1 >&2 || true
  ONNXRUNTIME=$(find "$PWD/build" -path '*/linux/x64/libonnxruntime.so.1')
  export ONNXRUNTIME
fi

names=$(build/bin/zem_bench --benchmark_list_tests --benchmark_filter="${1:-.}")
run() {
  local filter
  filter=$(sed 's/[][().*+?|]/\\&/g; s/.*/^&$/' | paste -sd '|')
  [ -z "$filter" ] || build/bin/zem_bench --benchmark_filter="$filter" --benchmark_min_time=0.1 2>/dev/null
}
{ grep ^Memory/ <<<"$names" || true; } | run
{ grep -v '^Memory/\|vs_avx' <<<"$names" || true; } | run
{ grep vs_avx2 <<<"$names" || true; } | ONEDNN_MAX_CPU_ISA=AVX2 run
{ grep vs_avx_vnni <<<"$names" || true; } | ONEDNN_MAX_CPU_ISA=AVX2_VNNI run
