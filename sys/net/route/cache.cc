#include "abi/errno.h"
#include "io/mbuf/mbuf.h"
#include "kern/alloc/kmem.h"
#include "kern/base/assert.h"
#include "kern/sync/percpu.h"
#include "machine/ipl.h"
#include "net/route/route_impl.h"

constinit std::uint64_t rtcache_generation = 0;

static void check_cache(const rtcache *ro)
{
    KASSERT_TEXT(ro->ro_sa || !ro->_ro_rt, "ro->ro_sa != NULL || ro->_ro_rt == NULL");
}

rtentry *rtcache_validate(const rtcache *ro)
{
    spl_guard softnet(IPL_SOFTNET);
    rtentry *rt = ro->_ro_rt;

    check_cache(ro);
    /* An entry of an older generation may be gone: it is not looked at. */
    if (!rt || ro->ro_generation != rtcache_generation || !(rt->rt_flags & RTF_UP))
        return nullptr;
    rt_ref(rt);
    return rt;
}

rtentry *rtcache_update(rtcache *ro, int report)
{
    check_cache(ro);
    ro->_ro_rt = nullptr;
    if (!ro->ro_sa)
        return nullptr;

    spl_guard softnet(IPL_SOFTNET);
    rtentry *rt = rtalloc1(ro->ro_sa, report);
    if (rt) {
        ro->_ro_rt = rt;
        ro->ro_generation = rtcache_generation;
    }
    return rt;
}

void rtcache_unref(rtentry *rt, rtcache *)
{
    if (rt)
        rt_unref(rt);
}

void rtcache_free(rtcache *ro)
{
    check_cache(ro);
    ro->_ro_rt = nullptr;
    sockaddr_free(ro->ro_sa);
    ro->ro_sa = nullptr;
}

int rtcache_setdst(rtcache *ro, const sockaddr *destination)
{
    KASSERT_TEXT(destination, "sa != NULL");
    check_cache(ro);
    ro->_ro_rt = nullptr;
    if (ro->ro_sa && ro->ro_sa->sa_family == destination->sa_family &&
        ro->ro_sa->sa_len >= destination->sa_len) {
        sockaddr_copy(ro->ro_sa, ro->ro_sa->sa_len, destination);
        return 0;
    }
    sockaddr_free(ro->ro_sa);
    ro->ro_sa = sockaddr_dup(destination, M_NOSLEEP);
    return ro->ro_sa ? 0 : ENOMEM;
}

void rtcache_copy(rtcache *new_ro, const rtcache *old_ro)
{
    KASSERT(new_ro != old_ro);
    rtentry *rt = rtcache_validate(old_ro);
    if (old_ro->ro_sa && rtcache_setdst(new_ro, old_ro->ro_sa) == 0) {
        new_ro->_ro_rt = rt;
        new_ro->ro_generation = rtcache_generation;
    }
    rtcache_unref(rt, new_ro);
}

rtentry *rtcache_lookup2(rtcache *ro, const sockaddr *destination, int report, int *hit)
{
    bool same = ro->ro_sa && sockaddr_cmp(ro->ro_sa, destination) == 0;
    rtentry *rt = same ? rtcache_validate(ro) : nullptr;

    if (hit)
        *hit = rt != nullptr;
    if (rt)
        return rt;
    if (!same && rtcache_setdst(ro, destination) != 0)
        return nullptr;
    return rtcache_update(ro, report);
}

static void create_cache(void *slot, void *, cpu_info *)
{
    *static_cast<rtcache **>(slot) = kmem_new<rtcache>();
}

/* The slots hold pointers: they may move while somebody who uses a cache sleeps. */
percpu *rtcache_percpu_alloc()
{
    return percpu_create(sizeof(rtcache *), create_cache, nullptr, nullptr);
}

rtcache *rtcache_percpu_get(percpu *caches)
{
    rtcache *ro = *static_cast<rtcache **>(percpu_getref(caches));

    percpu_putref(caches);
    return ro;
}
