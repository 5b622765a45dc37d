/* How much memory packets have, those in the buffers of sockets above all: half of all at most. */
#pragma once

extern "C" {
/* Bytes of the pages that packets have, used or not, beyond half of what there may be. */
extern volatile unsigned long m_excess;
/* What they may still use. Negative: they have more than that. */
long m_left();
bool m_use_much(); /* more than that half */
}

/* Mostly they never had the pages. They keep them, so after a rush it counts what they use. */
inline bool m_have_much()
{
    return long(m_excess) > 0 && m_use_much();
}
