/*
 * The machine that decides which packets are captured, and how much of each. It runs programs on
 * packets as they lie in their buffers. It does not check where a program jumps or what memory it
 * uses: only programs that bpf_validate() has accepted are run. They only go forward, so that a run
 * ends after at most BPF_MAXINSNS instructions.
 */
#pragma once

#include "abi/bpf.h"

struct bpf_context;
struct m_hdr;

struct bpf_run_args {
    const void *pkt;       /* its first byte; or its first m_hdr, if `buflen` is 0 */
    std::uint32_t wirelen; /* of the whole packet */
    std::uint32_t buflen;  /* bytes that are at `pkt` */
    std::uint32_t *mem;
    void *arg; /* for the functions of the context */
};

/* Gets A, and gives the new one. */
using bpf_copfunc = std::uint32_t(const bpf_context *, bpf_run_args *, std::uint32_t a);

/* What the machine's owner adds to it. */
struct bpf_context {
    bpf_copfunc *const *copfuncs;
    std::uint32_t nfuncs;
    std::uint32_t extwords;  /* words of memory that the caller has; 0: BPF_MEMWORDS */
    std::uint32_t preinited; /* words of it that have a value from the start */
};

inline constexpr unsigned BPF_MAX_EXTWORDS = 30;

extern "C" {
/* How many bytes of the packet are wanted; 0: none of it, or the program failed. */
std::uint32_t bpf_filter_ext(const bpf_context *, const bpf_insn *, bpf_run_args *);
std::uint32_t bpf_filter(const bpf_insn *, const void *pkt, std::uint32_t wirelen,
                         std::uint32_t buflen);

int bpf_validate_ext(const bpf_context *, const bpf_insn *, int count);
int bpf_validate(const bpf_insn *, int count);

bpf_context *bpf_create();
void bpf_destroy(bpf_context *);
int bpf_set_cop(bpf_context *, bpf_copfunc *const *, std::uint32_t count);
int bpf_set_extmem(bpf_context *, std::uint32_t words, std::uint32_t preinited); /* EINVAL */

/* Numbers in a chain of buffers. `*failed`: they are not there, or spread over three of them. */
std::uint32_t m_xword(const m_hdr *, std::uint32_t offset, int *failed);
std::uint32_t m_xhalf(const m_hdr *, std::uint32_t offset, int *failed);
std::uint32_t m_xbyte(const m_hdr *, std::uint32_t offset, int *failed);
}

extern const struct modinfo bpf_filter_modinfo;
