/* The protocol families, in the order in which they are attached. */
#include "io/socket/domain.h"
#include "io/socket/local/unpcb.h"

constinit domain *const all_domains[] = {
    &unixdomain,
    nullptr,
};

constinit const sockaddr_printer sockaddr_printers[] = {
    {AF_LOCAL, "unix: ", sun_print},
    {},
};
