/* The protocol families, in the order in which they are attached. */
#include "io/socket/domain.h"

constinit domain *const all_domains[] = {
    nullptr,
};

constinit const sockaddr_printer sockaddr_printers[] = {
    {},
};
