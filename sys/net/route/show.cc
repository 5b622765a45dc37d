/* The debugger's list of routes. */
#include "kern/base/printf.h"
#include "net/interface/if.h"
#include "net/route/route.h"

static void show_address(const char *name, const sockaddr *address)
{
    auto *bytes = reinterpret_cast<const std::uint8_t *>(address);

    db_printf("%s=", name);
    if (!address) {
        db_printf("[NULL]");
        return;
    }
    db_printf("[");
    for (int i = 0; i < address->sa_len; i++)
        db_printf("%s%d", i ? "," : "", bytes[i]);
    db_printf("]\n");
}

// Called by rt_walktree for each route. It answers 0 because anything else would end the walk
// early.
static int db_show_rtentry(rtentry *rt, void *)
{
    const ifaddr *ifa = rt->rt_ifa;

    db_printf("rtentry=%p", rt);
    db_printf(" flags=0x%x refcnt=%d use=%lld expire=%lld\n", rt->rt_flags, int(rt->rt_refcnt),
              (long long)rt->rt_use, (long long)rt->rt_rmx.rmx_expire);
    show_address(" key", rt_getkey(rt));
    show_address(" mask", rt_mask(rt));
    show_address(" gw", rt->rt_gateway);
    db_printf(" ifp=%p ", rt->rt_ifp);
    db_printf("(%s)", rt->rt_ifp ? rt->rt_ifp->if_name : "NULL");
    db_printf(" ifa=%p\n", ifa);
    // The address may be missing, and its fields can be read only if it is there.
    if (ifa) {
        show_address("  ifa_addr", ifa->ifa_addr);
        show_address("  ifa_dsta", ifa->ifa_dstaddr);
        show_address("  ifa_mask", ifa->ifa_netmask);
        db_printf("  flags=0x%x,refcnt=%d,metric=%d\n", unsigned(ifa->ifa_flags),
                  int(ifa->ifa_refcnt), ifa->ifa_metric);
    }
    db_printf(" gwroute=%p llinfo=%p\n", rt->rt_gwroute, rt->rt_llinfo);
    return 0;
}

// Lists IPv4 routes only, ignores the debugger's arguments, and takes no lock itself.
void db_show_routes(std::uint32_t, bool, std::uint32_t, const char *)
{
    rt_walktree(AF_INET, db_show_rtentry, nullptr);
}
