/*
 * Collects records in one kernel buffer and copies them out a batch at a time, each to the next
 * place of the program's own stride.
 */
#include "kern/sysctl/records.h"
#include "kern/alloc/kmem.h"
#include "kern/base/assert.h"
#include "kern/base/vm_param.h"
#include "kern/sysctl/sysctl.h"
#include "lib/libkern/minmax.h"
#include "lib/libkern/string.h"
#include <utility>

sysctl_records::sysctl_records(lwp *l, std::size_t size, std::size_t element, user_ptr<char> to,
                               std::size_t most)
    : l_(l), size_(size), element_(element),
      most_(most ? most : max(PAGE_SIZE / size, std::size_t{1})), to_(to),
      records_(kmem_alloc_array<char>(most_ * size))
{
}

sysctl_records::~sysctl_records()
{
    kmem_free_array(records_, most_ * size_);
}

void *sysctl_records::add()
{
    KASSERT(!is_full());
    return memset(records_ + count_++ * size_, 0, size_);
}

int sysctl_records::copy_out()
{
    // The batch counts as gone even when a copy fails, so add() starts afresh.
    const std::size_t count = std::exchange(count_, 0);

    for (std::size_t i = 0; i < count; i++) {
        // With records of 100 bytes and elements of 120, it copies 100 and steps 120.
        if (int error = sysctl_copyout(l_, records_ + i * size_, to_, min(element_, size_)))
            return error;
        to_ += element_;
    }
    return 0;
}
