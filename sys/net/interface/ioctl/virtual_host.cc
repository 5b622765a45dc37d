/* The record of a virtual host, on its way between a program's memory and the interface. */
#include "abi/sockio.h"
#include "machine/copy.h"
#include "net/carp/carp.h"
#include "net/interface/ioctl/request.h"

int if_virtual_host(const if_request &request)
{
    carp_request copy = {.request = *static_cast<const ifreq *>(request.data), .host = {}};
    const auto record = user_ptr<void>(copy.request.ifr_data);

    if (request.command == IFIOC_SETVH) {
        if (int error = copyin(record, &copy.host, sizeof(copy.host)))
            return error;
    }
    if_request inside = request;
    inside.data = &copy;
    int error = with_interface(inside, [&](ifnet *ifp) { return if_locked(inside, ifp); });
    if (error == 0 && request.command == IFIOC_GETVH)
        error = copyout(&copy.host, record, sizeof(copy.host));
    return error;
}
