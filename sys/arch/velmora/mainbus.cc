/* The root of the device tree, which knows by heart what hangs on it. */
#include "arch/velmora/mainbus.h"
#include "dev/tree/autoconf.h"
#include "kern/base/printf.h"
#include "lib/libkern/string.h"
#include <initializer_list>

static constinit bool mainbus_found = false;

static int mainbus_match(device *, cfdata *, void *)
{
    return !mainbus_found;
}

static int mainbus_print(void *, const char *)
{
    return QUIET;
}

/* The processor before the watchdog, whose period it gives, and that before the other devices. */
static void mainbus_attach(device *, device *self, void *)
{
    mainbus_found = true;
    aprint_normal("\n");
    for (const char *name : {"cpu", "wdog", "arbus"}) {
        mainbus_attach_args args = {name};
        const cfargs by_name = {.submatch = [](device *parent, cfdata *cf, const int *, void *aux) {
            const char *wanted = static_cast<mainbus_attach_args *>(aux)->ma_name;
            return strcmp(cf->cf_name, wanted) == 0 ? config_match(parent, cf, aux) : 0;
        }};
        config_found(self, &args, mainbus_print, &by_name);
    }
}

constinit cfattach mainbus_ca = {
    .ca_name = "mainbus",
    .ca_flags = DVF_PRIV_ALLOC,
    .ca_match = mainbus_match,
    .ca_attach = mainbus_attach,
};
