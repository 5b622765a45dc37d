/* Credentials: their life, and the numbers in them. */
#include "kern/alloc/kmem.h"
#include "kern/alloc/pool.h"
#include "kern/auth/cred_check.h"
#include "kern/auth/kauth.h"
#include "kern/process/proc.h"
#include "kern/thread/head.h"
#include "lib/libkern/string.h"
#include "machine/atomic.h"

// What a subsystem holds to reach its data. Only the pointer to the name is kept, so the string
// has to live as long as the key.
struct kauth_key {
    const char *ks_name;
    specificdata_key_t ks_key;
};

constinit kauth_cred *cred0 = nullptr;
static constinit pool_cache_of<kauth_cred> *cred_cache = nullptr;
static constinit specificdata_domain *kauth_domain = nullptr;

// Credentials need both the cache and the domain, and keys need the domain. The alignment matters
// for the padding in kauth_cred: the count has a cache line to itself only if the object starts on
// one.
void kauth_cred_init()
{
    cred_cache = pool_cache_init<kauth_cred>({.name = "kcredpl", .align = coherency_unit});
    kauth_domain = specificdata_domain_create();
}

// May sleep for memory. An object from the cache can hold old contents, so each field that is read
// later is set here. The hook comes last, when listeners find a complete credential to which they
// can attach data.
kauth_cred *kauth_cred_alloc()
{
    kauth_cred *cred = pool_cache_get(cred_cache, PR_WAITOK);

    cred->cr_refcnt = 1;
    cred->cr_uid = cred->cr_euid = cred->cr_svuid = 0;
    cred->cr_gid = cred->cr_egid = cred->cr_svgid = 0;
    cred->cr_ngroups = 0;
    for (gid_t &group : cred->cr_groups)
        group = NO_GROUP;
    specificdata_init(kauth_domain, &cred->cr_sd);
    kauth_cred_hook(cred, KAUTH_CRED_INIT, nullptr, nullptr);
    return cred;
}

// The caller must be sure that the credential stays alive during the call, usually by a reference
// already held. A count that has reached 0 cannot be raised again.
void kauth_cred_hold(kauth_cred *cred)
{
    CHECK_CRED(cred);
    KASSERT(cred->cr_refcnt > 0);
    atomic_inc_uint(&cred->cr_refcnt);
}

static void cred_destroy(kauth_cred *cred)
{
    // Pairs with the release barrier in kauth_cred_free: what other holders did before they let go
    // is visible before the credential is taken apart. The hook runs before specificdata_fini so
    // that listeners can still find their data.
    membar_acquire();
    kauth_cred_hook(cred, KAUTH_CRED_FREE, nullptr, nullptr);
    specificdata_fini(kauth_domain, &cred->cr_sd);
    pool_cache_put(cred_cache, cred);
}

void kauth_cred_free(kauth_cred *cred)
{
    CHECK_CRED(cred);
    KASSERT(cred->cr_refcnt > 0);
    membar_release();
    if (atomic_dec_uint_nv(&cred->cr_refcnt) == 0)
        cred_destroy(cred);
}

kauth_cred *kauth_cred_get()
{
    return cred_of(curlwp);
}

unsigned kauth_cred_getrefcnt(const kauth_cred *cred)
{
    CHECK_CRED(cred);
    return cred->cr_refcnt;
}

// Copies the identity, and the groups only if asked. The count stays that of each object, and
// attached data is left to the listeners, who learn of both credentials through the hook.
static void cred_clone(kauth_cred *from, kauth_cred *to, bool groups)
{
    CHECK_CRED(from);
    CHECK_CRED(to);
    KASSERT(from->cr_refcnt > 0);

    to->cr_uid = from->cr_uid;
    to->cr_euid = from->cr_euid;
    to->cr_svuid = from->cr_svuid;
    to->cr_gid = from->cr_gid;
    to->cr_egid = from->cr_egid;
    to->cr_svgid = from->cr_svgid;
    if (groups) {
        to->cr_ngroups = from->cr_ngroups;
        // The whole array is copied, so the NO_GROUP slots behind the last group come along.
        memcpy(to->cr_groups, from->cr_groups, sizeof(to->cr_groups));
    }
    kauth_cred_hook(from, KAUTH_CRED_COPY, to, nullptr);
}

void kauth_cred_clone(kauth_cred *from, kauth_cred *to)
{
    cred_clone(from, to, true);
}

kauth_cred *kauth_cred_dup(kauth_cred *cred)
{
    CHECK_CRED(cred);
    kauth_cred *copy = kauth_cred_alloc();
    cred_clone(cred, copy, true);
    return copy;
}

kauth_cred *kauth_cred_copy(kauth_cred *cred)
{
    CHECK_CRED(cred);
    // A count of 1 is the caller's own reference, so nobody else can be reading the credential and
    // it may be changed in place.
    if (cred->cr_refcnt == 1)
        return cred;
    kauth_cred *copy = kauth_cred_dup(cred);
    // Given up only after copying, since the other holders may have let go meanwhile and this may
    // be the last reference.
    kauth_cred_free(cred);
    return copy;
}

