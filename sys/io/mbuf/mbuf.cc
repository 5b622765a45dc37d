/* Getting and freeing mbufs and the storage that they have outside. */
#include "io/mbuf/impl.h"
#include "kern/alloc/kern_malloc.h"
#include "kern/alloc/pool.h"
#include "kern/sync/percpu.h"
#include "machine/atomic.h"

constinit pool_cache_of<mbuf> *mb_cache = nullptr;
constinit pool_cache_of<mbuf_cluster> *mcl_cache = nullptr;
constinit pool_cache_of<mbuf_block> *block_cache = nullptr;
constinit pool_cache_of<mbuf_large> *large_cache = nullptr;

const char *const mbuftypes[] = {"mbfree",  "mbdata",   "mbheader",  "mbsoname",
                                 "mbsopts", "mbftable", "mbcontrol", "mboobdata"};

/* Most are there at once; a thread that may sleep asks again. */
template <class T>
static T *get_item(pool_cache_of<T> *cache, int how)
{
    T *item = pool_cache_get(cache, PR_NOWAIT);
    // PR_LIMITFAIL makes even the waiting call give null at the pool's limit, so M_MAYSLEEP may
    // fail, too.
    return item || how != M_MAYSLEEP ? item : pool_cache_get(cache, PR_WAITOK | PR_LIMITFAIL);
}

void mbstat_type_add(int type, int difference)
{
    // Nothing may come between finding this CPU's counter and changing it.
    interrupts_off closed;
    // One CPU may free what another got. If one gets 3 and the other frees 2, the second counter
    // wraps to 2^32 - 2, and the sum wraps back to 1.
    static_cast<unsigned *>(percpu_here(mbstat_percpu))[type] += difference;
}

mbuf *m_get(int how, int type)
{
    KASSERT(type != MT_FREE);
    mbuf *m = get_item(mb_cache, how);
    if (!m)
        return nullptr;
    mbstat_type_add(type, 1);
    m->m_next = nullptr;
    m->m_nextpkt = nullptr;
    m->m_data = m->m_dat;
    m->m_len = 0;
    m->m_flags = 0;
    m->m_type = short(type);
    // This lies in the space for data, which may overwrite it, so m_extadd() sets it anew.
    m->m_ext_ref = m;
    return m;
}

mbuf *m_gethdr(int how, int type)
{
    mbuf *m = m_get(how, type);
    if (!m)
        return nullptr;
    m->m_data = m->m_pktdat;
    m->m_flags = M_PKTHDR;
    // m_get() leaves old bytes here, and m_free() would take a stale `tags` for a list.
    m->m_pkthdr = {};
    return m;
}

void m_extadd(mbuf *m, const m_outside &storage)
{
    KASSERT((m->m_flags & M_EXT) == 0);
    // The description goes over the mbuf's own data space, so storage is added before data. A
    // packet header lies in front of it and stays.
    m->m_ext_ref = m;
    m->m_data = static_cast<char *>(storage.buffer);
    m->m_flags = (m->m_flags & ~M_EXT_KINDS) | M_EXT | storage.kind;
    m_storage &ext = m->m_ext_storage;
    ext.ext_refcnt = 1;
    ext.ext_buf = m->m_data;
    ext.ext_free = storage.free;
    ext.ext_arg = storage.argument;
    ext.ext_size = storage.size;
}

bool m_clget(mbuf *m, int how)
{
    mbuf_cluster *cluster = get_item(mcl_cache, how);
    if (!cluster)
        return false;
    // No `free` function is given: free_storage() tells by M_EXT_CLUSTER where this goes back to.
    m_extadd(m, {.buffer = cluster, .size = MCLBYTES, .kind = M_EXT_CLUSTER | M_EXT_RW});
    return true;
}

bool m_extmalloc(mbuf *m, std::uint32_t size, int how)
{
    void *block = kern_malloc(size, how == M_MAYSLEEP ? 0 : MALLOC_NOWAIT);
    if (!block)
        return false;
    m_extadd(m, {.buffer = block, .size = size});
    return true;
}

mbuf *m_getcl(int how, int type, int flags)
{
    mbuf *m = flags & M_PKTHDR ? m_gethdr(how, type) : m_get(how, type);
    if (m && !m_clget(m, how)) {
        m_free(m);
        return nullptr;
    }
    return m;
}

// Where m_getcl() gives null for want of a cluster, this gives the mbuf alone, so callers must
// look at the room they got. Up to 392 bytes, MHLEN and MLEN together, no cluster is tried.
mbuf *m_getfor(int length, int how, int type)
{
    mbuf *m = m_get(how, type);

    /* What users have not read yet may hold all clusters. The network goes on with more mbufs. */
    if (m && length >= MINCLSIZE)
        m_clget(m, M_NOSLEEP);
    return m;
}

