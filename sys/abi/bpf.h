/*
 * Packet capture. Each open of /dev/bpf is a descriptor of its own, which is attached to a network
 * interface. A read takes a buffer of captured packets, each behind a `bpf_hdr`; a write sends one
 * packet, with its link-level header.
 *
 * Which packets are taken, and how much of each, is said by a program for a small machine with an
 * accumulator A, an index register X and 16 words of memory.
 */
#pragma once

#include "abi/types.h"
#include "kern/base/user_ptr.h"

/* An instruction. Jumps count from the next one. */
struct bpf_insn {
    std::uint16_t code;
    std::uint8_t jt; /* instructions to skip if the comparison holds */
    std::uint8_t jf; /* instructions to skip if it does not */
    std::uint32_t k;
};
static_assert(sizeof(bpf_insn) == 8);

inline constexpr unsigned BPF_MAXINSNS = 512;
inline constexpr unsigned BPF_MEMWORDS = 16;

/* `code`: a class, with what belongs to it. */
enum : unsigned {
    BPF_LD = 0x00,
    BPF_LDX = 0x01,
    BPF_ST = 0x02,
    BPF_STX = 0x03,
    BPF_ALU = 0x04,
    BPF_JMP = 0x05,
    BPF_RET = 0x06,
    BPF_MISC = 0x07,

    /* Loads: how much, and from where. */
    BPF_W = 0x00,
    BPF_H = 0x08,
    BPF_B = 0x10,
    BPF_IMM = 0x00,
    BPF_ABS = 0x20, /* the packet at k */
    BPF_IND = 0x40, /* the packet at X + k */
    BPF_MEM = 0x60,
    BPF_LEN = 0x80, /* the packet's length */
    BPF_MSH = 0xa0, /* the length of an IP header at k */

    /* Arithmetic and jumps, with k or X. */
    BPF_K = 0x00,
    BPF_X = 0x08,
    BPF_ADD = 0x00,
    BPF_SUB = 0x10,
    BPF_MUL = 0x20,
    BPF_DIV = 0x30,
    BPF_OR = 0x40,
    BPF_AND = 0x50,
    BPF_LSH = 0x60,
    BPF_RSH = 0x70,
    BPF_NEG = 0x80,
    BPF_MOD = 0x90,
    BPF_XOR = 0xa0,
    BPF_JA = 0x00,
    BPF_JEQ = 0x10,
    BPF_JGT = 0x20,
    BPF_JGE = 0x30,
    BPF_JSET = 0x40,

    BPF_A = 0x10, /* return A */

    BPF_TAX = 0x00,
    BPF_COP = 0x20, /* call a function of the machine's owner */
    BPF_COPX = 0x40,
    BPF_TXA = 0x80,
};

struct bpf_program {
    std::uint32_t bf_len;
    user_ptr<const bpf_insn> bf_insns;
};

/* What a read gives: packets, each behind this, each record at a multiple of 4. */
struct bpf_hdr {
    std::uint32_t bh_tstamp_sec;
    std::uint32_t bh_tstamp_usec;
    std::uint32_t bh_caplen;  /* bytes of the packet that are here */
    std::uint32_t bh_datalen; /* bytes that the packet had */
    std::uint16_t bh_hdrlen;  /* from here to the packet */
};
inline constexpr unsigned BPF_HDR_SIZE = 18; /* without what the compiler adds */

constexpr std::uint32_t BPF_WORDALIGN(std::uint32_t length)
{
    return (length + 3) & ~3u;
}

struct bpf_stat {
    std::uint64_t bs_recv; /* seen, */
    std::uint64_t bs_drop; /* lost because nobody read in time, */
    std::uint64_t bs_capt; /* wanted by the filter */
    std::uint64_t bs_padding[13];
};
static_assert(sizeof(bpf_stat) == 128);

struct bpf_stat_old {
    std::uint32_t bs_recv;
    std::uint32_t bs_drop;
};

struct bpf_version {
    std::uint16_t bv_major;
    std::uint16_t bv_minor;
};

struct bpf_dltlist {
    std::uint32_t bfl_len;
    user_ptr<std::uint32_t> bfl_list; /* so many link types, or null */
};

static_assert(sizeof(bpf_program) == 8 && sizeof(bpf_dltlist) == 8);

struct bpf_timeout {
    std::int64_t tv_sec;
    std::int32_t tv_usec;
    std::int32_t tv_padding;
};
static_assert(sizeof(bpf_timeout) == 16);

struct bpf_timeout_old {
    std::int32_t tv_sec;
    std::int32_t tv_usec;
};

/* Packets of which direction are captured. */
enum : unsigned {
    BPF_DIRECTION_IN = 0,
    BPF_DIRECTION_BOTH = 1,
    BPF_DIRECTION_OUT = 2,
};

/* One descriptor, in net.bpf.peers. */
struct bpf_d_ext {
    std::int32_t bde_bufsize;
    std::uint8_t bde_promisc;
    std::uint8_t bde_state;
    std::uint8_t bde_immediate;
    std::int32_t bde_hdrcmplt;
    std::int32_t bde_direction;
    std::int32_t bde_pid;
    std::uint64_t bde_rcount;
    std::uint64_t bde_dcount;
    std::uint64_t bde_ccount;
    char bde_ifname[16];
    std::int32_t bde_locked;
};
static_assert(sizeof(bpf_d_ext) == 72 && offsetof(bpf_d_ext, bde_rcount) == 24);

enum : std::uint32_t {
    BPFIOC_GETBUFLEN = 0x40044266,
    BPFIOC_SETBUFLEN = 0xc0044266, /* before the descriptor is attached; tells what it became */
    BPFIOC_SETFILTER = 0x80084267,
    BPFIOC_FLUSH = 0x20004268,
    BPFIOC_PROMISC = 0x20004269,
    BPFIOC_GETDLT = 0x4004426a,
    BPFIOC_GETIF_OLD = 0x4020426b,
    BPFIOC_GETIF = 0x4090426b,
    BPFIOC_SETIF_OLD = 0x8020426c,
    BPFIOC_SETIF = 0x8090426c,
    BPFIOC_SETTIMEOUT_OLD = 0x8008426d,
    BPFIOC_SETTIMEOUT = 0x8010427a,
    BPFIOC_GETTIMEOUT_OLD = 0x4008426e,
    BPFIOC_GETTIMEOUT = 0x4010427b,
    BPFIOC_GETSTATS_OLD = 0x4008426f,
    BPFIOC_GETSTATS = 0x4080426f,
    BPFIOC_IMMEDIATE = 0x80044270, /* whether readers get each packet at once */
    BPFIOC_VERSION = 0x40044271,
    BPFIOC_GETHDRCMPLT = 0x40044274,
    BPFIOC_SETHDRCMPLT = 0x80044275, /* whether written packets have their sender's address */
    BPFIOC_SETDLT = 0x80044276,
    BPFIOC_LISTDLT = 0xc0084277,
    BPFIOC_GETDIRECTION = 0x40044278,
    BPFIOC_SETDIRECTION = 0x80044279,
    BPFIOC_GETFEEDBACK = 0x4004427c,
    BPFIOC_SETFEEDBACK = 0x8004427d, /* whether written packets are received, too */
    BPFIOC_LOCK = 0x2000427e,        /* no more settings, for good */
    BPFIOC_SETWFILTER = 0x8008427f,  /* which packets may be written */
};
