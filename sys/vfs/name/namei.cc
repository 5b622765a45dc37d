/*
 * The walk from a path to a vnode: as far as the name cache leads, then one component by the
 * file system, and again. Between components the directory has a reference and no lock.
 */
#include "vfs/name/namei.h"
#include "abi/errno.h"
#include "kern/base/assert.h"
#include "kern/process/life/emul.h"
#include "kern/process/proc.h"
#include "kern/sync/rwlock_free.h"
#include "kern/thread/lwp.h"
#include "kern/trace/ktrace.h"
#include "lib/libkern/string.h"
#include "vfs/mount/mount.h"
#include "vfs/name/cwd.h"
#include "vfs/name/namecache.h"
#include "vfs/name/namei_impl.h"
#include "vfs/vnode/vnode_lock.h"
#include <span>

// The operation fits in the low two bits of `cn_nameiop`; the same bits of `cn_flags` have to stay
// clear. namei_init() asserts both.
static constexpr std::uint32_t OPMASK = 3;

// The lookup itself accounts for one reference, and KEEPSLEAF for a second. A count of 2 therefore
// means another user without the flag, and none with it.
bool namei_others_use(const componentname *cnp, const vnode *vp)
{
    return vrefcnt(vp) > (cnp->cn_flags & KEEPSLEAF ? 2u : 1u);
}

// The caller must set `*end`: to the end of the name, or to null to stop at a slash or the
// terminating zero. Either way it is left at the end. For "a": 5381 * 33 + 97 = 177670, plus
// 177670 >> 5 = 5552, gives 183222.
std::uint32_t namei_hash(const char *name, const char **end)
{
    std::uint32_t hash = 5381;
    if (*end)
        for (; name < *end; name++)
            hash = hash * 33 + static_cast<std::uint8_t>(*name);
    else
        for (; *name && *name != '/'; name++)
            hash = hash * 33 + static_cast<std::uint8_t>(*name);
    *end = name;
    return hash + (hash >> 5);
}

static void release_found(vnode *vp)
{
    if (vp)
        vrele(vp);
}

// Clearing the flag makes a second call harmless: from_both_roots() releases between its two
// walks, and finish_lookup() at the end.
static void release_roots(namei_state &state)
{
    if (!state.root_referenced)
        return;
    release_found(state.ndp->ni_rootdir);
    release_found(state.ndp->ni_erootdir);
    state.root_referenced = false;
}

static void namei_init(namei_state &state, nameidata *ndp)
{
    state = {};
    state.ndp = ndp;
    state.cnp = &ndp->ni_cnd;
    KASSERT(state.cnp->cn_cred);
    KASSERTMSG((state.cnp->cn_nameiop & ~OPMASK) == 0,
               "namei: nameiop contaminated with flags: %08x", unsigned(state.cnp->cn_nameiop));
    KASSERTMSG((state.cnp->cn_flags & OPMASK) == 0, "name: flags contaminated with nameiops: %08x",
               unsigned(state.cnp->cn_flags));
    // This points into the path buffer itself, not to a copy, so the buffer has to outlive the
    // lookup.
    ndp->ni_pnbuf = ndp->ni_pathbuf->pb_path;
}

static vnode *emulation_root(const nameidata *ndp, const cwdinfo *cwdi)
    REQUIRES_SHARED(cwdi->cwdi_lock)
{
    if (!(ndp->ni_cnd.cn_flags & TRYEMULROOT))
        return nullptr;
    // The caller has chosen the emulated root itself and left it in `ni_erootdir`.
    if (ndp->ni_cnd.cn_flags & EMULROOTSET)
        return ndp->ni_erootdir;
    /* Such a path asks for the true root. */
    return strncmp(ndp->ni_pnbuf, "/../", 4) == 0 ? nullptr : cwdi->cwdi_edir;
}

/*
 * Over the directories that the name cache knows: the last of them, with a reference. Null: it does
 * not know the next one.
 */
