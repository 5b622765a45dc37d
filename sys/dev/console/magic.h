/*
 * The magic sequence: whoever types it at the console gets the debugger. Drivers of consoles show
 * every character and every BREAK to cn_check_magic().
 *
 * Each place of the compiled sequence has the code that is expected there in its 9 low bits, and
 * the number of the place that follows above them; CN_MAGIC_LAST: none.
 */
#pragma once

#include "kern/base/debugger.h"
#include <cstddef>
#include <cstdint>

inline constexpr int CNC_BREAK = 0x100;
inline constexpr unsigned CN_MAGIC_SIZE = 128;
inline constexpr int CN_MAGIC_LAST = 127;
inline constexpr char CN_MAGIC_BREAK[] = "'\001";

struct cnm_state {
    int cnm_state;
    const std::uint16_t *cnm_magic;
};

extern std::uint16_t cn_magic[CN_MAGIC_SIZE];

extern "C" {
void cn_init_magic(cnm_state *);
void cn_destroy_magic(cnm_state *);
/* As text, where ' and \1 is a BREAK, ' and \2 a NUL, and '' a '. EINVAL: too long. */
int cn_set_magic(const char *);
int cn_get_magic(char *, std::size_t);
}

/* True when it completes the sequence. */
inline bool cn_check_magic(cnm_state *m, int code)
{
    const unsigned entry = m->cnm_magic[m->cnm_state];

    if ((entry & 0x1ff) != unsigned(code) || entry >> 9 == 0) {
        m->cnm_state = 0;
        return false;
    }
    m->cnm_state = entry >> 9;
    if (m->cnm_state != CN_MAGIC_LAST)
        return false;
    m->cnm_state = 0;
    console_debugger();
    return true;
}
