/* Tables, drivers and attachments that come after start-up, and go again. */
#include "abi/errno.h"
#include "dev/switch/conf.h"
#include "dev/tree/device_impl.h"
#include "dev/tree/deviter.h"
#include "kern/alloc/kmem.h"
#include "kern/base/printf.h"

/* Let the buses that the new entries may sit on look again. */
static void rescan(const cfdata *table)
{
    for (device *dev : all_devices()) {
        if (!dev->dv_cfattach->ca_rescan)
            continue;
        for (const cfdata *cf = table; cf->cf_name; cf++)
            if (cfparent_match(dev, cf->cf_pspec)) {
                dev->dv_cfattach->ca_rescan(dev, cf->cf_pspec->cfp_iattr, cf->cf_loc);
                config_deferred(dev);
            }
    }
}

int config_cfdata_attach(cfdata *cf, bool scannow)
{
    auto *table = kmem_new<cftable>();
    table->ct_cfdata = cf;
    allcftables.push_back(table);
    if (scannow)
        rescan(cf);
    return 0;
}

static bool is_in_table(const cfdata *entry, const cfdata *table)
{
    for (; table->cf_name; table++)
        if (table == entry)
            return true;
    return false;
}

int config_cfdata_detach(cfdata *cf)
{
    for (device *dev : all_devices(DEVITER_F_RW)) {
        if (!is_in_table(dev->dv_cfdata, cf))
            continue;
        if (int error = config_detach(dev, 0)) {
            aprint_error_dev(dev, "unable to detach instance\n");
            return error;
        }
    }
    for (cftable &table : allcftables)
        if (table.ct_cfdata == cf) {
            allcftables.remove(&table);
            kmem_delete(&table);
            return 0;
        }
    return EINVAL;
}

int config_init_component(cfdriver *const *drivers, const cfattachinit_entry *attachments,
                          cfdata *cf)
{
    if (int error = frob_cfdrivervec(drivers, config_cfdriver_attach, config_cfdriver_detach,
                                     "init", false))
        return error;
    int error = frob_cfattachvec(attachments, config_cfattach_attach, config_cfattach_detach,
                                 "init", false);
    if (error == 0) {
        error = config_cfdata_attach(cf, true);
        if (error == 0)
            return 0;
        frob_cfattachvec(attachments, config_cfattach_detach, nullptr, "init rollback", true);
    }
    frob_cfdrivervec(drivers, config_cfdriver_detach, nullptr, "init rollback", true);
    return error;
}

int config_fini_component(cfdriver *const *drivers, const cfattachinit_entry *attachments,
                          cfdata *cf)
{
    if (int error = config_cfdata_detach(cf))
        return error;
    int error = frob_cfattachvec(attachments, config_cfattach_detach, config_cfattach_attach,
                                 "fini", false);
    if (error == 0) {
        error = frob_cfdrivervec(drivers, config_cfdriver_detach, config_cfdriver_attach, "fini",
                                 false);
        if (error == 0)
            return 0;
        frob_cfattachvec(attachments, config_cfattach_attach, nullptr, "fini rollback", true);
    }
    if (config_cfdata_attach(cf, false) != 0)
        panic("config_cfdata fini rollback failed");
    return error;
}
