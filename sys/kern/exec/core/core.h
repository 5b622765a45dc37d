/*
 * Core files: a process as it was when it ended. An ELF file with a segment for each piece of its
 * memory, or the older form: a header, then for each piece a header of its own and the contents.
 *
 * A program format's writer gets a cookie, which stands for the file. It finds out all it can say
 * and how long that is, has the file created, and writes it from the beginning to the end. So who
 * may not have a core file of that size keeps the one from before.
 */
#pragma once

#include "kern/base/vm_param.h"
#include "kern/module/hook.h"

struct elf32_header;
struct lwp;
struct modinfo;
enum uio_seg : int;

inline constexpr std::uint32_t COREMAGIC = 0x147;
inline constexpr std::uint32_t CORESEGMAGIC = 0x148;

/* What a piece is, beside the magic number and the machine's. */
enum : std::uint32_t {
    CORE_MACHINE = 0x03ff0000,
    CORE_CPU = 0x04000000,
    CORE_DATA = 0x08000000,
    CORE_STACK = 0x10000000,
};

struct core_header {
    std::uint32_t c_midmag;
    std::uint16_t c_hdrsize;
    std::uint16_t c_seghdrsize;
    std::uint32_t c_nseg;
    char c_name[17];
    std::int32_t c_signo;
    std::int32_t c_ucode;
    std::uint32_t c_cpusize; /* of the machine's own piece */
    std::uint32_t c_tsize;
    std::uint32_t c_dsize;
    std::uint32_t c_ssize;
};

struct core_segment {
    std::uint32_t c_midmag;
    vaddr_t c_addr;
    vsize_t c_size;
    std::uint32_t c_padding;
};

static_assert(sizeof(core_header) == 56 && sizeof(core_segment) == 16);

/* Appends to the file that the cookie stands for. Set while there is somebody who can write one. */
extern module_hook<int(void *cookie, uio_seg, const void *, std::size_t)> coredump_write_hook;

extern const modinfo coredump_modinfo;

extern "C" {
/* Of the thread's process. Without a template of its name, the process's own counts. */
int coredump(lwp *, const char *pattern);

/* For the writers: the file is to have this size. EFBIG, or why there can be none. */
int coredump_create(void *cookie, std::uint64_t size);
int coredump_write(void *cookie, uio_seg, const void *, std::size_t);
off_t coredump_offset(const void *cookie);

int real_coredump_elf32(lwp *, void *cookie);
int real_coredump_quarix(lwp *, void *cookie);

void coredump_elf32_setup(lwp *, elf32_header *); /* which processor the file is for */

/* Without a cookie: the machine's part of the header. With one: write the registers. ENOSYS. */
int cpu_coredump(lwp *, void *cookie, core_header *);
}
