# Shared by ./run and ./test: installs what is missing and builds. To be sourced by bash.

set -euo pipefail
root=$(cd "$(dirname "${BASH_SOURCE[0]}")/.." && pwd)

build_packages=(cmake ninja-build g++ g++-mips-linux-gnu libgtest-dev)

say() { echo "== $*" >&2; }
die() {
    say "$@"
    exit 1
}

# Run a command that has nothing to tell unless it fails.
quietly() {
    local log
    log=$(mktemp)
    if ! "$@" >"$log" 2>&1 </dev/null; then
        cat "$log" >&2
        rm -f "$log"
        return 1
    fi
    rm -f "$log"
}

installed() { [ "$(dpkg-query -W -f='${db:Status-Status}' "$1" 2>/dev/null)" = installed ]; }

# Install Debian packages, those that are missing.
install_packages() {
    command -v apt-get >/dev/null || return 0 # another system: its own tools must do

    local missing=() package
    for package; do
        installed "$package" || missing+=("$package")
    done
    [ ${#missing[@]} -gt 0 ] || return 0

    local as_root=()
    if [ "$(id -u)" != 0 ]; then
        command -v sudo >/dev/null ||
            die "Missing packages: ${missing[*]}. Install them as root, or install sudo."
        as_root=(sudo)
    fi
    say "Installing ${missing[*]}"
    local apt=("${as_root[@]}" env DEBIAN_FRONTEND=noninteractive apt-get -y -q)
    quietly "${apt[@]}" update || die "apt-get update failed"
    quietly "${apt[@]}" install --no-install-recommends "${missing[@]}" ||
        die "apt-get install failed"
}

# build PRESET [TARGET...]: configure and build; without targets, everything.
build() {
    local preset=$1
    shift
    (
        cd "$root"
        quietly cmake --preset "$preset" || die "Configuring the $preset build failed"
        cd "build/$preset"
        if [ -t 2 ]; then
            ninja "$@" >&2 # shows its progress
        else
            quietly ninja --quiet "$@"
        fi || die "The $preset build failed"
    )
}
