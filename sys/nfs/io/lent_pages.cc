/*
 * Counts the packets that refer to a caller's pages, so that he learns when he may change them.
 * lend() raises the count for the mbuf it makes, the mbuf's free function lowers it, and the last
 * one back wakes whoever is in wait().
 */
#include "nfs/io/lent_pages.h"
#include "kern/alloc/pool.h"
#include "uvm/uio.h"

lent_pages::lent_pages()
{
    mutex_init(&lock_, MUTEX_DEFAULT, IPL_VM);
    cv_init(&returned_, "nfsmblk");
}

bool lent_pages::wait(int ticks)
{
    mutex_spin_guard guard(lock_);

    while (lent_ > 0)
        if (cv_timedwait(&returned_, &lock_, ticks))
            return false;
    return true;
}

lent_pages::~lent_pages()
{
    // Zero ticks set no limit: a packet's free function still uses this object, which must not go
    // first.
    wait(0);
    cv_destroy(&returned_);
    mutex_destroy(&lock_);
}

void lent_pages::nfs_writerpc_extfree(mbuf *m, void *, std::size_t, void *self)
{
    auto pages = static_cast<lent_pages *>(self);

    m->m_type = MT_FREE;
    pool_cache_put(mb_cache, m);
    mutex_spin_guard guard(pages->lock_);
    if (--pages->lent_ == 0)
        cv_signal(&pages->returned_);
}

mbuf *lent_pages::lend(uio *uio, int length)
{
    mbuf *m = m_get(M_MAYSLEEP, MT_DATA);

    m_extadd(m, {.buffer = uio->uio_iov->iov_base.pointer(),
                 .size = std::uint32_t(length),
                 .kind = M_EXT_ROMAP,
                 .free = nfs_writerpc_extfree,
                 .argument = this});
    m->m_len = length;
    {
        mutex_spin_guard guard(lock_);
        lent_++;
    }
    uio_advance(uio, length);
    return m;
}
