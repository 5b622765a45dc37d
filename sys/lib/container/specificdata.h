/*
 * Specific data: pointers that a subsystem attaches to records it does not own, such as
 * credentials, processes or mounts, without the owner knowing what they are.
 *
 * Each kind of record is a domain, which hands out keys. A key has a destructor for the
 * data under it, called when the record goes or the key does. A record carries only a
 * reference; the room for its data comes with the first one that is set.
 *
 * Lock order: the domain's lock, then a reference's. Destructors run with the domain's lock
 * held, so they must not use the same domain.
 */
#pragma once

#include "kern/sync/mutex.h"

struct specificdata_container;
struct specificdata_domain;

using specificdata_key_t = unsigned;
using specificdata_dtor_t = void (*)(void *);

struct specificdata_reference {
    /* Null until something is set. */
    specificdata_container *specdataref_container GUARDED_BY(specdataref_lock);
    kmutex specdataref_lock;
};

extern "C" {
specificdata_domain *specificdata_domain_create();
void specificdata_domain_delete(specificdata_domain *);

/* Both return 0. */
int specificdata_key_create(specificdata_domain *, specificdata_key_t *, specificdata_dtor_t);
int specificdata_init(specificdata_domain *, specificdata_reference *);

void specificdata_key_delete(specificdata_domain *, specificdata_key_t);
void specificdata_fini(specificdata_domain *, specificdata_reference *);

void *specificdata_getspecific(specificdata_domain *, specificdata_reference *, specificdata_key_t);
void specificdata_setspecific(specificdata_domain *, specificdata_reference *, specificdata_key_t,
                              void *data);

/* For a reference that only the caller changes. */
void *specificdata_getspecific_unlocked(specificdata_domain *, specificdata_reference *,
                                        specificdata_key_t);
}
