/* Little memory for packets, in tests. */
#pragma once

#include "io/mbuf/memory.h"
#include "kern/base/assert.h"
#include "kern/base/system.h"
#include "kern/base/vm_param.h"
#include "machine/atomic.h"
#include <utility>

/* The system seems so small that packets have all that they may have in it. */
class scarce_packet_memory
{
public:
    scarce_packet_memory() : pages_(std::exchange(physmem, SEEMING))
    {
        atomic_add_long(&m_excess, missing());
        KASSERT(m_have_much());
    }
    ~scarce_packet_memory()
    {
        atomic_add_long(&m_excess, -missing());
        physmem = pages_;
    }
    scarce_packet_memory(const scarce_packet_memory &) = delete;
    scarce_packet_memory &operator=(const scarce_packet_memory &) = delete;

private:
    static constexpr std::uint64_t SEEMING = 8;
    const std::uint64_t pages_;

    long missing() const { return long((pages_ - SEEMING) * PAGE_SIZE / 4); }
};