void m_share(mbuf *to, mbuf *from)
{
    KASSERT((to->m_flags & M_EXT) == 0);
    KASSERT((from->m_flags & M_EXT) != 0);
    KASSERT(from->m_ext().ext_refcnt >= 1);
    atomic_inc_uint(&from->m_ext().ext_refcnt);
    // Even if `from` is itself a sharer, this points straight to the mbuf that embeds the
    // description. The caller sets `m_data` and `m_len`.
    to->m_ext_ref = from->m_ext_ref;
    to->m_flags |= from->m_flags & M_EXTSHARE_FLAGS;
}

static void check_allocated(const mbuf *m)
{
    if (m->m_type == MT_FREE)
        panic("mbuf %p already freed", static_cast<const void *>(m));
}

/* Back to the pool, without anything outside. */
static void free_mbuf(mbuf *m)
{
    check_allocated(m);
    m->m_type = MT_FREE;
    m->m_data = nullptr;
    pool_cache_put(mb_cache, m);
}

template <class T>
static void free_block(mbuf *m, void *buffer, std::size_t, void *cache)
{
    // free_storage() returns right after this function, so the mbuf has to be freed here as well.
    pool_cache_put(static_cast<pool_cache_of<T> *>(cache), static_cast<T *>(buffer));
    free_mbuf(m);
}

template <class T>
static bool add_block(mbuf *m, pool_cache_of<T> *cache)
{
    T *block = pool_cache_get(cache, PR_NOWAIT);
    if (!block)
        return false;
    m_extadd(m, {.buffer = block, .size = sizeof(T), .free = free_block<T>, .argument = cache});
    return true;
}

bool m_extblock(mbuf *m)
{
    return add_block(m, block_cache);
}

bool m_extlarge(mbuf *m)
{
    return add_block(m, large_cache);
}

/* Whether this was the last one that used the storage. */
static bool drop_storage(m_storage &ext)
{
    // At 1, nobody else has an mbuf to share from, so no atomic step is needed. If two holders
    // both see 2, their decrements give 1 and 0, and the one with 0 frees.
    if (ext.ext_refcnt == 1) {
        ext.ext_refcnt = 0;
        return true;
    }
    membar_release(); /* our writes are done before somebody else frees it */
    if (atomic_dec_uint_nv(&ext.ext_refcnt) != 0)
        return false;
    // The writes of the other holders must be seen before the storage is reused.
    membar_acquire();
    return true;
}

/* The mbuf embeds the description of its storage, and nobody else uses that. */
static void free_storage(mbuf *m)
{
    m_storage &ext = m->m_ext_storage;
    if (ext.ext_free)
        return ext.ext_free(m, ext.ext_buf, ext.ext_size, ext.ext_arg);
    if (m->m_flags & M_EXT_CLUSTER)
        pool_cache_put(mcl_cache, reinterpret_cast<mbuf_cluster *>(ext.ext_buf));
    else
        kern_free(ext.ext_buf);
    // This comes last, as `ext` lies inside the mbuf.
    free_mbuf(m);
}

/*
 * While others use its storage, an mbuf that embeds the description stays allocated: the last of
 * them frees it, too.
 */
static void free_with_storage(mbuf *m)
{
    mbuf *owner = m->m_ext_ref;
    KASSERT((owner->m_flags & M_EXT) != 0);
    KASSERT(MEXT_ISEMBEDDED(owner));
    KASSERT(((m->m_flags ^ owner->m_flags) & M_EXT_CLUSTER) == 0);
    check_allocated(m);
    // Say A embeds and B shares, so the count is 2. Freeing A makes it 1, and A stays allocated.
    // Freeing B then frees the storage and A here, and B below.
    if (drop_storage(owner->m_ext_storage))
        free_storage(owner);
    if (owner != m)
        free_mbuf(m);
}

mbuf *m_free(mbuf *m)
{
    mbuf *next = m->m_next;
    // The type is read before free_mbuf() makes it MT_FREE. An mbuf that stays for its sharers
    // counts as freed, too.
    mbstat_type_add(m->m_type, -1);
    if (m->m_flags & M_PKTHDR && m->m_pkthdr.tags)
        m_tag_delete_chain(m);
    if (m->m_flags & M_EXT)
        free_with_storage(m);
    else
        free_mbuf(m);
    return next;
}

mbuf *m_freem(mbuf *m)
{
    while (m)
        m = m_free(m);
    return nullptr;
}

mbuf *m_add(mbuf *m, mbuf *behind)
{
    if (!m)
        return behind;
    // A packet header in `m` keeps its old length; raising it is left to the caller.
    m_last(m)->m_next = behind;
    return m;
}

mbuf *m_last(mbuf *m)
{
    while (m->m_next)
        m = m->m_next;
    return m;
}

int m_length(const mbuf *m)
{
    // The header's length is taken without a walk, so whoever adds or removes data must keep it
    // right.
    if (m->m_flags & M_PKTHDR)
        return m->m_pkthdr.len;
    int length = 0;
    for (; m; m = m->m_next)
        length += m->m_len;
    return length;
}
