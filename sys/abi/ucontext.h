/* A thread's context in user mode, as signal handlers and getcontext() see it. */
#pragma once

#include "abi/signal.h"

/* What the processor holds. `__gregs`: registers 1 to 31 by number, then the ones below. */
struct mcontext_t {
    std::uint32_t __gregs[37];
    std::uint32_t mc_pad0;
    std::uint32_t __fpregs[33]; /* f0 to f31, then the control and status word */
    std::uint32_t mc_pad1;
    vaddr_t _mc_tlsbase;
    std::uint32_t __dspregs[7]; /* accumulators 1 to 3 as LO, HI; then the control word */
    std::uint32_t mc_reserved[8];
};

enum {
    _REG_MDLO = 32,
    _REG_MDHI = 33,
    _REG_CAUSE = 34,
    _REG_EPC = 35,
    _REG_SR = 36,
};

struct ucontext_t {
    std::uint32_t uc_flags;
    vaddr_t uc_link;
    sigset_t uc_sigmask;
    stack_t uc_stack;
    std::uint32_t uc_pad;
    alignas(8) mcontext_t uc_mcontext;
};

static_assert(sizeof(mcontext_t) == 352 && offsetof(ucontext_t, uc_mcontext) == 40 &&
              sizeof(ucontext_t) == 392);

/* `uc_flags`: what of the context is valid. */
enum : unsigned {
    _UC_SIGMASK = 0x1,
    _UC_STACK = 0x2,
    _UC_CPU = 0x4,
    _UC_FPU = 0x8,
    _UC_SETSTACK = 0x10000, /* the thread runs on the signal stack, or ... */
    _UC_CLRSTACK = 0x20000, /* ... does not */
    _UC_TLSBASE = 0x40000,
    _UC_DSP = 0x80000,
};
