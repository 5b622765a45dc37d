/* Waiting for a word of memory to change. */
#pragma once

#include <cstdint>

/* Operations. */
enum : int {
    FUTEX_WAIT = 0,
    FUTEX_WAKE = 1,
    FUTEX_REQUEUE = 3,
    FUTEX_CMP_REQUEUE = 4,
    FUTEX_WAKE_OP = 5,
    FUTEX_WAIT_BITSET = 9,
    FUTEX_WAKE_BITSET = 10,

    FUTEX_PRIVATE_FLAG = 0x80,    /* only the caller's process uses the word */
    FUTEX_CLOCK_REALTIME = 0x100, /* the time limit is on this clock */
};

inline constexpr int FUTEX_BITSET_MATCH_ANY = -1;

/* A word that a thread holds has the thread's number in it. */
enum : std::uint32_t {
    FUTEX_TID_MASK = 0x0fffffff,
    FUTEX_OWNER_DIED = 0x40000000,
    FUTEX_WAITERS = 0x80000000,
};

/*
 * The last argument of FUTEX_WAKE_OP: what to do with the second word, and how its old value must
 * compare for that word's waiters to be woken.
 */
enum : unsigned {
    FUTEX_OP_SET = 0,
    FUTEX_OP_ADD = 1,
    FUTEX_OP_OR = 2,
    FUTEX_OP_ANDN = 3,
    FUTEX_OP_XOR = 4,
    FUTEX_OP_OPARG_SHIFT = 8, /* the operand is the number of a bit */

    FUTEX_OP_CMP_EQ = 0,
    FUTEX_OP_CMP_NE = 1,
    FUTEX_OP_CMP_LT = 2,
    FUTEX_OP_CMP_LE = 3,
    FUTEX_OP_CMP_GT = 4,
    FUTEX_OP_CMP_GE = 5,
};

constexpr int FUTEX_OP(unsigned op, unsigned oparg, unsigned cmp, unsigned cmparg)
{
    return int((op & 15) << 28 | (cmp & 15) << 24 | (oparg & 0xfff) << 12 | (cmparg & 0xfff));
}

/*
 * The words that a thread holds, in a ring that begins and ends at the head. Bit 0 of each link
 * belongs to the program.
 */
struct robust_list {
    std::uint32_t next;
};

struct robust_list_head {
    robust_list list;
    std::int32_t futex_offset;  /* from an entry to its word */
    std::uint32_t pending_list; /* being taken or released at the moment, or 0 */
};

static_assert(sizeof(robust_list_head) == 12);
