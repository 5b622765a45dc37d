/*
 * Ties the general store of specific data to threads: each function passes on the one domain of
 * threads, together with the reference kept in the thread. lwpinit_specificdata() has to run
 * first, since the others use the domain it creates. The forms that take no thread work on curlwp.
 */
#include "kern/thread/specific.h"

#include "kern/base/assert.h"
#include "kern/thread/lwp.h"

constinit specificdata_domain *lwp_specificdata_domain = nullptr;

void lwpinit_specificdata()
{
    lwp_specificdata_domain = specificdata_domain_create();
    KASSERT(lwp_specificdata_domain != NULL);
}

int lwp_specific_key_create(specificdata_key_t *key, specificdata_dtor_t dtor)
{
    return specificdata_key_create(lwp_specificdata_domain, key, dtor);
}

void lwp_specific_key_delete(specificdata_key_t key)
{
    specificdata_key_delete(lwp_specificdata_domain, key);
}

void lwp_initspecific(lwp *l)
{
    // There is no way to report a failure to the caller, so success is asserted.
    int error = specificdata_init(lwp_specificdata_domain, &l->l_specdataref);
    KASSERT(error == 0);
}

void lwp_finispecific(lwp *l)
{
    specificdata_fini(lwp_specificdata_domain, &l->l_specdataref);
}

void *lwp_getspecific(specificdata_key_t key)
{
    return _lwp_getspecific_by_lwp(curlwp, key);
}

void lwp_setspecific(specificdata_key_t key, void *data)
{
    lwp_setspecific_by_lwp(curlwp, key, data);
}

void *_lwp_getspecific_by_lwp(lwp *l, specificdata_key_t key)
{
    return specificdata_getspecific_unlocked(lwp_specificdata_domain, &l->l_specdataref, key);
}

void lwp_setspecific_by_lwp(lwp *l, specificdata_key_t key, void *data)
{
    specificdata_setspecific(lwp_specificdata_domain, &l->l_specdataref, key, data);
}
