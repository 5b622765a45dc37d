/* Specific data of threads. A thread's own data is read without a lock. */
#pragma once

#include "lib/container/specificdata.h"

struct lwp;

extern "C" {
extern specificdata_domain *lwp_specificdata_domain;

void lwpinit_specificdata();
int lwp_specific_key_create(specificdata_key_t *, specificdata_dtor_t);
void lwp_specific_key_delete(specificdata_key_t);
void lwp_initspecific(lwp *);
void lwp_finispecific(lwp *);

void *lwp_getspecific(specificdata_key_t);
void lwp_setspecific(specificdata_key_t, void *data);
void *_lwp_getspecific_by_lwp(lwp *, specificdata_key_t);
void lwp_setspecific_by_lwp(lwp *, specificdata_key_t, void *data);
}
