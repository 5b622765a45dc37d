/*
 * Pages that packets refer to instead of having a copy. They must stay as they are until the last
 * packet is gone: one that was sent again may outlive the call.
 */
#pragma once

#include "io/mbuf/mbuf.h"
#include "kern/sync/condvar.h"
#include "kern/sync/mutex.h"

struct uio;

class lent_pages
{
public:
    lent_pages();
    ~lent_pages();        /* waits for all of them */
    bool wait(int ticks); /* are all of them back by then? */
    lent_pages(const lent_pages &) = delete;
    lent_pages &operator=(const lent_pages &) = delete;

    /* The next bytes of a request that consists of one piece. */
    mbuf *lend(uio *, int length);

private:
    static void nfs_writerpc_extfree(mbuf *, void *buffer, std::size_t size, void *self);

    kmutex lock_; /* also taken by interrupts that free packets */
    kcondvar returned_;
    int lent_ GUARDED_BY(lock_) = 0;
};
