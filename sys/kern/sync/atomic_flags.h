/*
 * Flags in one word that threads change without a common lock: each change leaves the other flags
 * as they are at that moment.
 */
#pragma once

#include "machine/atomic.h"

class atomic_flags
{
public:
    operator unsigned() const { return bits_; }
    void operator|=(unsigned flags) { atomic_or_uint(&bits_, flags); }
    void operator&=(unsigned flags) { atomic_and_uint(&bits_, flags); }

private:
    volatile unsigned bits_ = 0;
};