static vnode *go_ahead(namei_state &state, vnode *from)
{
    componentname *cnp = state.cnp;
    // Going up is allowed only if the lookup's root is the true one; `ni_rootdir` must therefore
    // be set before this is called.
    cache_walk walk = {from, cnp->cn_nameptr, cnp->cn_cred, state.ndp->ni_rootdir == rootvnode};
    if (cnp->cn_flags & NOCROSSMOUNT || !cache_go_ahead(&walk))
        return nullptr;
    // The name pointer moves together with the directory. If the cache gets nowhere, both stay as
    // they were and the caller goes on from `from`.
    cnp->cn_nameptr = walk.path;
    return walk.directory;
}

/* Where the file system is asked first. With references to that and to both roots. */
static vnode *choose_start(namei_state &state)
{
    nameidata *ndp = state.ndp;
    // The server's lookups start at the directory they were given, whatever the path begins with,
    // and the process's own directories and root play no part.
    if (state.for_nfsd) {
        ndp->ni_rootdir = rootvnode;
        ndp->ni_erootdir = nullptr;
        if (!rootvnode)
            return nullptr;
        vref(rootvnode);
        // This reference goes to the search directory, apart from the two that release_roots()
        // gives back.
        vref(ndp->ni_atdir);
        state.root_referenced = true;
        return ndp->ni_atdir;
    }

    cwdinfo *cwdi = curlwp->l_proc->p_cwdi;
    // Held until the references are taken, as another thread could otherwise change the
    // directories and let them go.
    rw_free_guard<RW_READER> guard(cwdi->cwdi_lock);
    const bool chrooted = cwdi->cwdi_rdir && !(state.cnp->cn_flags & NOCHROOT);
    vnode *root = chrooted ? cwdi->cwdi_rdir : rootvnode;
    vnode *emulroot = emulation_root(ndp, cwdi);
    vnode *start;
    if (ndp->ni_pnbuf[0] != '/') {
        start = ndp->ni_atdir ? ndp->ni_atdir : cwdi->cwdi_cdir;
        // A relative path starts in the same place under either root, so without an emulated root
        // there will be no second try.
        emulroot = nullptr;
    } else {
        start = emulroot ? emulroot : root;
    }
    if (!start || !root)
        return nullptr;
    vref(root);
    if (emulroot)
        vref(emulroot);
    ndp->ni_rootdir = root;
    ndp->ni_erootdir = emulroot;
    // From here on release_roots() has something to give back, also if the lookup fails later.
    state.root_referenced = true;
    /* The lock keeps the start where it is, and mostly it is left at once. */
    if (start->v_type == VDIR)
        if (vnode *further = go_ahead(state, start))
            return further;
    vref(start);
    return start;
}

static int begin_lookup(namei_state &state, search_directory &dir)
{
    nameidata *ndp = state.ndp;
    ndp->ni_loopcnt = 0;
    if (*ndp->ni_pnbuf == '\0') {
        // An empty path fails under any root, and a null root here keeps from_both_roots() from
        // trying again.
        ndp->ni_erootdir = nullptr;
        return ENOENT;
    }
    const char *first = ndp->ni_pnbuf;
    while (*first == '/')
        first++;
    // This has to come before choose_start(), which may already move the pointer over names that
    // the cache knows.
    state.cnp->cn_nameptr = first;
    dir.vp = choose_start(state);
    if (!dir.vp)
        return ENOENT;
    if (dir.vp->v_type != VDIR) {
        dir.replace(nullptr);
        return ENOTDIR;
    }
    // A name about to be deleted is not worth an entry in the cache.
    state.docache = !(state.cnp->cn_flags & NOCACHE) && state.cnp->cn_nameiop != DELETE;
    state.rdonly = state.cnp->cn_flags & RDONLY;
    return 0;
}

/* Give up everything; what failed may be there below the true root. */
static int fail_lookup(namei_state &state, search_directory &dir, vnode *found, int error,
                       bool retry = true)
{
    dir.replace(nullptr);
    release_found(found);
    // Both results have to be null after an error; finish_lookup() asserts it.
    state.ndp->ni_dvp = state.ndp->ni_vp = nullptr;
    state.attempt_retry = retry;
    return error;
}

