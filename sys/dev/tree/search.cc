/* Which entry of the configuration tables a device that was seen belongs to. */
#include "dev/switch/conf.h"
#include "dev/tree/device_impl.h"
#include "kern/entropy/rndsource.h"
#include "lib/libkern/string.h"

// A driver without a list of attributes gets the same null as one whose list lacks the name. The
// list ends with a null pointer.
const cfiattrdata *find_iattr(const cfdriver *driver, const char *name)
{
    if (driver->cd_attrs)
        for (const cfiattrdata *const *attribute = driver->cd_attrs; *attribute; attribute++)
            if (strcmp((*attribute)->ci_name, name) == 0)
                return *attribute;
    return nullptr;
}

// A null `wanted` means that the caller named no interface, and so it agrees with whatever the
// entry asks for.
bool ifattr_match(const char *wanted, const char *attribute)
{
    return !wanted || strcmp(wanted, attribute) == 0;
}

// 0 stands for no match, and so an entry whose attachment cannot be looked up is passed over like
// one whose driver declines.
int config_match(device *parent, cfdata *cf, void *aux)
{
    cfattach *attachment = config_cfattach_lookup(cf->cf_name, cf->cf_atname);
    return attachment ? attachment->ca_match(parent, cf, aux) : 0;
}

int config_probe(device *parent, cfdata *cf, void *aux)
{
    return config_match(parent, cf, aux);
}

// A null `cfp` marks an entry for the root, which no device can be the parent of. Otherwise the
// parent's driver must carry the attribute; a driver name and a unit narrow that down only if the
// entry gives them.
bool cfparent_match(device *parent, const cfparent *cfp)
{
    if (!cfp)
        return false;
    const cfdriver *driver = parent->dv_cfdriver;
    KASSERT_TEXT(driver != nullptr, "pcd != NULL");
    if (!find_iattr(driver, cfp->cfp_iattr))
        return false;
    if (!cfp->cfp_parent)
        return true;
    return strcmp(driver->cd_name, cfp->cfp_parent) == 0 &&
           (cfp->cfp_unit == DVUNIT_ANY || cfp->cfp_unit == parent->dv_unit);
}

// The entry must have passed cfparent_match() for this parent, so that the attribute is found
// here. `locators` may be null only for an attribute without locators.
int config_stdsubmatch(device *parent, cfdata *cf, const int *locators, void *aux)
{
    const cfiattrdata *ci = find_iattr(parent->dv_cfdriver, cf->cf_pspec->cfp_iattr);
    KASSERT(ci);
    KASSERT_TEXT(ci->ci_loclen == 0 || locators, "!nlocs || locs");

    for (int i = 0; i < ci->ci_loclen; i++) {
        const cflocdesc &locator = ci->ci_locdesc[i];
        // An entry left at the default takes any place. With a default of -1, a configured -1
        // accepts a child at 3, whereas a configured 2 turns it down. A locator without a default
        // string has no wildcard.
        bool wildcard = locator.cl_defaultstr && cf->cf_loc[i] == locator.cl_default;
        if (!wildcard && cf->cf_loc[i] != locators[i])
            return 0;
    }
    return config_match(parent, cf, aux);
}

/* A driver with several interfaces has to say which one the child is on. */
static void check_interface(const cfdriver *driver, const char *wanted)
{
    // Null is allowed only while there is no choice: no list, an empty one, or one with a single
    // attribute.
    if (wanted)
        KASSERT(find_iattr(driver, wanted));
    else
        KASSERT(!driver->cd_attrs || !driver->cd_attrs[0] || !driver->cd_attrs[1]);
}

cfdata *config_search(device *parent, void *aux, const cfargs *args)
{
    static constexpr cfargs defaults = {};
    if (!args)
        args = &defaults;
    if (args->submatch && args->search)
        panic("cfargs_canonicalize: submatch and search are mutually-exclusive");
    // Either function takes the place of config_match(), and its result is the priority. If the
    // driver is to be asked as well, the filter must do so itself, as config_stdsubmatch() does.
    auto filter = args->submatch ? args->submatch : args->search;
    check_interface(parent->dv_cfdriver, args->iattr);

    cfdata *best = nullptr;
    int best_priority = 0;
    for_each_cfdata([&](cfdata *cf) {
        if (!cf->cf_pspec || cf->cf_fstate == FSTATE_FOUND || cf->cf_fstate == FSTATE_DNOTFOUND ||
            cf->cf_fstate == FSTATE_DSTAR)
            return;
        if (!ifattr_match(args->iattr, cf->cf_pspec->cfp_iattr) ||
            !cfparent_match(parent, cf->cf_pspec))
            return;
        int priority =
            filter ? filter(parent, cf, args->locators, aux) : config_match(parent, cf, aux);
        // Starting from 0 leaves out all that do not match, and of equals the first stays:
        // priorities 0, 5, 5 choose the second entry.
        if (priority > best_priority) {
            best = cf;
            best_priority = priority;
        }
    });
    rnd_add_uint32(&rnd_autoconf_source, 0);
    return best;
}

cfdata *config_rootsearch(const char *name, void *aux)
{
    cfdata *best = nullptr;
    int best_priority = 0;
    // The table holds indices into `board_cfdata` and ends with a negative one. Match functions of
    // these entries get a null parent.
    for (const std::int16_t *root = cfroots; *root >= 0; root++) {
        cfdata *cf = &board_cfdata[*root];
        if (strcmp(cf->cf_name, name) != 0)
            continue;
        int priority = config_match(nullptr, cf, aux);
        if (priority > best_priority) {
            best = cf;
            best_priority = priority;
        }
    }
    return best;
}
