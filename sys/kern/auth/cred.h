/*
 * Credentials: on whose behalf the kernel acts.
 *
 * Processes, threads, open files and queued requests share credentials and count their
 * references. One with a single reference belongs to who holds it and may be changed; a
 * shared one never changes, so it is read without a lock. Who wants another identity changes
 * a copy and puts that in place of the shared one.
 *
 * Other subsystems attach data to credentials under keys of their own. That data may change
 * at any time.
 */
#pragma once

#include "abi/types.h"
#include "abi/ucred.h"
#include "kern/base/assert.h"
#include "lib/container/specificdata.h"
#include "machine/cache_line.h"
#include <utility>

struct cwdinfo;
struct kauth_key;
struct lwp;
struct proc;
enum uio_seg : int;

inline constexpr gid_t NO_GROUP = 0xffffffff; /* in the slots behind the last group */

struct kauth_cred {
    volatile unsigned cr_refcnt;
    char cr_padding[COHERENCY_UNIT - sizeof(unsigned)]; /* counting disturbs no reader */
    uid_t cr_uid;
    uid_t cr_euid;
    uid_t cr_svuid;
    gid_t cr_gid;
    gid_t cr_egid;
    gid_t cr_svgid;
    unsigned cr_ngroups;
    gid_t cr_groups[NGROUPS];
    specificdata_reference cr_sd;
};

/* Two that stand for the kernel. They may do everything and have no identity. */
inline kauth_cred *const NOCRED = reinterpret_cast<kauth_cred *>(-1);
inline kauth_cred *const FSCRED = reinterpret_cast<kauth_cred *>(-2);

extern "C" {
extern kauth_cred *cred0; /* of process 0 */

kauth_cred *kauth_cred_alloc(); /* the superuser, in no group */
void kauth_cred_hold(kauth_cred *);
void kauth_cred_free(kauth_cred *);
kauth_cred *kauth_cred_get(); /* the current thread's; not a reference of its own */
unsigned kauth_cred_getrefcnt(const kauth_cred *);

kauth_cred *kauth_cred_dup(kauth_cred *);
kauth_cred *kauth_cred_copy(kauth_cred *); /* a copy to change, for the caller's reference */
void kauth_cred_clone(kauth_cred *from, kauth_cred *to);

uid_t kauth_cred_getuid(const kauth_cred *);
inline uid_t kauth_cred_geteuid(const kauth_cred *cred) /* asked for at every step of a path */
{
    KASSERT(cred != NULL);
    KASSERT(cred != NOCRED);
    KASSERT(cred != FSCRED);
    return cred->cr_euid;
}
uid_t kauth_cred_getsvuid(const kauth_cred *);
gid_t kauth_cred_getgid(const kauth_cred *);
gid_t kauth_cred_getegid(const kauth_cred *);
gid_t kauth_cred_getsvgid(const kauth_cred *);

void kauth_cred_setuid(kauth_cred *, uid_t);
void kauth_cred_seteuid(kauth_cred *, uid_t);
void kauth_cred_setsvuid(kauth_cred *, uid_t);
void kauth_cred_setgid(kauth_cred *, gid_t);
void kauth_cred_setegid(kauth_cred *, gid_t);
void kauth_cred_setsvgid(kauth_cred *, gid_t);

unsigned kauth_cred_ngroups(const kauth_cred *);
gid_t kauth_cred_group(const kauth_cred *, unsigned index);
int kauth_cred_ismember_gid(const kauth_cred *, gid_t, int *result); /* supplementary groups */
int kauth_cred_groupmember(const kauth_cred *, gid_t);               /* any; 0: yes, -1: no */
int kauth_cred_setgroups(kauth_cred *, const gid_t *, std::size_t count, uid_t, uio_seg);
int kauth_cred_getgroups(const kauth_cred *, gid_t *, std::size_t count, uio_seg);
/* Give the process the groups of the second, which the call uses up. EPERM. */
int kauth_proc_setgroups(lwp *, kauth_cred *);
int kauth_cred_uidmatch(const kauth_cred *, const kauth_cred *); /* real or effective */

int kauth_register_key(const char *name, kauth_key **);
int kauth_deregister_key(kauth_key *);
void *kauth_cred_getdata(kauth_cred *, kauth_key *);
void kauth_cred_setdata(kauth_cred *, kauth_key *, void *);

void kauth_proc_fork(proc *parent, proc *child);
void kauth_proc_chroot(kauth_cred *, cwdinfo *);

int kauth_uucred_to_cred(kauth_cred *, const uucred *);
void kauth_cred_to_uucred(uucred *, const kauth_cred *);
int kauth_cred_uucmp(const kauth_cred *, const uucred *); /* 0: the same user and groups */
void kauth_cred_toucred(const kauth_cred *, ucred *);
void kauth_cred_topcred(const kauth_cred *, pcred *);
}

/* Once, before the first credential. */
void kauth_cred_init();

/* Of places that all share, the last ones are the superuser's, who has to be able to help. */
inline unsigned places_for(const kauth_cred *cred, unsigned all)
{
    return kauth_cred_geteuid(cred) == 0 ? all : all - all / 16;
}

/* And no other user may have more than three quarters of what ordinary users have together. */
inline unsigned places_for_one(const kauth_cred *cred, unsigned all)
{
    return kauth_cred_geteuid(cred) == 0 ? all : places_for(cred, all) / 4 * 3;
}

/* The caller's reference to credentials, given up at the end of the scope. */
class cred_guard
{
public:
    explicit cred_guard(kauth_cred *cred) : cred_(cred) {} /* null: there is nothing to give up */
    ~cred_guard()
    {
        if (cred_)
            kauth_cred_free(cred_);
    }
    cred_guard(const cred_guard &) = delete;
    cred_guard &operator=(const cred_guard &) = delete;

    operator kauth_cred *() const { return cred_; }
    kauth_cred *keep() { return std::exchange(cred_, nullptr); } /* somebody else has it now */

private:
    kauth_cred *cred_;
};