/* EJUSTRETURN: the link leads to a root, and nothing follows. */
static int follow(namei_state &state, search_directory &dir, vnode *link)
{
    dir.unlock();
    // Steps back over the slashes behind the link's name, so that the rest of the path still
    // begins with them when it is joined to the link's target.
    state.ndp->ni_next -= state.slashes;
    if (state.never_follow)
        return EINVAL;
    if (!dir.vp)
        return ENOTDIR;
    if (int error = namei_follow(state, dir, link))
        return error;
    // With nothing left of the path, the directory the link led to is itself the result.
    return *state.cnp->cn_nameptr ? 0 : EJUSTRETURN;
}

static int one_component(namei_state &state, search_directory &dir, vnode **found)
{
    int error = lookup_parsepath(state, dir.vp);
    if (error == 0)
        error = lookup_once(state, dir, found);
    // What is mounted on a directory hides it, so the walk goes on with the root of the mounted
    // file system unless NOCROSSMOUNT asks for the covered directory.
    if (error == 0 && *found && (*found)->v_type == VDIR && (*found)->v_mountedhere &&
        !(state.cnp->cn_flags & NOCROSSMOUNT))
        error = lookup_crossmount(state, dir, found);
    return error;
}

// The step between two components, also after a link was followed. The new directory's reference
// replaces the old one's; if the cache knows nothing further, `dir` stays.
static void skip_known(namei_state &state, search_directory &dir)
{
    if (vnode *further = go_ahead(state, dir.vp))
        dir.replace(further);
}

/* All components. On success `dir` is the last one's parent, if there is one to be had. */
static int namei_walk(namei_state &state, search_directory &dir, vnode **result)
{
    componentname *cnp = state.cnp;
    if (*cnp->cn_nameptr == '\0') { /* nothing but slashes */
        // For "/" the starting directory is the result. Its reference moves over, and no parent
        // remains.
        cnp->cn_flags |= ISLASTCN;
        *result = std::exchange(dir.vp, nullptr);
        return 0;
    }
    for (;; skip_known(state, dir)) {
        KASSERT_TEXT(dir.lock == LK_NONE, "!searchdir_locked");
        vnode *found = nullptr;
        if (int error = one_component(state, dir, &found))
            return fail_lookup(state, dir, nullptr, error);
        *result = found;
        // A missing last name is a success here, with `dir` as the place where it could be
        // created.
        if (!found) {
            KASSERT_TEXT(dir.vp || (cnp->cn_flags & ISLASTCN) != 0,
                         "searchdir != NULL || (cnp->cn_flags & ISLASTCN) != 0");
            return 0;
        }
        if (found->v_type == VLNK && cnp->cn_flags & (FOLLOW | REQUIREDIR)) {
            KASSERT_TEXT(dir.vp != found, "searchdir != foundobj");
            const int error = follow(state, dir, found);
            // The link was found, so its failure is final and is not tried again below the true
            // root.
            if (error && error != EJUSTRETURN)
                return fail_lookup(state, dir, found, error, false);
            // The link was needed until its target had been read; `dir` now holds where to go on.
            vrele(found);
            if (error == 0)
                continue;
            cnp->cn_flags |= ISLASTCN;
            *result = std::exchange(dir.vp, nullptr);
            return 0;
        }
        if (found->v_type != VDIR && cnp->cn_flags & REQUIREDIR)
            return fail_lookup(state, dir, found, ENOTDIR);
        // Both `dir` and the found vnode keep their references for from_root().
        if (cnp->cn_flags & ISLASTCN)
            return 0;
        cnp->cn_nameptr = state.ndp->ni_next;
        // The found directory's reference passes to `dir`, so it must not be released here as
        // well.
        dir.replace(found);
    }
}

