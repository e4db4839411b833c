#!/usr/bin/env bash
# exports.sh NM LIBRARY EXPECTED: the library defines the names in the file EXPECTED, and no others.
set -euo pipefail
"$1" --dynamic --defined-only --demangle "$2" | cut -d' ' -f3- | LC_ALL=C sort | diff "$3" -
