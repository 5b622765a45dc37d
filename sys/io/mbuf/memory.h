/* How much memory packets have, those in the buffers of sockets above all. */
#pragma once

extern "C" {
/* Bytes of the pages that packets have, used or not, beyond a sixteenth of all memory. */
extern volatile unsigned long m_excess;
/* What they use of them. */
unsigned long m_memory();
}

/* Mostly not: then nobody has to care how much it is. */
inline bool m_have_much()
{
    return long(m_excess) > 0;
}
