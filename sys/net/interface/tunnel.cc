/* What drivers of tunnels share. */
#include "abi/errno.h"
#include "kern/alloc/kmem.h"
#include "kern/base/printf.h"
#include "net/interface/impl.h"
#include "net/route/route.h"

/* A tunnel that leads into itself would send a packet round and round. */
int if_tunnel_check_nesting(ifnet *ifp, mbuf *m, int limit)
{
    m_tag *tag = m_tag_find(m, PACKET_TAG_TUNNEL_DEPTH);
    if (tag) {
        // The depth travels with the packet in a tag, which the first pass sets to 0. With a limit
        // of 1 the second pass makes it 1 and goes on, and the third makes it 2 and gets EIO. The
        // packet is not freed here.
        const int depth = ++*m_tag_data<std::int32_t>(tag);
        if (depth <= limit)
            return 0;
        log(LOG_NOTICE, "%s: recursively called too many times(%d)\n", ifp->if_name, depth);
        return EIO;
    }
    tag = m_tag_get(PACKET_TAG_TUNNEL_DEPTH, sizeof(std::int32_t), M_NOSLEEP);
    // Without memory for the tag the packet goes on uncounted, and the next pass tries again to
    // attach one.
    if (!tag) {
        log(LOG_DEBUG, "%s: m_tag_get() failed, recursion calls are not prevented.\n",
            ifp->if_name);
        return 0;
    }
    *m_tag_data<std::int32_t>(tag) = 0;
    m_tag_prepend(m, tag);
    return 0;
}

/* Where a tunnel's packets went last, for each CPU. */
struct tunnel_ro {
    // The lock guards the route cache and not the pointer to it, which stays the same from
    // creation to destruction.
    rtcache *tr_ro POINTEE_GUARDED_BY(tr_lock);
    kmutex *tr_lock;
};

static void tunnel_ro_create(void *copy, void *, cpu_info *)
{
    auto tro = static_cast<tunnel_ro *>(copy);
    tro->tr_ro = kmem_new<rtcache>();
    tro->tr_lock = mutex_obj_alloc(MUTEX_DEFAULT, IPL_NONE);
}

static void tunnel_ro_destroy(void *copy, void *, cpu_info *)
{
    auto tro = static_cast<tunnel_ro *>(copy);
    // This releases only what the cache holds; the object itself goes with the next call.
    rtcache_free(tro->tr_ro);
    kmem_delete(tro->tr_ro);
    mutex_obj_free(tro->tr_lock);
}

percpu *if_tunnel_alloc_ro_percpu()
{
    return percpu_create(sizeof(tunnel_ro), tunnel_ro_create, tunnel_ro_destroy, nullptr);
}

void if_tunnel_free_ro_percpu(percpu *storage)
{
    percpu_free(storage, sizeof(tunnel_ro));
}

// Empties the caches of all CPUs but keeps them for further use. Each is emptied under its lock,
// as a sender may be using it.
void if_tunnel_ro_percpu_rtcache_free(percpu *storage)
{
    percpu_foreach(
        storage,
        [](void *copy, void *, cpu_info *) {
            auto tro = static_cast<tunnel_ro *>(copy);
            mutex_guard guard(*tro->tr_lock);
            rtcache_free(tro->tr_ro);
        },
        nullptr);
}
