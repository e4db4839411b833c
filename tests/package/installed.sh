#!/usr/bin/env bash
# installed.sh CMAKE BUILD COMPILER INCLUDEDIR LIBDIR LIBRARY...
# Installs the build into an empty prefix; then builds and runs each LIBRARY_customer.cpp with nothing but that.
set -euo pipefail
cmake=$1 build=$2 compiler=$3 includedir=$4 libdir=$5
shift 5
here=$(cd "$(dirname "$0")" && pwd)
prefix=$(mktemp -d)
trap 'rm -rf "$prefix"' EXIT
cd "$prefix"
"$cmake" --install "$build" --prefix "$prefix"

warnings=(-Wall -Wextra -pedantic -pedantic-errors -Wconversion -Wsign-conversion -Wshadow -Wold-style-cast -Weffc++
          -Wnon-virtual-dtor -Woverloaded-virtual -Wcast-qual -Wcast-align -Wundef -Wzero-as-null-pointer-constant
          -Wmissing-declarations -Wredundant-decls -Wctor-dtor-privacy -Wextra-semi -Wsuggest-override -Werror)
for library in "$@"; do
    "$compiler" -std=c++11 "${warnings[@]}" -I"$includedir" "$here/${library}_customer.cpp" -o customer \
        -L"$libdir" -l"$library" -Wl,-rpath,"$prefix/$libdir" -pthread
    ./customer
done
