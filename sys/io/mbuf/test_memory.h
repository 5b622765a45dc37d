/* Little memory for packets, in tests. */
#pragma once

#include "io/mbuf/memory.h"
#include "kern/base/assert.h"
#include "kern/base/system.h"
#include "kern/base/vm_param.h"
#include "machine/atomic.h"
#include <utility>

/* The system seems so small that packets may have only so many bytes more, or have too many. */
class scarce_packet_memory
{
public:
    explicit scarce_packet_memory(long left = 0)
        : pages_(
              std::exchange(physmem, physmem - std::uint64_t(m_left() - left) * 2 / PAGE_SIZE - 1))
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
    const std::uint64_t pages_;

    long missing() const { return long((pages_ - physmem) * PAGE_SIZE / 4); }
};
