#!/bin/sh
# Builds default-opener, for both kinds of Mac, into the application's resources folder. Runs on macOS only.
set -eu
xcrun clang -fobjc-arc -Os -Wall -arch arm64 -arch x86_64 -mmacosx-version-min=11.0 -framework AppKit \
  -o "${1:?usage: build.sh RESOURCES_FOLDER}/default-opener" "$(dirname "$0")/default-opener-mac.m"
