/*
 * Keeps the loaded models in one linked list and finds them by identifier, without regard to case.
 * Registering and removing hold the lock as writers, and adjust the number of models that want
 * credentials copied at fork together with the list. A question holds it as reader until the model
 * has answered, so the model cannot be unlisted meanwhile. The total in kauth_nsecmodels is
 * changed atomically, after the lock is released. secmodel_init sets up the lock and therefore has
 * to run first.
 */
#include "secmodel/secmodel.h"
#include "kern/auth/kauth.h"

#include "abi/errno.h"
#include "kern/alloc/kmem.h"
#include "kern/sync/rwlock.h"
#include "lib/libkern/list.h"
#include "lib/libkern/string.h"
#include "libprop/prop.h"
#include "machine/atomic.h"

struct secmodel {
    list_link<secmodel> sm_list;
    const char *sm_id;
    const char *sm_name;
    prop_dictionary *sm_behavior;
    secmodel_eval_t *sm_eval;
    secmodel_setinfo_t *sm_setinfo;
};

static constinit krwlock secmodels_lock = {};
static constinit list<secmodel, &secmodel::sm_list> secmodels;
constinit unsigned secmodel_copy_cred_on_fork = 0;

void secmodel_init()
{
    rw_init(&secmodels_lock);
    secmodel_copy_cred_on_fork = 0;
}

unsigned secmodel_nsecmodels()
{
    return kauth_nsecmodels;
}

static secmodel *secmodel_lookup(const char *identifier) REQUIRES_SHARED(secmodels_lock)
{
    KASSERT(rw_lock_held(&secmodels_lock));
    for (secmodel &sm : secmodels) {
        if (strcasecmp(sm.sm_id, identifier) == 0)
            return &sm;
    }
    return nullptr;
}

static bool copies_cred_on_fork(const secmodel *sm) REQUIRES(secmodels_lock)
{
    KASSERT(rw_write_held(&secmodels_lock));
    bool value = false;
    return sm->sm_behavior &&
           prop_dictionary_get_bool(sm->sm_behavior, "copy-cred-on-fork", &value) && value;
}

/* False: its name is taken. */
static bool enter_in_list(secmodel *sm)
{
    rw_write_guard guard(secmodels_lock);

    // Search and insertion share one hold of the write lock, so two callers with the same
    // identifier cannot both get in.
    if (secmodel_lookup(sm->sm_id))
        return false;
    secmodels.push_front(sm);
    if (copies_cred_on_fork(sm))
        secmodel_copy_cred_on_fork++;
    return true;
}

/* Null: there is none of this name. */
static secmodel *secmodel_unlist(const char *identifier)
{
    rw_write_guard guard(secmodels_lock);

    secmodel *sm = secmodel_lookup(identifier);
    if (!sm)
        return nullptr;
    secmodels.remove(sm);
    // The behaviour is read a second time here. It has to say the same as at registration, or the
    // count no longer fits the list; the test against 0 keeps the unsigned count from wrapping.
    if (copies_cred_on_fork(sm) && secmodel_copy_cred_on_fork > 0)
        secmodel_copy_cred_on_fork--;
    return sm;
}

int secmodel_register(secmodel **result, const char *identifier, const char *name,
                      prop_dictionary *behaviour, secmodel_eval_t *eval,
                      secmodel_setinfo_t *setinfo)
{
    auto sm = kmem_new<secmodel>();
    *sm = {{}, identifier, name, behaviour, eval, setinfo};

    if (!enter_in_list(sm)) {
        kmem_delete(sm);
        *result = nullptr;
        return EEXIST;
    }
    atomic_inc_uint(&kauth_nsecmodels);
    *result = sm;
    return 0;
}

int secmodel_deregister(secmodel *model)
{
    if (!model)
        return EFAULT;
    secmodel *sm = secmodel_unlist(model->sm_id);
    if (!sm)
        return ENOENT;
    atomic_dec_uint(&kauth_nsecmodels);
    kmem_delete(sm);
    return 0;
}

int secmodel_eval(const char *identifier, const char *question, void *argument, void *result)
{
    rw_read_guard guard(secmodels_lock);
    const secmodel *sm = secmodel_lookup(identifier);

    if (!sm)
        return EINVAL;
    if (!sm->sm_eval)
        return ENOENT;
    if (!result)
        return EFAULT;
    // The evaluator runs under the read lock, so it must not register or deregister a model. Its
    // ENOENT becomes -ENOENT, which a caller can tell from the ENOENT for a model without an
    // evaluator.
    return -sm->sm_eval(question, argument, result);
}

int secmodel_setinfo(const char *, void *)
{
    return EOPNOTSUPP;
}
