/*
 * Answers a sysctl read of an interface's link-level address: the handler finds the interface by
 * the index in the name, copies the bytes out of it and hands them to the reader, and
 * ifinit_post() hangs it into the tree.
 */
#include "kern/sysctl/sysctl.h"
#include "abi/errno.h"
#include "kern/thread/bound.h"
#include "lib/libkern/minmax.h"
#include "lib/libkern/string.h"
#include "net/interface/if.h"
#include "net/interface/link_address.h"

/* net.sdl.INDEX: an interface's address on the wire. */
static int if_sdl_sysctl(const sysctl_request *r, const sysctlnode *node)
{
    if (r->namelen != 1)
        return EINVAL;
    if (r->name[0] == CTL_QUERY)
        return sysctl_query(r, node);
    const bound_guard bound;
    psref reference;
    ifnet *ifp = if_get_byindex(r->name[0], &reference);
    if (!ifp)
        return ENODEV;

    // A copy on the stack lets the reference go before the copyout, and 255 bytes hold whatever
    // the one-byte sdl_alen can say.
    std::uint8_t address[UINT8_MAX];
    std::size_t length = 0;
    if (const sockaddr_dl *sdl = ifp->if_sadl) {
        length = sdl->sdl_alen;
        memcpy(address, CLLADDR(sdl), length);
    }
    if_put(ifp, &reference);

    // Without a buffer only the length is reported. A buffer of 4 gets the first 4 bytes of a
    // 6-byte address.
    if (r->oldp)
        length = min(length, *r->oldlenp);
    *r->oldlenp = length;
    return r->oldp && length ? sysctl_copyout(r->l, address, r->oldp, length) : 0;
}

void ifinit_post()
{
    sysctl_createv({.path = {CTL_NET, CTL_CREATE},
                    .name = "sdl",
                    .type = CTLTYPE_NODE,
                    .flags = CTLFLAG_PERMANENT,
                    .handler = if_sdl_sysctl});
}
