#!/usr/bin/env bash
# Builds the library and runs its tests: as it ships, then under the address and undefined-behaviour
# sanitizers, then the threading tests under the thread sanitizer. The last line counts the tests.
#
#   scripts/test.sh            all three
#   scripts/test.sh quick      as it ships only
set -uo pipefail
cd "$(dirname "$0")/.." || exit 1
scripts/install.sh || exit 1

# One test runs a model on OpenVINO itself, where OPENVINO names its libraries' folder or pip has it.
if [ -z "${OPENVINO:-}" ]; then
  export OPENVINO=$PWD/build/openvino/openvino/libs
  [ -e "$OPENVINO/libopenvino_c.so" ] || {
    pip install --quiet --no-deps --upgrade --target build/openvino openvino==2026.5.1 &&
      ln -sf "$OPENVINO"/libopenvino_c.so.* "$OPENVINO/libopenvino_c.so"
  } 2>/dev/null || unset OPENVINO
fi

passed=0
failed=0

# Builds one flavour and runs its tests: folder, sanitizers, name filter.
run() {
  local folder=$1 sanitize=$2 filter=$3 report
  echo "== $folder"
  cmake -S . -B "$folder" -G Ninja -DZEM_SANITIZE="$sanitize" >"$folder.log" 2>&1 &&
    cmake --build "$folder" >>"$folder.log" 2>&1 || {
    tail -n 40 "$folder.log"
    echo "$folder does not build"
    failed=$((failed + 1))
    return
  }
  report=$(mktemp)
  "$folder/bin/zem_tests" --gtest_brief=1 --gtest_filter="$filter" --gtest_output="json:$report" >"$folder.out" 2>&1
  local code=$? tests failures
  tests=$(grep -c '"result": "COMPLETED"' "$report")  # disabled and skipped ones don't count
  failures=$(sed -n '0,/"failures":/s/.*"failures": \([0-9]*\).*/\1/p' "$report")
  rm -f "$report"
  if [ "${tests:-0}" -eq 0 ] || { [ $code -ne 0 ] && [ "${failures:-0}" -eq 0 ]; }; then
    tail -n 60 "$folder.out"
    echo "$folder: the tests ended with code $code"
    failed=$((failed + 1))
    return
  fi
  [ "$failures" -eq 0 ] || grep -aE '^(\[  FAILED|.*: Failure)' -A 8 "$folder.out" | head -n 200
  passed=$((passed + tests - failures))
  failed=$((failed + failures))
}

run build "" '*'
if [ "${1:-}" != quick ]; then
  run build-asan address,undefined '*'
  run build-tsan thread '*Thread*:*InBands*:AvxMerging.*'
fi

echo "$passed passed, $failed failed"
[ "$failed" -eq 0 ]
