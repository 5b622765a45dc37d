/*
 * An interface's description, a text of the administrator's. The interface's lock is not held while
 * a program's memory is waited for.
 */
#include "abi/errno.h"
#include "kern/alloc/kmem.h"
#include "lib/libkern/minmax.h"
#include "lib/libkern/string.h"
#include "machine/copy.h"
#include "net/interface/impl.h"
#include <utility>

/* No text, or an empty one: there is no description any more. */
int if_set_description(ifnet *ifp, const ifreq *request)
{
    if (request->ifr_buflen > IFDESCRSIZE)
        return ENAMETOOLONG;

    char *text = nullptr;
    if (request->ifr_buf != 0 && request->ifr_buflen != 0) {
        text = kmem_zalloc_array<char>(IFDESCRSIZE);
        const std::size_t length = min(std::size_t{request->ifr_buflen}, IFDESCRSIZE - 1);
        if (int error = copyin(user_ptr<const void>(request->ifr_buf), text, length)) {
            kmem_free_array(text, IFDESCRSIZE);
            return error;
        }
    }
    {
        mutex_guard guard(*ifp->if_ioctl_lock);
        std::swap(text, ifp->if_description);
    }
    if (text)
        kmem_free_array(text, IFDESCRSIZE);
    return 0;
}

int if_get_description(const ifnet *ifp, const ifreq *request)
{
    char text[IFDESCRSIZE];
    {
        mutex_guard guard(*ifp->if_ioctl_lock);
        if (!ifp->if_description)
            return ENOMSG;
        memcpy(text, ifp->if_description, sizeof(text));
    }
    if (request->ifr_buflen < sizeof(text))
        return EINVAL;
    return copyout(text, user_ptr<void>(request->ifr_buf), sizeof(text));
}
