/* Reports on interfaces that are being configured. */
#include "kern/base/assert.h"
#include "kern/print/message.h"
#include "net/interface/if.h"

// The reports below all take the name from here, so with assertions enabled a null interface is
// caught before its name is read.
static const char *name_of(const ifnet *ifp)
{
    KASSERT(ifp != NULL);
    return ifp->if_name;
}

// This function and the four after it differ only in the report kind. The name is passed as an
// argument apart from the format.
void aprint_normal_ifnet(ifnet *ifp, const char *format, ...)
{
    FORWARD(aprint_named, report_kind::normal, name_of(ifp), format);
}

void aprint_error_ifnet(ifnet *ifp, const char *format, ...)
{
    FORWARD(aprint_named, report_kind::error, name_of(ifp), format);
}

void aprint_verbose_ifnet(ifnet *ifp, const char *format, ...)
{
    FORWARD(aprint_named, report_kind::verbose, name_of(ifp), format);
}

void aprint_naive_ifnet(ifnet *ifp, const char *format, ...)
{
    FORWARD(aprint_named, report_kind::naive, name_of(ifp), format);
}

void aprint_debug_ifnet(ifnet *ifp, const char *format, ...)
{
    FORWARD(aprint_named, report_kind::debug, name_of(ifp), format);
}
