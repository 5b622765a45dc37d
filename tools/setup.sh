# Shared by ./run and ./test: installs what is missing and builds. To be sourced by bash.

set -euo pipefail
umask 022 # what goes onto the boards' volumes keeps the modes that files have here
unset CDPATH # cd would go elsewhere
root=$(cd "$(dirname "${BASH_SOURCE[0]}")/.." && pwd -P)

# Under sudo, what is built would be root's, and the next call could not use it. So this goes on as
# the user who called sudo, and asks for root where it is needed.
if [ "$(id -u)" = 0 ] && [ "${SUDO_UID:-0}" != 0 ] && [ "$(stat -c %u "$root")" != 0 ]; then
    exec sudo -u "#$SUDO_UID" -- "$0" "$@"
fi

build_packages=(cmake ninja-build python3 g++ g++-mips-linux-gnu libgtest-dev)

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

# Run an apt command, once nobody else is installing anything. apt itself waits for some of
# its locks only.
when_unlocked() {
    local log waiting=
    log=$(mktemp)
    until "$@" >"$log" 2>&1 </dev/null; do
        if ! grep -q '^E: Could not get lock' "$log"; then
            cat "$log" >&2
            rm -f "$log"
            return 1
        fi
        [ -n "$waiting" ] || say "Another program is installing packages: waiting for it"
        waiting=yes
        sleep 1
    done
    rm -f "$log"
}

installed() { [ "$(dpkg-query -W -f='${db:Status-Status}' "$1" 2>/dev/null)" = installed ]; }

# find_superuser WHY: set `as_root` to what makes a command the superuser's.
find_superuser() {
    as_root=()
    [ "$(id -u)" != 0 ] || return 0
    command -v sudo >/dev/null || die "$1, or install sudo."
    as_root=(sudo)
}

# Install Debian packages, those that are missing.
install_packages() {
    command -v apt-get >/dev/null || return 0 # another system: its own tools must do

    local missing=() package
    for package; do
        installed "$package" || missing+=("$package")
    done
    [ ${#missing[@]} -gt 0 ] || return 0

    local as_root
    find_superuser "Missing packages: ${missing[*]}. Install them as root"
    say "Installing ${missing[*]}"
    local apt=("${as_root[@]}" env LC_ALL=C DEBIAN_FRONTEND=noninteractive apt-get -y -q)
    when_unlocked "${apt[@]}" update || die "apt-get update failed"
    when_unlocked "${apt[@]}" install --no-install-recommends "${missing[@]}" ||
        die "apt-get install failed"
}

# Download a Debian source package into the current folder, from where this computer gets its
# packages. apt works in folders of its own there: no setting and no list of the computer changes.
download_source() {
    local list lists="s/^deb(-src)?([[:space:]]|\[)/deb-src\2/; s/^Types:.*/Types: deb-src/"
    mkdir -p sources lists/partial cache/archives/partial
    for list in /etc/apt/sources.list /etc/apt/sources.list.d/*.{list,sources}; do
        [ ! -r "$list" ] || sed -E "$lists" "$list" >"sources/${list##*/}"
    done
    local apt=(apt-get -q -o Dir::Etc::SourceList=/dev/null -o Dir::Etc::SourceParts="$PWD/sources"
        -o Dir::State::Lists="$PWD/lists" -o Dir::Cache="$PWD/cache" -o APT::Sandbox::User=root)
    "${apt[@]}" update # what fails here need not be the source that matters
    "${apt[@]}" source --download-only "$1"
}

# The kernel's AES core is BearSSL's, whose source stands in build/bearssl.
fetch_bearssl() {
    local to=$root/build/bearssl work
    [ ! -e "$to" ] || return 0
    say "Fetching the source of BearSSL"
    mkdir -p "$root/build"
    work=$(mktemp -d "$root/build/fetch.XXXXXX")
    if (cd "$work" && quietly download_source bearssl &&
        mkdir source && cd source && cmake -E tar xf ../bearssl_*.orig.tar.?z); then
        mv "$work"/source/* "$to"
    fi
    rm -rf "$work"
    [ -e "$to" ] ||
        die "No Debian mirror gave BearSSL's source package. Unpack BearSSL 0.6 as build/bearssl."
}

# build PRESET [TARGET...]: configure and build; without targets, everything.
build() {
    local preset=$1
    shift
    mkdir -p "$root/build"
    (
        # Two builds at once would take half-written files from each other. What a build leaves
        # running, such as the server of a compiler cache, does not keep the lock.
        flock -n 9 || {
            say "Another ./run or ./test builds here: waiting for it"
            flock 9
        }
        [ "$preset" != kernel ] || fetch_bearssl
        cd "$root"
        # A checkout that was moved begins anew.
        if [ -e "build/$preset/CMakeCache.txt" ] &&
            ! grep -qxF "CMAKE_HOME_DIRECTORY:INTERNAL=$root" "build/$preset/CMakeCache.txt"; then
            rm -rf "build/$preset"
        fi
        [ ! -e "build/$preset" ] || [ -w "build/$preset" ] ||
            die "build/$preset belongs to somebody else: remove it with sudo, and begin anew"
        quietly cmake --preset "$preset" 9<&- || die "Configuring the $preset build failed"
        cd "build/$preset"
        if [ -t 2 ]; then
            ninja "$@" >&2 9<&- # shows its progress
        else
            quietly ninja --quiet "$@" 9<&-
        fi || die "The $preset build failed"
    ) 9<"$root/build"
}
