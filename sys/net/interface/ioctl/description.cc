/* An interface's description, a text of the administrator's. */
#include "kern/alloc/kmem.h"
#include "lib/libkern/minmax.h"
#include "lib/libkern/string.h"
#include "machine/copy.h"
#include "net/interface/ioctl/request.h"
#include <utility>

/* Null: there is no text, or an empty one. */
static int copy_text_in(const ifreq *request, char **text)
{
    *text = nullptr;
    if (request->ifr_buflen > IFDESCRSIZE)
        return ENAMETOOLONG;
    if (request->ifr_buf == 0 || request->ifr_buflen == 0)
        return 0;

    *text = kmem_zalloc_array<char>(IFDESCRSIZE);
    // The last byte of the zeroed buffer is never written and ends the text. A request of exactly
    // IFDESCRSIZE bytes is accepted, but loses its last byte.
    const std::size_t length = min(std::size_t{request->ifr_buflen}, IFDESCRSIZE - 1);
    // If this fails the buffer stays in *text, and the caller must free it.
    return copyin(user_ptr<const void>(request->ifr_buf), *text, length);
}

/* Where it works, the old text is what is left to be freed. */
int if_set_description(const if_request &request)
{
    char *text;
    // The program's memory is read before any interface is looked up or locked.
    int error = copy_text_in(static_cast<const ifreq *>(request.data), &text);
    if (error == 0)
        error = with_interface(request, [&](ifnet *ifp) {
            mutex_guard guard(*ifp->if_ioctl_lock);
            std::swap(text, ifp->if_description);
            return 0;
        });
    // After a failure this is the new text, which no interface took over.
    if (text)
        kmem_free_array(text, IFDESCRSIZE);
    return error;
}

int if_get_description(const if_request &request)
{
    auto ifr = static_cast<const ifreq *>(request.data);
    char text[IFDESCRSIZE];
    int error = with_interface(request, [&](ifnet *ifp) {
        mutex_guard guard(*ifp->if_ioctl_lock);
        if (!ifp->if_description)
            return ENOMSG;
        // Copies the full size, which the setter always allocates, so that copyout() runs without
        // the lock.
        memcpy(text, ifp->if_description, sizeof(text));
        return 0;
    });
    if (error)
        return error;
    // The buffer must have room for the full IFDESCRSIZE, however short the text is.
    if (ifr->ifr_buflen < sizeof(text))
        return EINVAL;
    return copyout(text, user_ptr<void>(ifr->ifr_buf), sizeof(text));
}
