/* The protocol families, in the order in which they are attached. */
#include "compat/common/routes.h"
#include "io/socket/domain.h"
#include "io/socket/local/unpcb.h"
#include "net/ethernet/arp.h"
#include "net/interface/address/text.h"
#include "net/interface/link_address.h"
#include "net/route/rtsock_impl.h"
#include "netinet/ip/in.h"
#include "netinet/ip/in_proto.h"

constinit domain *const all_domains[] = {
    &inetdomain,  &linkdomain, &unixdomain, &arpdomain, &compat_50_routedomain,
    &routedomain, /* last: it asks the others for their routing tables */
    nullptr,
};

constinit const sockaddr_printer sockaddr_printers[] = {
    {AF_LOCAL, "unix: ", sun_print},      {AF_INET, "inet: ", sin_print},
    {AF_APPLETALK, "atalk: ", sat_print}, {AF_LINK, "link: ", sdl_print},
    {AF_INET6, "inet6: ", sin6_print},    {},
};
