/* A command to an interface on its way there. */
#pragma once

#include "abi/errno.h"
#include "abi/ioctl.h"
#include "kern/thread/bound.h"
#include "net/interface/if.h"

struct if_request {
    socket *so;
    unsigned long asked; /* as the program gave it */
    unsigned long command;
    void *data; /* begins with the interface's name, in the kernel's memory */
    lwp *l;     /* null: it is the kernel's own */
};

/* Lock the interface, and ask it, and then the socket's protocol. */
int if_locked(const if_request &, ifnet *ifp) EXCLUDES(ifp->if_ioctl_lock);

/* 0, or EPERM. The interface may be null: there is none yet. */
int if_authorize(const if_request &, ifnet *);

int if_set_description(const if_request &);
int if_get_description(const if_request &);
int if_virtual_host(const if_request &); /* IFIOC_SETVH, IFIOC_GETVH */

/*
 * Find the interface, and do it if the program may. The interface cannot go meanwhile, so nobody
 * waits for a program's memory here.
 */
template <class Deed>
int with_interface(const if_request &request, Deed deed)
{
    if (!(request.command & IOC_IN) || IOCPARM_LEN(request.command) < IFNAMSIZ)
        return EINVAL;

    const bound_guard bound;
    psref reference;
    ifnet *ifp = if_get(static_cast<const char *>(request.data), &reference);
    if (!ifp)
        return ENXIO;
    int error = if_authorize(request, ifp);
    if (error == 0)
        error = deed(ifp);
    if_put(ifp, &reference);
    return error;
}
