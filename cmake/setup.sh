# Sourced by ./check and ./demo.

jobs=${JOBS:-$(nproc)}

# set_up [PROGRAM...]: installs the Debian packages that this machine lacks for building, and for the programs named.
set_up() {
    local -A packages=([ninja]=ninja-build [clang++]=clang [pkg-config]=pkgconf)
    local missing=() program
    for program in g++ cmake ninja "$@"; do
        command -v "$program" >/dev/null || missing+=("${packages[$program]:-$program}")
    done
    [ -e /usr/include/gtest/gtest.h ] || missing+=(libgtest-dev)
    [ ${#missing[@]} -gt 0 ] || return 0

    if ! command -v apt-get >/dev/null; then
        echo "Please install what Debian calls: ${missing[*]}" >&2
        exit 1
    fi
    local as_root=(env DEBIAN_FRONTEND=noninteractive)
    if [ "$(id -u)" -ne 0 ]; then
        if ! command -v sudo >/dev/null || ! { sudo -n true 2>/dev/null || sudo -v; }; then
            echo "Packages are missing. Ask someone with root rights to run:" >&2
            echo "    apt-get update && apt-get install --no-install-recommends ${missing[*]}" >&2
            exit 1
        fi
        as_root=(sudo "${as_root[@]}")
    fi
    echo "Installing with apt-get: ${missing[*]}"
    # A source that is out of reach need not be one of ours.
    "${as_root[@]}" apt-get update -qq || true
    "${as_root[@]}" apt-get install -y -qq --no-install-recommends "${missing[@]}"
}