/* What was found is on another file system than its directory, or has none. */
static int no_parent_error(const componentname *cnp)
{
    // LOOKUP does not get here, since check_found() lets it pass. Creating over a mounted root
    // reports that the name exists; removing or renaming it reports that it is busy.
    switch (cnp->cn_nameiop) {
    case CREATE:
        return EEXIST;
    case DELETE:
    case RENAME:
        return EBUSY;
    default:
        panic("Invalid nameiop\n");
    }
}

static int check_found(namei_state &state, search_directory &dir, vnode **found)
{
    nameidata *ndp = state.ndp;
    const componentname *cnp = state.cnp;
    // Reached for instance by going up from below. The reference moves from the emulated root to
    // the true one, and the parent is dropped since it does not belong to that.
    if (*found == ndp->ni_erootdir) {
        /* Above an emulated system's root is the true one. */
        dir.replace(nullptr);
        vrele(*found);
        *found = ndp->ni_rootdir;
        vref(*found);
    }
    // Changing a name needs its parent on the same file system. With another file system mounted
    // on the directory found, the two mounts differ and DELETE gets EBUSY.
    if (cnp->cn_nameiop != LOOKUP && (!dir.vp || dir.vp->v_mount != (*found)->v_mount) &&
        !(cnp->cn_flags & NONEXCLCREATE))
        return no_parent_error(cnp);
    // CREATE passes, as the name exists already and it is up to the caller what to make of that.
    if (state.rdonly && (cnp->cn_nameiop == DELETE || cnp->cn_nameiop == RENAME))
        return EROFS;
    return 0;
}

/* After an error nothing is locked. EDEADLK: the name has to be looked up again. */
static int lock_leaf(const componentname *cnp, search_directory &dir, vnode *found, int *tries)
{
    // The leaf is its own parent for a path such as ".", and one vnode cannot be locked twice.
    // With both flags the parent's lock serves for both; with LOCKPARENT alone it is released, so
    // that the leaf comes back unlocked.
    const bool same = found == dir.vp;
    if ((cnp->cn_flags & (LOCKLEAF | LOCKPARENT)) == LOCKPARENT && same) {
        KASSERT_TEXT(dir.lock != LK_NONE, "searchdir_locked");
        dir.unlock();
    } else if (cnp->cn_flags & LOCKLEAF && (!same || !(cnp->cn_flags & LOCKPARENT))) {
        const int how = cnp->cn_flags & LOCKSHARED ? LK_SHARED : LK_EXCLUSIVE;
        // With no lock held it is fine to sleep for the leaf's.
        if (dir.lock == LK_NONE) {
            if (int error = vn_lock_unless_killed(found, how)) {
                vrele(found);
                return error;
            }
        } else if (vn_lock_below(found, how | LK_RETRY)) {
            dir.unlock();
            return vn_wait_and_release(found, tries);
        }
    }
    return 0;
}

/* One walk, below an emulated system's root if there is one. */
static int from_root(namei_state &state)
{
    nameidata *ndp = state.ndp;
    const componentname *cnp = state.cnp;
    search_directory dir = {};
    ndp->ni_vp = ndp->ni_dvp = nullptr;
    if (int error = begin_lookup(state, dir))
        return error;
    vnode *found = nullptr;
    int tries = 0, error;
    // On EDEADLK `dir` still has its reference and `cn_nameptr` still points at the last name, so
    // the next round looks up just that one. `tries` counts across the rounds.
    do {
        if ((error = namei_walk(state, dir, &found)))
            return error;
        KASSERT_TEXT((cnp->cn_flags & LOCKPARENT) == 0 || !dir.vp || dir.lock == LK_EXCLUSIVE,
                     "(cnp->cn_flags & LOCKPARENT) == 0 || searchdir == NULL || "
                     "VOP_ISLOCKED(searchdir) == LK_EXCLUSIVE");
        // The name is missing but its parent is there; `error` is 0 at this point, so this ends as
        // a success with a null `ni_vp`.
        if (!found)
            break;
        if ((error = check_found(state, dir, &found)))
            return fail_lookup(state, dir, found, error);
        error = lock_leaf(cnp, dir, found, &tries);
    } while (error == EDEADLK);
    // lock_leaf() has already released the leaf, hence the null. The name was found, so the other
    // root is not tried.
    if (error)
        return fail_lookup(state, dir, nullptr, error, false);
    // Without LOCKPARENT the caller gets a null `ni_dvp` and has no parent to release.
    if (!(cnp->cn_flags & LOCKPARENT))
        dir.replace(nullptr);
    ndp->ni_dvp = dir.vp;
    ndp->ni_vp = found;
    return 0;
}

