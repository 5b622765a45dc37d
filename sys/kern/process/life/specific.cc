/*
 * Attaches data under keys to processes: the wrappers hand one shared domain, and the reference
 * kept inside the process, to the general specificdata code. procinit_specificdata comes first,
 * because the others pass on the domain that it stores. A process goes through proc_initspecific
 * before its data is used, and through proc_finispecific at its end.
 */
#include "kern/process/life/specific.h"
#include "kern/base/assert.h"
#include "kern/process/proc.h"

constinit specificdata_domain *proc_specificdata_domain = nullptr;

void procinit_specificdata()
{
    proc_specificdata_domain = specificdata_domain_create();
    KASSERT(proc_specificdata_domain != NULL);
}

int proc_specific_key_create(specificdata_key_t *key, specificdata_dtor_t dtor)
{
    return specificdata_key_create(proc_specificdata_domain, key, dtor);
}

void proc_specific_key_delete(specificdata_key_t key)
{
    specificdata_key_delete(proc_specificdata_domain, key);
}

void proc_initspecific(proc *p)
{
    int error = specificdata_init(proc_specificdata_domain, &p->p_specdataref);
    KASSERT(error == 0);
}

void proc_finispecific(proc *p)
{
    specificdata_fini(proc_specificdata_domain, &p->p_specdataref);
}

void *proc_getspecific(proc *p, specificdata_key_t key)
{
    return specificdata_getspecific(proc_specificdata_domain, &p->p_specdataref, key);
}

void proc_setspecific(proc *p, specificdata_key_t key, void *data)
{
    specificdata_setspecific(proc_specificdata_domain, &p->p_specdataref, key, data);
}
