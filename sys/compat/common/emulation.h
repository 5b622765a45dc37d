/* For whoever runs programs that were made for another system or another release. */
#pragma once

#include <cstdint>

struct exec_image;
struct vnode;

/* Where the bits of `mask` have this value, the flags stand for `result`. */
struct emul_flags_xtab {
    std::uint32_t mask;
    std::uint32_t value;
    std::uint32_t result;
};

extern "C" {
/*
 * Translate flags by a table that ends with an empty mask. A row takes the bits that it knows, and
 * those that no row took are the rest, which may be null.
 */
std::uint32_t emul_flags_translate(const emul_flags_xtab *, std::uint32_t flags,
                                   std::uint32_t *rest);

/* Tell the user and the log that a program cannot read such a directory. */
void compat_offseterr(vnode *, const char *caller);

/*
 * Where the system's ordinary interpreter is wanted, one for the program's convention comes first:
 * its name ends with the suffix. The path has room for MAXPATHLEN, and the program's file is
 * locked.
 */
int compat_elf_check_interp(exec_image *, char *path, const char *suffix);
}