/* Below the emulated system's root first, then where everybody looks. */
[[gnu::noinline]] static int from_both_roots(namei_state &state)
{
    nameidata *ndp = state.ndp;
    // Following links rewrites the path buffer, and the second walk needs the path as it was
    // given.
    const char *saved = pathbuf_stringcopy_get(ndp->ni_pathbuf);
    int error = from_root(state);
    // A retry takes three things: an error, an emulated root that was really used, and a failure
    // that fail_lookup() marked as worth repeating.
    if (error && ndp->ni_erootdir && state.attempt_retry) {
        state.cnp->cn_flags &= ~TRYEMULROOT;
        state.attempt_retry = false;
        strlcpy(ndp->ni_pathbuf->pb_path, saved, MAXPATHLEN);
        // The second walk takes its own references to the roots, so the first ones have to go
        // before they are overwritten.
        release_roots(state);
        error = from_root(state);
    }
    pathbuf_stringcopy_put(ndp->ni_pathbuf, saved);
    return error;
}

// The roots serve the walk alone and are released on success as well; the results keep references
// of their own.
static int finish_lookup(namei_state &state, int error)
{
    release_roots(state);
    if (error) {
        KASSERT_TEXT(!state.ndp->ni_dvp, "ndp->ni_dvp == NULL");
        KASSERT_TEXT(!state.ndp->ni_vp, "ndp->ni_vp == NULL");
    }
    return error;
}

/*
 * What most lookups need: everything is in the name cache, and only the leaf is wanted. EOPNOTSUPP:
 * the long way is left, also for what is unusual about the roots.
 */
static int from_cache(nameidata *ndp)
{
    const componentname &cn = ndp->ni_cnd;
    // These flags want a parent, a different root or a covered directory, which the short way does
    // not deliver.
    if (cn.cn_flags & (LOCKPARENT | EMULROOTSET | NOCROSSMOUNT | NOCHROOT))
        return EOPNOTSUPP;
    const char *path = ndp->ni_pathbuf->pb_path;
    cwdinfo *cwdi = curlwp->l_proc->p_cwdi;
    vnode *found;
    {
        // `start` gets no reference; this lock keeps it in place until the cache has referenced
        // the result.
        rw_free_guard<RW_READER> guard(cwdi->cwdi_lock);
        vnode *root = cwdi->cwdi_rdir ? cwdi->cwdi_rdir : rootvnode;
        vnode *start = path[0] == '/' ? root : ndp->ni_atdir ? ndp->ni_atdir : cwdi->cwdi_cdir;
        if (!start || start->v_type != VDIR || (cwdi->cwdi_edir && cn.cn_flags & TRYEMULROOT))
            return EOPNOTSUPP;
        // ENOENT is a full answer and goes to the caller; EOPNOTSUPP sends namei() the long way.
        if (int error = cache_lookup_path({start, path, cn.cn_cred, root == rootvnode},
                                          cn.cn_flags & FOLLOW, &found))
            return error;
    }
    // Taken after the guard is gone, as waiting for a vnode must not hold up threads that want to
    // change directory.
    if (cn.cn_flags & LOCKLEAF)
        if (int error =
                vn_lock_unless_killed(found, cn.cn_flags & LOCKSHARED ? LK_SHARED : LK_EXCLUSIVE)) {
            vrele(found);
            return error;
        }
    ndp->ni_vp = found;
    return 0;
}

/*
 * With the place of the emulated system's files, where they are tried first. Whether there is one
 * changes only in exec, when the process has no other thread.
 */
