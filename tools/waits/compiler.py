"""Has gcc tell what the functions of a source are."""

import subprocess
import tempfile

import dump
from kernel_sources import folders, root

# gcc 14 puts the names of some templates into words only with the ABI of gcc 12.
GCC = """mips-linux-gnu-g++ -EB -march=mips32r2 -msoft-float -mno-abicalls -fno-pic -G0 -ffixed-24
    -std=gnu++20 -ffreestanding -fno-exceptions -fno-rtti -fno-threadsafe-statics -w -DBOARD_NAME=""
    -DSYMBOL_SPACE=64 -flto -fabi-version=17""".split()
GCC += [f"-I{folder.relative_to(root)}" for folder in folders]


def read_common(folder):
    """Reads common.h for all sources. Returns the options with which they find it."""
    subprocess.run([*GCC, "tools/waits/common.h", "-o", folder / "common.h.gch"], cwd=root,
                   check=True)
    return [f"-I{folder}", "-include", "common.h"]


def functions_of(source, *options):
    with tempfile.NamedTemporaryFile() as told:
        subprocess.run([*GCC, *options, "-S", "-o", "/dev/null",
                        f"-fdump-tree-ssa-lineno-asmname={told.name}", source], cwd=root,
                       check=True)
        return dump.parse(told.name)
