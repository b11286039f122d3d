#!/usr/bin/env bash
# Installs what the build needs on a Debian machine, and the packages that the arguments name; does
# nothing where all of it is there.
set -euo pipefail

packages=(g++ cmake ninja-build pkg-config ccache liblua5.4-dev libjsoncpp-dev libgtest-dev
  libgmock-dev libbenchmark-dev "$@")
missing=()
for package in "${packages[@]}"; do
  dpkg-query -W -f '${Status}' "$package" 2>/dev/null | grep -q 'ok installed' || missing+=("$package")
done
[ ${#missing[@]} -eq 0 ] && exit 0

sudo=
[ "$(id -u)" -eq 0 ] || sudo=sudo
$sudo apt-get update -qq
$sudo env DEBIAN_FRONTEND=noninteractive apt-get install -y -qq --no-install-recommends "${missing[@]}" >/dev/null