[[gnu::noinline]] static void trace_path(const nameidata *ndp)
{
    const proc *p = curproc();
    const char *path = ndp->ni_pathbuf->pb_path;
    // A relative path is traced as it is, since an emulated root has no influence on it.
    const bool emulated = path[0] == '/' && ndp->ni_cnd.cn_flags & TRYEMULROOT &&
                          read_unlocked(p->p_cwdi->cwdi_edir) && p->p_emul->e_path;

    if (emulated)
        ktr_namei2(p->p_emul->e_path, strlen(p->p_emul->e_path), path, strlen(path));
    else
        ktr_namei(path, strlen(path));
}

int namei(nameidata *ndp)
{
    if (ktrace_on)
        trace_path(ndp);
    // The short way sets `ni_vp` alone, so `ni_dvp` has to be null beforehand.
    ndp->ni_vp = ndp->ni_dvp = nullptr;
    if (ndp->ni_cnd.cn_nameiop == LOOKUP)
        if (int error = from_cache(ndp); error != EOPNOTSUPP)
            return error;
    namei_state state;
    namei_init(state, ndp);
    /*
     * Nearly nobody has another root to try first, and then the path need not be saved. Only exec
     * changes that, when the process has no other thread.
     */
    const std::uint32_t flags = ndp->ni_cnd.cn_flags;
    // Dropping the flag leads to the single walk below. With EMULROOTSET the root comes from the
    // caller, so the process's own says nothing.
    if (flags & TRYEMULROOT && !(flags & EMULROOTSET) &&
        !read_unlocked(curlwp->l_proc->p_cwdi->cwdi_edir))
        ndp->ni_cnd.cn_flags &= ~TRYEMULROOT;
    return finish_lookup(state, ndp->ni_cnd.cn_flags & TRYEMULROOT ? from_both_roots(state)
                                                                   : from_root(state));
}

int lookup_for_nfsd(nameidata *ndp, vnode *directory, bool never_follow)
{
    // `ni_atdir` carries the directory to choose_start(), so the caller must not have used it for
    // anything else.
    KASSERT_TEXT(!ndp->ni_atdir, "ndp->ni_atdir == NULL");
    ndp->ni_atdir = directory;
    namei_state state;
    namei_init(state, ndp);
    state.for_nfsd = true;
    // A link that would have to be followed then ends in EINVAL.
    state.never_follow = never_follow;
    return finish_lookup(state, from_root(state));
}

// Looks up one name without a walk, so it sets by hand what parsing a path would: the name's
// length, its end and the flags. A slash is refused, as there would be more than one component.
int lookup_for_nfsd_index(nameidata *ndp, vnode *directory)
{
    namei_state state;
    namei_init(state, ndp);
    componentname *cnp = state.cnp;
    KASSERT((cnp->cn_flags & LOCKPARENT) == 0);
    cnp->cn_nameptr = ndp->ni_pnbuf;
    cnp->cn_namelen = strlen(cnp->cn_nameptr);
    if (cnp->cn_namelen > KERNEL_NAME_MAX)
        return ENAMETOOLONG;
    if (strchr(cnp->cn_nameptr, '/'))
        return EINVAL;
    ndp->ni_next = cnp->cn_nameptr + cnp->cn_namelen;
    cnp->cn_flags &= ~(REQUIREDIR | ISDOTDOT);
    cnp->cn_flags |= ISLASTCN | MAKEENTRY;
    if (strcmp(cnp->cn_nameptr, "..") == 0)
        cnp->cn_flags |= ISDOTDOT;

    // Set without a reference. `root_referenced` stays false, and release_roots() is not called
    // here.
    ndp->ni_rootdir = rootvnode;
    // `dir` gives back a reference in the end, and the caller's own has to survive that.
    vref(directory);
    search_directory dir = {directory};
    vnode *found = nullptr;
    int error = lookup_once(state, dir, &found);
    if (error == 0 && found && found->v_type == VDIR && found->v_mountedhere &&
        !(cnp->cn_flags & NOCROSSMOUNT))
        error = lookup_crossmount(state, dir, &found);
    dir.replace(nullptr);
    if (error)
        return error;
    if (found && cnp->cn_flags & LOCKLEAF)
        vn_lock(found, LK_EXCLUSIVE | LK_RETRY);
    // May be null with a result of 0, if the name is missing but could be created.
    ndp->ni_vp = found;
    return 0;
}

