/*
 * Checks against the live root directory that the name cache forgets a name once its entry is
 * taken out, and that it answers a caller according to the mode remembered for the directory. The
 * helpers turn the cache's replies into one of three answers and drop the references they get, so
 * the tests can string calls together freely. Both tests put entries into the real cache and take
 * them out again before they end.
 */
#include "vfs/name/namecache.h"

#include "kern/auth/cred.h"
#include "kern/auth/kauth.h"
#include "kern/test/ktest.h"
#include "kern/thread/lwp.h"
#include "lib/libkern/string.h"
#include "vfs/mount/mount.h"
#include "vfs/name/namei.h"
#include "vfs/vnode/vnode.h"
#include <initializer_list>

enum answer { UNKNOWN, NO_SUCH_NAME, FOUND };

// A false return means the cache cannot tell; true with a null vnode means the name is known to be
// missing. A vnode that is found comes with a reference, dropped here.
static answer ask(const char *name, std::uint32_t operation = LOOKUP)
{
    vnode *vp = nullptr;
    if (!cache_lookup(rootvnode, name, strlen(name), operation, ISLASTCN | MAKEENTRY, nullptr, &vp))
        return UNKNOWN;
    if (!vp)
        return NO_SUCH_NAME;
    vrele(vp);
    return FOUND;
}

static void enter(const char *name, vnode *vp)
{
    cache_enter(rootvnode, vp, name, strlen(name), MAKEENTRY);
}

// A null `expected` checks that there was no entry left to take out.
static void withdraw(const char *name, const vnode *expected)
{
    vnode *vp = cache_withdraw(rootvnode, name, strlen(name));
    KCHECK_EQ(vp, expected);
    if (vp)
        vrele(vp);
}

// 58 characters against the 41 of NAMECACHE_SHORT, so both kinds of entry are tried.
static constexpr char LONG_NAME[] = "a name that is too long for the usual entries of the cache";

/* Neither there nor known to be missing, whatever comes into its place. */
KTEST(nothing_is_known_of_a_name_that_went)
{
    vnode *vp;
    KREQUIRE(namei_simple_kernel("/dev", NSM_FOLLOW_NOEMULROOT, &vp) == 0);
    for (const char *name : {"gone", LONG_NAME})
        for (const char *next : {"gone", "next", LONG_NAME}) {
            enter(name, vp);
            KCHECK_EQ(ask(name), FOUND);
            withdraw(name, vp);
            KCHECK_EQ(ask(name), UNKNOWN);
            withdraw(name, nullptr);

            // If `next` is the same name, the old one is now known to be missing; otherwise it has
            // to stay unknown.
            enter(next, nullptr);
            KCHECK_EQ(ask(next), NO_SUCH_NAME);
            KCHECK_EQ(ask(name), strcmp(name, next) == 0 ? NO_SUCH_NAME : UNKNOWN);
            // Asking in order to create drops the negative entry, so the plain lookup after it
            // knows nothing either.
            KCHECK_EQ(ask(next, CREATE), UNKNOWN);
            KCHECK_EQ(ask(next), UNKNOWN);
        }

    /* Two names that went, and the second's entry is thrown away. */
    enter("first", vp);
    enter("second", vp);
    withdraw("first", vp);
    withdraw("second", vp);
    KCHECK_EQ(ask("first"), UNKNOWN);
    cache_purge1(rootvnode, nullptr, 0, PURGE_CHILDREN);
    enter("third", vp);
    KCHECK_EQ(ask("third"), FOUND);
    KCHECK_EQ(ask("second"), UNKNOWN);
    withdraw("third", vp);

    /* Nor does the vnode lead back to it. */
    cache_purge1(vp, nullptr, 0, PURGE_PARENTS);
    // The purge before this leaves no other entry that could lead from the vnode to a parent.
    enter("gone", vp);
    withdraw("gone", vp);
    vnode *above = nullptr;
    KCHECK_EQ(cache_revlookup(vp, &above, nullptr, nullptr, false, 0), -1);
    KCHECK_EQ(above, nullptr);
    vrele(vp);
}

static int deny(kauth_cred *, std::uint64_t, void *, void *, void *, void *, void *)
{
    return KAUTH_RESULT_DENY;
}

/* As the cache remembers the root directory, and whatever the file system would say. */
static bool finds(kauth_cred *cred, mode_t mode)
{
    vnode *vp;
    krwlock *lock = nullptr;
    cache_enter_id(rootvnode, mode, 0, 0, true);
    if (!cache_lookup_linked(rootvnode, "there", 5, &vp, &lock, cred))
        return false;
    // The vnode has no reference of its own, so releasing the lock is all there is to undo.
    rw_exit(lock);
    return true;
}

KTEST(names_are_for_those_who_may_search_the_directory)
{
    mount *mp = rootvnode->v_mount;
    kauth_cred *user = kauth_cred_alloc();
    kauth_cred_seteuid(user, 1000);
    kauth_cred_setegid(user, 1000);
    mutex_enter(mp->mnt_updating);
    const std::uint32_t flags = mp->mnt_iflag;
    mp->mnt_iflag = flags | IMNT_NCLOOKUP;
    enter("there", rootvnode);

    // User and group 1000 are neither owner nor group of 0:0, so the last digit decides: 5 has the
    // search bit, 4 has not.
    KCHECK(finds(user, 0755));
    KCHECK(!finds(user, 0754));
    KCHECK(finds(curlwp->l_cred, 0));
    kauth_listener *listener = kauth_listen_scope("org.quarix.kauth.vnode", deny, nullptr);
    // The same mode that passed above now fails, because the listener refuses.
    KCHECK(!finds(user, 0755));
    kauth_unlisten_scope(listener);

    withdraw("there", rootvnode);
    cache_enter_id(rootvnode, 0, 0, 0, false);
    mp->mnt_iflag = flags;
    mutex_exit(mp->mnt_updating);
    kauth_cred_free(user);
}
