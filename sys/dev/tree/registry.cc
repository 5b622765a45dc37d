/* The drivers that the kernel has, the ways in which they attach, and their start. */
#include "abi/errno.h"
#include "dev/switch/conf.h"
#include "dev/tree/device_impl.h"
#include "dev/tree/startup.h"
#include "dev/tree/twiddle.h"
#include "kern/base/assert.h"
#include "kern/base/printf.h"
#include "kern/entropy/rndsource.h"
#include "kern/sysctl/sysctl.h"
#include "lib/libkern/string.h"

constinit list<cfdriver, &cfdriver::cd_list> allcfdrivers;
constinit tailq<cftable, &cftable::ct_list> allcftables;
constinit kmutex alldevs_lock = {};
constinit kmutex config_misc_lock = {};
constinit kcondvar config_misc_cv = {};
constinit rndsource rnd_autoconf_source = {};
constinit bool detachall = false;

static constinit bool config_initialized = false;
static constinit cftable initcftable = {};

// Takes no lock itself, nor do the functions here that change the list.
cfdriver *config_cfdriver_lookup(const char *name)
{
    for (cfdriver &driver : allcfdrivers)
        if (strcmp(driver.cd_name, name) == 0)
            return &driver;
    return nullptr;
}

static cfattach *find_attachment(const cfdriver *driver, const char *name)
{
    for (cfattach &attachment : driver->cd_attach)
        if (strcmp(attachment.ca_name, name) == 0)
            return &attachment;
    return nullptr;
}

cfattach *config_cfattach_lookup(const char *driver_name, const char *attachment)
{
    const cfdriver *driver = config_cfdriver_lookup(driver_name);
    return driver ? find_attachment(driver, attachment) : nullptr;
}

// The list of attachments is emptied here, so a driver must be attached before its attachments
// are.
int config_cfdriver_attach(cfdriver *driver)
{
    if (config_cfdriver_lookup(driver->cd_name))
        return EEXIST;
    driver->cd_attach = {};
    allcfdrivers.push_front(driver);
    return 0;
}

// Refuses with EBUSY while a unit still exists or an attachment is still listed, so attachments
// have to be detached first.
int config_cfdriver_detach(cfdriver *driver)
{
    config_free_garbage();
    {
        mutex_guard guard(alldevs_lock);
        for (int unit = 0; unit < driver->cd_ndevs; unit++)
            if (driver->cd_devs[unit])
                return EBUSY;
    }
    if (!driver->cd_attach.empty())
        return EBUSY;
    // Without units the array itself must be gone too, or it would be left behind with the driver.
    KASSERT_TEXT(driver->cd_devs == nullptr, "cd->cd_devs == NULL");
    allcfdrivers.remove(driver);
    return 0;
}

// ESRCH means that the driver is not known, EEXIST that it already has an attachment of this name.
// The same name under another driver is no conflict.
int config_cfattach_attach(const char *driver_name, cfattach *attachment)
{
    cfdriver *driver = config_cfdriver_lookup(driver_name);
    if (!driver)
        return ESRCH;
    if (find_attachment(driver, attachment->ca_name))
        return EEXIST;
    driver->cd_attach.push_front(attachment);
    return 0;
}

// Units that the driver attached in other ways do not matter; just those that came through this
// attachment make it busy.
int config_cfattach_detach(const char *driver_name, cfattach *attachment)
{
    const cfdriver *driver = config_cfdriver_lookup(driver_name);
    if (!driver)
        return ESRCH;
    config_free_garbage();
    {
        mutex_guard guard(alldevs_lock);
        for (int unit = 0; unit < driver->cd_ndevs; unit++)
            if (driver->cd_devs[unit] && driver->cd_devs[unit]->dv_cfattach == attachment)
                return EBUSY;
    }
    list<cfattach, &cfattach::ca_list>::remove(attachment);
    return 0;
}

// When `fatal` is set this does not return, and so the undo loops of the callers are not reached.
// The message is cut to 127 characters.
[[gnu::format(printf, 2, 3)]] static void complain_of_table(bool fatal, const char *format, ...)
{
    char text[128];
    va_list arguments;
    va_start(arguments, format);
    vsnprintf(text, sizeof(text), format, arguments);
    va_end(arguments);
    if (fatal)
        panic("%s", text);
    printf("%s\n", text);
}

