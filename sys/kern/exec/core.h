/*
 * Core files: a process as it was when it ended. An ELF file with a segment for each piece of its
 * memory, or the older form: this header, then for each piece a header of its own and the contents.
 */
#pragma once

#include "kern/base/vm_param.h"
#include "kern/module/hook.h"
#include "kern/process/limits/limits.h"

struct elf32_header;
struct lwp;
enum uio_seg : int;

inline constexpr std::uint32_t COREMAGIC = 0x147;
inline constexpr std::uint32_t CORESEGMAGIC = 0x148;

/* What a piece is, beside the magic number and the machine's. */
enum : std::uint32_t { CORE_CPU = 0x04000000 };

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

extern "C" {
/*
 * Whether programs that changed their identity leave core files at all, how those are named, and
 * whose they are. Others leave theirs as `pl_corename` says, which is `defcorename` at first.
 */
extern int security_setidcore_dump;
extern char security_setidcore_path[CORE_NAME_SIZE];
extern int security_setidcore_owner;
extern int security_setidcore_group;
extern int security_setidcore_mode;

void coredump_elf32_setup(lwp *, elf32_header *); /* which processor the file is for */

/* Without a cookie: the machine's part of the header. With one: write the registers. ENOSYS. */
int cpu_coredump(lwp *, void *cookie, core_header *);
}
