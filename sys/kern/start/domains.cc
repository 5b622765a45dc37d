/* The protocol families, in the order in which they are attached. */
#include "io/socket/domain.h"
#include "net/route/rtsock_impl.h"

constinit domain *const all_domains[] = {
    &routedomain,
    nullptr,
};

constinit const sockaddr_printer sockaddr_printers[] = {
    {},
};
