/* The protocol families, in the order in which they are attached. */
#include "io/socket/domain.h"
#include "io/socket/local/unpcb.h"
#include "net/route/rtsock_impl.h"
#include "netinet/ip/in_proto.h"

constinit domain *const all_domains[] = {
    &inetdomain,
    &unixdomain,
    &routedomain, /* last: it asks the others for their routing tables */
    nullptr,
};

constinit const sockaddr_printer sockaddr_printers[] = {
    {},
};