// Applies the operation to a null-terminated table, all or nothing: at the first failure the
// drivers already done are undone in reverse, and that error is returned. `undo` may be null if
// `fatal` is set.
int frob_cfdrivervec(cfdriver *const *drivers, int (*operation)(cfdriver *),
                     int (*undo)(cfdriver *), const char *style, bool fatal)
{
    for (cfdriver *const *driver = drivers; *driver; driver++) {
        int error = operation(*driver);
        if (error == 0)
            continue;
        complain_of_table(fatal, "configure: `%s' driver %s failed: %d", (*driver)->cd_name, style,
                          error);
        // Steps back before the body runs, so the failed driver itself is not undone: if the third
        // fails, the second and then the first are.
        while (driver-- != drivers) {
            [[maybe_unused]] int e2 = undo(*driver);
            KASSERT(e2 == 0);
        }
        return error;
    }
    return 0;
}

// Works like frob_cfdrivervec, but over two levels: rows that end with a null name, each with a
// list of attachments that ends with a null pointer.
int frob_cfattachvec(const cfattachinit_entry *entries, int (*operation)(const char *, cfattach *),
                     int (*undo)(const char *, cfattach *), const char *style, bool fatal)
{
    for (const cfattachinit_entry *entry = entries; entry->cfai_name; entry++)
        for (cfattach *const *attachment = entry->cfai_list; *attachment; attachment++) {
            int error = operation(entry->cfai_name, *attachment);
            if (error == 0)
                continue;
            complain_of_table(fatal, "configure: attachment `%s' of `%s' driver %s failed: %d",
                              (*attachment)->ca_name, entry->cfai_name, style, error);
            // With rows {a, b} and {c, d} and a failure at d, this undoes c, then goes back a row
            // and undoes b and a.
            for (;;) {
                while (attachment-- != entry->cfai_list) {
                    [[maybe_unused]] int e2 = undo(entry->cfai_name, *attachment);
                    KASSERT(e2 == 0);
                }
                // Compares before it steps back: after the first row has been undone there is
                // nothing left, and the error is returned.
                if (entry-- == entries)
                    return error;
                // Runs to the null at the end of the earlier row, so that the loop above starts
                // with its last attachment.
                for (attachment = entry->cfai_list; *attachment; attachment++)
                    continue;
            }
        }
    return 0;
}

static void config_init()
{
    KASSERT(config_initialized == false);

    mutex_init(&alldevs_lock, MUTEX_DEFAULT, IPL_VM);
    mutex_init(&config_misc_lock, MUTEX_DEFAULT, IPL_NONE);
    cv_init(&config_misc_cv, "cfgmisc");
    config_twiddle_setup();

    // The undo function can be null here and below, because a failure at this stage panics.
    frob_cfdrivervec(cfdriver_list_initial, config_cfdriver_attach, nullptr, "bootstrap", true);
    // Must follow the drivers, since each attachment looks up its driver by name and a missing one
    // is fatal.
    frob_cfattachvec(cfattachinit, config_cfattach_attach, nullptr, "bootstrap", true);
    initcftable.ct_cfdata = board_cfdata;
    allcftables.push_back(&initcftable);
    rnd_attach_source(&rnd_autoconf_source, "autoconf", RND_TYPE_UNKNOWN, RND_FLAG_TAKE_TIME);
    // Set last, so that config_init_mi does not set up the locks and lists a second time.
    config_initialized = true;
}

void config_init_mi()
{
    if (!config_initialized)
        config_init();
    // Programs read and set `detachall` itself through this node; no handler stands in between.
    static constexpr sysctl_item items[] = {{
        .number = CTL_CREATE,
        .name = "detachall",
        .type = CTLTYPE_BOOL,
        .flags = CTLFLAG_READWRITE,
        .data = &detachall,
        .size = sizeof(detachall),
    }};
    sysctl_create_items(CTL_KERN, items);
}