// The caller has `dvp` locked, and it is locked again on return, even after an error. A found
// vnode comes back locked too.
int relookup(vnode *dvp, vnode **vpp, componentname *cnp, int)
{
    if (cnp->cn_namelen == 0)
        panic("relookup: null name");
    if (cnp->cn_flags & ISDOTDOT)
        panic("relookup: lookup on dot-dot");
    const bool rdonly = cnp->cn_flags & RDONLY;
    int tries = 0;
    for (;;) {
        *vpp = nullptr;
        if (int error = VOP_LOOKUP(dvp, vpp, cnp)) {
            *vpp = nullptr;
            // EJUSTRETURN says that the name is missing and may be created: a success with a null
            // `*vpp`, or EROFS if nothing may be written.
            if (error != EJUSTRETURN)
                return error;
            return rdonly ? EROFS : 0;
        }
        KASSERTMSG((*vpp)->v_type != VLNK || !(cnp->cn_flags & FOLLOW), "relookup: symlink found");
        int error = rdonly && cnp->cn_nameiop != LOOKUP ? EROFS : 0;
        // For the directory itself the lock is already held. Otherwise the lock is only tried,
        // since `dvp` is locked.
        if (error == 0 && *vpp != dvp)
            error = vn_lock_below(*vpp, LK_EXCLUSIVE);
        if (error == 0)
            return 0;
        vnode *found = std::exchange(*vpp, nullptr);
        if (error != EBUSY) {
            vrele(found);
            return error;
        }
        // Someone else has the leaf and may need `dvp` to finish, so that is released during the
        // wait. The name can change meanwhile, which is why EDEADLK leads to a new lookup.
        VOP_UNLOCK(dvp);
        error = vn_wait_and_release(found, &tries);
        vn_lock(dvp, LK_EXCLUSIVE | LK_RETRY);
        if (error != EDEADLK)
            return error;
    }
}

static int namei_simple(vnode *directory, pathbuf *path, namei_simple_flags how, vnode **vpp)
{
    // `how` is the index: bit 0 stands for TRYEMULROOT and bit 1 for FOLLOW, so 3 gives both. The
    // order must match the values of namei_simple_flags.
    static constexpr std::uint32_t flags[] = {0, TRYEMULROOT, FOLLOW, FOLLOW | TRYEMULROOT};
    if (unsigned(how) >= std::size(flags))
        panic("namei_simple_convert_flags: bogus sflags\n");
    nameidata nd(LOOKUP, flags[how], path, directory);
    if (int error = namei(&nd))
        return error;
    *vpp = nd.ni_vp;
    return 0;
}

int nameiat_simple_kernel(vnode *directory, const char *path, namei_simple_flags how, vnode **vpp)
{
    // The guard keeps the copied path for the whole lookup. If there is no copy, the answer is
    // ENOMEM and `*vpp` is left alone.
    path_guard copy(pathbuf_create(path));
    return copy ? namei_simple(directory, copy, how, vpp) : ENOMEM;
}

int namei_simple_kernel(const char *path, namei_simple_flags how, vnode **vpp)
{
    return nameiat_simple_kernel(nullptr, path, how, vpp);
}

int nameiat_simple_user(vnode *directory, user_ptr<const char> path, namei_simple_flags how,
                        vnode **vpp)
{
    // Copying from user space can fail in more than one way, so the guard's own error is passed
    // on.
    path_guard copy(path);
    return copy.error() ? copy.error() : namei_simple(directory, copy, how, vpp);
}

int namei_simple_user(user_ptr<const char> path, namei_simple_flags how, vnode **vpp)
{
    return nameiat_simple_user(nullptr, path, how, vpp);
}
