/* What debuggers and program start ask of the machine. */
#pragma once

#include "machine/md.h"

struct exec_image;
struct lwp;

/* Registers as debuggers and core files have them. */
struct reg {
    std::uint32_t r_regs[38]; /* in the order of a trap frame */
};
struct fpreg {
    std::uint32_t r_regs[33];
};

extern "C" {
int process_read_regs(lwp *, reg *);
int process_write_regs(lwp *, const reg *);
int process_read_fpregs(lwp *, fpreg *, std::size_t *size);
int process_write_fpregs(lwp *, const fpreg *, std::size_t size);
int process_sstep(lwp *, int on);
int process_set_pc(lwp *, vaddr_t);
}