// changed arrives with the new groups and receives the identity of the process here, hence the
// false. The first credential given to proc_crmod_leave stays with the process and the second is
// given up, so a refusal and a success pass them in opposite order.
int kauth_proc_setgroups(lwp *l, kauth_cred *changed)
{
    proc_crmod_enter();
    kauth_cred *cred = proc_of(l)->p_cred;
    cred_clone(cred, changed, false);
    if (int error = kauth_authorize_process(cred, KAUTH_PROCESS_SETID, proc_of(l))) {
        proc_crmod_leave(cred, changed, false);
        return error;
    }
    proc_crmod_leave(changed, cred, true);
    return 0;
}

void kauth_proc_fork(proc *parent, proc *child)
{
    // Under the lock p_cred cannot be replaced, and its reference dropped, between reading it and
    // holding it. The hook runs after the lock is released; the child's reference keeps cred
    // alive.
    mutex_enter(parent->p_lock);
    kauth_cred *cred = parent->p_cred;
    kauth_cred_hold(cred);
    child->p_cred = cred;
    mutex_exit(parent->p_lock);
    kauth_cred_hook(cred, KAUTH_CRED_FORK, parent, child);
}

void kauth_proc_chroot(kauth_cred *cred, cwdinfo *cwdi)
{
    kauth_cred_hook(cred, KAUTH_CRED_CHROOT, cwdi, nullptr);
}

/* clang-format off */
uid_t kauth_cred_getuid(const kauth_cred *cred) { CHECK_CRED(cred); return cred->cr_uid; }
uid_t kauth_cred_getsvuid(const kauth_cred *cred) { CHECK_CRED(cred); return cred->cr_svuid; }
gid_t kauth_cred_getgid(const kauth_cred *cred) { CHECK_CRED(cred); return cred->cr_gid; }
gid_t kauth_cred_getegid(const kauth_cred *cred) { CHECK_CRED(cred); return cred->cr_egid; }
gid_t kauth_cred_getsvgid(const kauth_cred *cred) { CHECK_CRED(cred); return cred->cr_svgid; }

// The setters insist on a count of 1, because others read a shared credential without a lock.
// kauth_cred_copy yields one that passes.
void kauth_cred_setuid(kauth_cred *cred, uid_t uid) { CHECK_PRIVATE(cred); cred->cr_uid = uid; }
void kauth_cred_seteuid(kauth_cred *cred, uid_t uid) { CHECK_PRIVATE(cred); cred->cr_euid = uid; }
void kauth_cred_setsvuid(kauth_cred *cred, uid_t uid) { CHECK_PRIVATE(cred); cred->cr_svuid = uid; }
void kauth_cred_setgid(kauth_cred *cred, gid_t gid) { CHECK_PRIVATE(cred); cred->cr_gid = gid; }
void kauth_cred_setegid(kauth_cred *cred, gid_t gid) { CHECK_PRIVATE(cred); cred->cr_egid = gid; }
void kauth_cred_setsvgid(kauth_cred *cred, gid_t gid) { CHECK_PRIVATE(cred); cred->cr_svgid = gid; }
/* clang-format on */

int kauth_cred_uidmatch(const kauth_cred *cred1, const kauth_cred *cred2)
{
    CHECK_CRED(cred1);
    CHECK_CRED(cred2);
    // Saved ids do not count. Real 1 and effective 2 match real 3 and effective 1, through the
    // first's real and the second's effective id.
    return cred1->cr_uid == cred2->cr_uid || cred1->cr_uid == cred2->cr_euid ||
           cred1->cr_euid == cred2->cr_uid || cred1->cr_euid == cred2->cr_euid;
}

int kauth_register_key(const char *name, kauth_key **result)
{
    KASSERT(result != NULL);

    specificdata_key_t number;
    // The number comes first, so a failure leaves nothing to undo and *result untouched. The key
    // has no destructor; owners of attached data can release it when KAUTH_CRED_FREE is announced.
    if (int error = specificdata_key_create(kauth_domain, &number, nullptr))
        return error;
    auto key = kmem_new<kauth_key>();
    *key = {name, number};
    *result = key;
    return 0;
}

int kauth_deregister_key(kauth_key *key)
{
    KASSERT(key != NULL);
    specificdata_key_delete(kauth_domain, key->ks_key);
    kmem_delete(key);
    return 0;
}

void *kauth_cred_getdata(kauth_cred *cred, kauth_key *key)
{
    CHECK_CRED(cred);
    KASSERT(key != NULL);
    return specificdata_getspecific(kauth_domain, &cred->cr_sd, key->ks_key);
}

void kauth_cred_setdata(kauth_cred *cred, kauth_key *key, void *data)
{
    // Not CHECK_PRIVATE: attached data may be replaced on a shared credential too.
    CHECK_CRED(cred);
    KASSERT(key != NULL);
    specificdata_setspecific(kauth_domain, &cred->cr_sd, key->ks_key, data);
}
