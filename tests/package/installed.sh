#!/usr/bin/env bash
# installed.sh CMAKE BUILD COMPILER LIBDIR LIBRARY...
# Installs the build into an empty prefix, and moves that. Then builds and runs each LIBRARY_customer.cpp with nothing
# but what is there: once through pkg-config, once through find_package.
set -euxo pipefail
cmake=$1 build=$2 compiler=$3
here=$(cd "$(dirname "$0")" && pwd)
scratch=$(mktemp -d)
trap 'rm -rf "$scratch"' EXIT
cd "$scratch"
libdir=$scratch/prefix/$4
shift 4
"$cmake" --install "$build" --prefix "$scratch/elsewhere"
mv elsewhere prefix
export PKG_CONFIG_LIBDIR=$libdir/pkgconfig

warnings=(-Wall -Wextra -pedantic -pedantic-errors -Wconversion -Wsign-conversion -Wshadow -Wold-style-cast -Weffc++
          -Wnon-virtual-dtor -Woverloaded-virtual -Wcast-qual -Wcast-align -Wundef -Wzero-as-null-pointer-constant
          -Wmissing-declarations -Wredundant-decls -Wctor-dtor-privacy -Wextra-semi -Wsuggest-override -Werror)
cat >CMakeLists.txt <<'END'
cmake_minimum_required(VERSION 3.10)
project(customer CXX)
find_package(kelo REQUIRED)
foreach(library ${LIBRARIES})
    add_executable(${library}_customer ${SOURCES}/${library}_customer.cpp)
    target_link_libraries(${library}_customer PRIVATE kelo::${library} -pthread)
endforeach()
END
"$cmake" -S . -B build -G Ninja -DCMAKE_CXX_COMPILER="$compiler" -DCMAKE_PREFIX_PATH="$scratch/prefix" \
    -DSOURCES="$here" -DLIBRARIES="$(IFS=';'; echo "$*")"
"$cmake" --build build

for library in "$@"; do
    "build/${library}_customer"
    "$compiler" -std=c++11 "${warnings[@]}" "$here/${library}_customer.cpp" -o customer \
        $(pkg-config --cflags --libs "$library") -Wl,-rpath,"$libdir" -pthread
    ./customer

    version=$(pkg-config --modversion "$library")
    readelf --wide --dynamic --segments --dyn-syms "$libdir/lib$library.so" >elf
    grep -qaF "${version}_" "$libdir/lib$library.so"
    for sign in "[lib$library.so.${version%%.*}]" GNU_RELRO BIND_NOW __stack_chk_fail; do grep -qF "$sign" elf; done
done
