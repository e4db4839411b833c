#!/usr/bin/env bash
# Does what the README's "Using it" says, as it stands there, for a customer with an empty home folder.
set -euo pipefail
root=$(cd "$(dirname "$0")/../.." && pwd)
HOME=$(mktemp -d)
trap 'rm -rf "$HOME"' EXIT
unset LD_LIBRARY_PATH CMAKE_BUILD_TYPE CMAKE_GENERATOR

fail() { echo "FAILED: $*" >&2; exit 1; }
section() { sed -n '/^## Using it$/,/^## /p' "$root/README.md"; }
block() { section | sed -n "/^\`\`\`$1\$/,/^\`\`\`\$/p" | grep -v '^```' || fail "no $1 block in the README"; }
quoted() { section | grep -o "\`$1[^\`]*\`" | tr -d '`' || fail "no \`$1...\` in the README"; }

# The set-up installs no make.
mkdir ~/bin
ln -s /bin/false ~/bin/make
ln -s /bin/false ~/bin/gmake
PATH=~/bin:$PATH

mkdir -p ~/project/kelo
cd ~/project/kelo
for entry in "$root"/*; do [ "$entry" = "$root/build" ] || ln -s "$entry" .; done
cp tests/package/traderapi_customer.cpp program.cpp

echo "--- the commands"
commands=$(block sh)
while read -r command; do bash -xc "$command" </dev/null || fail "$command"; done <<<"$commands"
./program

echo "--- pkg-config"
flags=$(bash -c "$(quoted PKG_CONFIG_PATH=) $(quoted pkg-config)")
rm program
bash -xc "$(sed -n "s|-I .* -ltraderapi|$flags|p" <<<"$commands")"
./program

echo "--- find_package"
cd ..
{
    echo 'cmake_minimum_required(VERSION 3.21)'
    echo 'project(customer CXX)'
    echo 'add_executable(program kelo/program.cpp)'
    block cmake
} >CMakeLists.txt
bash -xc "cmake -S . -B found $(quoted '-G ')"
cmake --build found
found/program

echo "--- add_subdirectory"
sed -Ei 's/^find_package.*# or (add_subdirectory\([^)]*\)).*/\1/' CMakeLists.txt
grep -q ^add_subdirectory CMakeLists.txt || fail "no add_subdirectory in the README"
echo 'add_custom_target(demo)' >>CMakeLists.txt
bash -xc "cmake -S . -B inside $(quoted '-G ')"
grep -qx 'CMAKE_BUILD_TYPE:STRING=' inside/CMakeCache.txt || fail "the parent's build type was changed"
[ ! -e inside/kelo/tests ] || fail "the parent got our tests"
cmake --build inside --target program
inside/program
echo "The README holds."
