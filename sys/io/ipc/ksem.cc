/*
 * Implements counting semaphores as kernel objects that programs reach through a descriptor or
 * through an identifier valid in every process. Opening or initialising one reserves a descriptor,
 * makes or finds the `ksem`, and publishes a file whose `f_data` points at it and owns one
 * reference. Later calls resolve their number through `ksem_use`, which keeps the semaphore alive
 * for the call, and then work on the count under `ks_lock`. The last reference frees it, except
 * that one with a name stays listed until it is unlinked. Loading prepares locks, table and
 * listener before the system calls appear, and unloading goes the other way.
 */
#include "io/ipc/ksem.h"

#include "abi/errno.h"
#include "abi/fcntl.h"
#include "abi/semaphore.h"
#include "abi/stat.h"
#include "io/descriptor/filedesc.h"
#include "io/ipc/syscalls.h"
#include "kern/alloc/kmem.h"
#include "kern/auth/kauth.h"
#include "kern/entropy/cprng.h"
#include "kern/hook/module.h"
#include "kern/process/identity/uidinfo.h"
#include "kern/process/proc.h"
#include "kern/sync/rwlock.h"
#include "kern/syscall/module_call.h"
#include "kern/sysctl/sysctl.h"
#include "kern/thread/lwp.h"
#include "kern/time/clock/timecounter.h"
#include "lib/container/hash_table.h"
#include "lib/libkern/minmax.h"
#include "lib/libkern/string.h"
#include "machine/atomic.h"
#include "machine/copy.h"
#include "uvm/uio.h"
#include "vfs/name/cwd.h"
#include <climits>
#include <utility>

using ksem_list = list<ksem, &ksem::ks_entry>;

// The NUL counts, so the longest name has 510 characters.
static constexpr std::size_t KSEM_PATHLEN = 511;
static constexpr unsigned SEM_HASH_SIZE = 32;

/* The form of identifiers for all processes. What is below is a descriptor. */
static constexpr std::uint32_t KSEM_MARKER = 0x70000001;
// An identifier has 0x70 in its top byte and its lowest bit set; the 23 bits between are random.
// For example, 0x70000007 & 0xff000001 gives 0x70000001, so it is an identifier, while descriptor
// 5 gives 1 and is not.
static constexpr std::uint32_t KSEM_MARKER_MASK = 0xff000001;
static constexpr std::uint32_t KSEM_MARKER_MIN = 0x01000001;

static constinit int ksem_max = 128;
// Changes when a name enters or leaves `ksem_head`, so a semaphore that is unlinked but still open
// no longer counts here.
static constinit volatile unsigned nsems = 0; /* with a name */
// Counts each `ksem` from `ksem_new` to the end of `ksem_free`, with a name or without;
// `ksem_fini` relies on it to know that nothing is left.
static constinit volatile unsigned nsems_total = 0;

static constinit kmutex ksem_lock = {};
static constinit ksem_list ksem_head GUARDED_BY(ksem_lock);
static constinit krwlock ksem_pshared_lock = {};
static constinit ksem_list *ksem_pshared_hashtab = nullptr;
static constinit unsigned long ksem_pshared_hashmask = 0;

static constinit kauth_listener *ksem_listener = nullptr;
static constinit sysctllog *ksem_clog = nullptr;

static ksem *semaphore_of(const file *fp)
{
    return static_cast<ksem *>(fp->f_data);
}

static ksem_list &ksem_bucket(std::uint32_t id)
{
    // The shift drops the lowest bit, which is 1 in every identifier and would leave half of the
    // buckets empty. With 32 buckets the mask is 31, so 0x70000007 becomes 0x38000003 and falls
    // into bucket 3.
    return ksem_pshared_hashtab[id >> 1 & ksem_pshared_hashmask];
}

// The one reference it starts with is meant for the file that the caller will publish. Name and
// identifier are not set here: the rest of the code takes a null `ks_name` and a zero
// `ks_pshared_id` to mean that there is none.
static ksem *ksem_new(lwp *l, mode_t mode, unsigned value) HAS_IT_ALONE
{
    auto *ks = kmem_new<ksem>();

    mutex_init(&ks->ks_lock, MUTEX_DEFAULT, IPL_NONE);
    cv_init(&ks->ks_cv, "psem");
    ks->ks_mode = mode;
    ks->ks_value = value;
    ks->ks_ref = 1;
    ks->ks_uid = kauth_cred_geteuid(l->l_cred);
    ks->ks_gid = kauth_cred_getegid(l->l_cred);
    chgsemcnt(ks->ks_uid, 1);
    atomic_inc_uint(&nsems_total);
    return ks;
}

// Needs a semaphore that nobody can find or hold any more: its name is off `ksem_head` or was
// never there, and no reference remains except perhaps that of a caller who never published it.
static void ksem_free(ksem *ks)
{
    KASSERT(!cv_has_waiters(&ks->ks_cv));
    if (ks->ks_pshared_id != 0) {
        // Lookups walk the bucket under the read lock, so the entry must be gone from it before
        // its memory is.
        const rw_write_guard guard(ksem_pshared_lock);
        ksem_list::remove(ks);
    }
    // Charged back to the stored owner, since the thread that drops the last reference may run as
    // another user.
    chgsemcnt(ks->ks_uid, -1);
    if (ks->ks_name)
        kmem_free_array(ks->ks_name, ks->ks_namelen);
    mutex_destroy(&ks->ks_lock);
    cv_destroy(&ks->ks_cv);
    kmem_delete(ks);
    // Comes last, because a file can be closed while the module unloads: once the total is 0, no
    // thread is still using the table or its lock on behalf of a semaphore.
    atomic_dec_uint(&nsems_total);
}

static void ksem_release(ksem *ks)
{
    mutex_enter(&ks->ks_lock);
    KASSERT(ks->ks_ref > 0);
    // A name keeps the semaphore and its count alive with no files at all. If it is opened, posted
    // to 3 and closed, the next open finds 3; only after unlinking does reaching 0 references free
    // it.
    const bool last = --ks->ks_ref == 0 && (ks->ks_unlinked || !ks->ks_name);
    mutex_exit(&ks->ks_lock);
    // Freed after the mutex is left, as `ksem_free` destroys that mutex. Since the decision was
    // made under it, only one thread can see `last` as true.
    if (last)
        ksem_free(ks);
}

/* With a reference. */
static ksem *ksem_find_shared(std::uint32_t id)
{
    const rw_read_guard guard(ksem_pshared_lock);

    for (ksem &ks : ksem_bucket(id)) {
        if (ks.ks_pshared_id != id)
            continue;
        const mutex_guard semaphore_guard(ks.ks_lock);
        // `ksem_release_file` clears the creator before it drops the file's reference, so a
        // semaphore on its way to `ksem_free` is refused here and never gains a new reference.
        if (ks.ks_pshared_creator == 0)
            return nullptr;
        ks.ks_ref++;
        return &ks;
    }
    return nullptr;
}

/* The semaphore that a program means by an identifier, for a scope. Null: there is none. */
class ksem_use
{
public:
    explicit ksem_use(std::uint32_t id)
        : by_id_((id & KSEM_MARKER_MASK) == KSEM_MARKER),
          fp_(id, by_id_ ? nullptr : fd_getfile(id)),
          ks_(by_id_                            ? ksem_find_shared(id)
              : fp_ && fp_->f_type == DTYPE_SEM ? semaphore_of(fp_)
                                                : nullptr)
    {
    }
    // Only a use by identifier took a reference of its own. With a descriptor, `fp_` holds the
    // file, and the file's reference keeps the semaphore.
    ~ksem_use()
    {
        if (by_id_ && ks_)
            ksem_release(ks_);
    }
    ksem_use(const ksem_use &) = delete;
    ksem_use &operator=(const ksem_use &) = delete;

    operator ksem *() const { return ks_; }
    ksem *operator->() const { return ks_; }

    bool by_id() const { return by_id_; }
    int close() { return fp_.close(); }

private:
    // Members are initialised in the order of declaration, and `ks_` reads both `by_id_` and
    // `fp_`, so this order must stay.
    const bool by_id_;
    fd_guard fp_;
    ksem *const ks_;
};

static int ksem_listener_cb(kauth_cred *cred, std::uint64_t action, void *, void *, void *semaphore,
                            void *, void *)
{
    const auto *ks = static_cast<const ksem *>(semaphore);

    if (action != KAUTH_SYSTEM_SEMAPHORE)
        return KAUTH_RESULT_DEFER;
    // The three cases are alternatives, not a ranking as for files: an owner without 0200 still
    // gets in by 0002. A refusal only defers, which leaves the answer to other listeners.
    const bool allowed = (kauth_cred_geteuid(cred) == ks->ks_uid && (ks->ks_mode & 0200)) ||
                         (kauth_cred_groupmember(cred, ks->ks_gid) == 0 && (ks->ks_mode & 0020)) ||
                         (ks->ks_mode & 0002);
    return allowed ? KAUTH_RESULT_ALLOW : KAUTH_RESULT_DEFER;
}

static int ksem_perm(lwp *l, ksem *ks)
{
    return kauth_authorize_system(l->l_cred, KAUTH_SYSTEM_SEMAPHORE, 0, ks) ? EACCES : 0;
}

static ksem *ksem_lookup(const char *name) REQUIRES(ksem_lock)
{
    for (ksem &ks : ksem_head)
        if (strcmp(ks.ks_name, name) == 0)
            return &ks;
    return nullptr;
}

/* The semaphore of that name, with a reference; the new one if there is none. */
static int ksem_find(lwp *l, const char *name, int flags, ksem *fresh, ksem **result)
{
    // Held from the search to the insertion, so two threads that create the same name cannot both
    // insert it.
    const mutex_guard guard(ksem_lock);
    ksem *ks = ksem_lookup(name);

    if (ks) {
        const mutex_guard semaphore_guard(ks->ks_lock);
        if (flags & O_EXCL)
            return EEXIST;
        if (int error = ksem_perm(l, ks))
            return error;
        // Taken while `ksem_lock` is held, so `ksem_remove_name` cannot find 0 references and hand
        // the semaphore out for freeing in between.
        ks->ks_ref++;
        *result = ks;
        return 0;
    }
    // Without `O_CREAT` the caller has nothing to offer, and a missing name is an error.
    if (!fresh)
        return ENOENT;
    if (!uid_take_place(l->l_cred, &uidinfo::ui_semnamecnt, &nsems, ksem_max))
        return ENFILE;
    // The reference from `ksem_new` becomes the one of the caller's file, so none is added here.
    ksem_head.push_front(fresh);
    *result = fresh;
    return 0;
}

static int ksem_read_fop(file *fp, off_t *, uio *uio, kauth_cred *, int)
{
    ksem *ks = semaphore_of(fp); /* whose name never changes */

    // The offset is ignored, so each read starts at the beginning of the name. The length includes
    // the NUL, which is copied too if there is room.
    return uiomove(ks->ks_name, min(ks->ks_namelen, uio->uio_resid), uio);
}

// Shows the semaphore through file attributes: the size is the count, the links are the
// references, and a named one appears as a symbolic link. No times are kept, so all four are the
// present.
static int ksem_stat_fop(file *fp, struct stat *st)
{
    ksem *ks = semaphore_of(fp);
    timespec now;

    nanotime(&now);
    const mutex_guard guard(ks->ks_lock);
    *st = {
        .st_mode = ks->ks_mode | (ks->ks_name ? S_IFLNK : S_IFREG),
        .st_nlink = ks->ks_ref,
        .st_uid = ks->ks_uid,
        .st_gid = ks->ks_gid,
        .st_atim = now,
        .st_mtim = now,
        .st_ctim = now,
        .st_birthtim = now,
        .st_size = ks->ks_value,
        .st_blocks = ks->ks_value != 0,
        .st_blksize = 4096,
    };
    return 0;
}

/* Its identifier ends with the reference of its file: who waits by it waits for nothing now. */
static void ksem_release_file(ksem *ks)
{
    {
        // Sleepers by identifier hold a reference to the semaphore but not to the file, so the
        // file can be closed under them. They wake, find the creator 0 in `do_ksem_wait` and fail
        // with `EINVAL`; the last to leave frees the semaphore. Sleepers by descriptor hold the
        // file, so it does not close while they sleep.
        const mutex_guard guard(ks->ks_lock);
        ks->ks_pshared_creator = 0;
        if (ks->ks_pshared_id != 0)
            cv_broadcast(&ks->ks_cv);
    }
    ksem_release(ks);
}

static int ksem_close_fop(file *fp)
{
    ksem_release_file(static_cast<ksem *>(std::exchange(fp->f_data, nullptr)));
    return 0;
}

static void ksem_restart_fop(file *fp)
{
    ksem *ks = semaphore_of(fp);
    const mutex_guard guard(ks->ks_lock);

    if (ks->ks_sleepers.send_off())
        cv_broadcast(&ks->ks_cv);
}

static constexpr fileops semops = {
    .fo_name = "sem",
    .fo_read = ksem_read_fop,
    .fo_write = fbadop_write,
    .fo_ioctl = fbadop_ioctl,
    .fo_fcntl = fnullop_fcntl,
    .fo_poll = fnullop_poll,
    .fo_stat = ksem_stat_fop,
    .fo_close = ksem_close_fop,
    .fo_kqfilter = fnullop_kqfilter,
    .fo_restart = ksem_restart_fop,
};

static int ksem_allocate_file(new_file &fp)
{
    if (int error = fp.allocate())
        return error;
    // A descriptor this high could be mistaken for an identifier by `ksem_use`, so it is refused.
    return unsigned(fp.descriptor()) < KSEM_MARKER_MIN ? 0 : EMFILE;
}

// The file takes over the caller's reference. All fields are set before `publish`, since other
// threads can use the descriptor from then on.
static void ksem_publish(new_file &fp, ksem *ks)
{
    fp->f_flag = FREAD | FWRITE;
    fp->f_type = DTYPE_SEM;
    fp->f_ops = &semops;
    fp->f_data = ks;
    fp.publish();
}

/* A name that a program gave. */
class ksem_path
{
public:
    ~ksem_path() { kmem_free_array(text, KSEM_PATHLEN); }
    int get(user_ptr<const char> from) { return copyinstr(from, text, KSEM_PATHLEN, &size); }
    // "/" has size 2 with its NUL and is too short, "/a" has 3 and passes, and "/a/b" fails for
    // its second slash. Only creation asks; other calls simply do not find such a name.
    bool can_be_created() const { return size > 2 && text[0] == '/' && !strchr(text + 1, '/'); }

    char *const text = kmem_alloc_array<char>(KSEM_PATHLEN);
    std::size_t size = 0; /* with the NUL */
};

static int ksem_create(lwp *l, const ksem_path &path, mode_t mode, unsigned value, ksem **result)
{
    if (!path.can_be_created())
        return EINVAL;
    ksem *ks = ksem_new(l, mode & ~l->l_proc->p_cwdi->cwdi_cmask, value);
    ks->ks_namelen = path.size;
    ks->ks_name = kmem_alloc_array<char>(path.size);
    memcpy(ks->ks_name, path.text, path.size);
    *result = ks;
    return 0;
}

int sys__ksem_open(lwp *l, const sys__ksem_open_args *uap, register_t *)
{
    ksem_path path;
    new_file fp;
    ksem *fresh = nullptr, *ks = nullptr;

    if (int error = path.get(uap->name))
        return error;
    if (int error = ksem_allocate_file(fp))
        return error;
    // Done before any semaphore exists, so a bad pointer leaves nothing to undo.
    if (int error = copyout(fp.descriptor(), uap->idp))
        return error;
    // Made before `ksem_lock` is taken, even though the name may turn out to exist, so that
    // `ksem_find` can search and insert without allocating in between.
    if (uap->oflag & O_CREAT)
        if (int error = ksem_create(l, path, uap->mode, uap->value, &fresh))
            return error;
    const int error = ksem_find(l, path.text, uap->oflag, fresh, &ks);
    // The new one is left over if the name existed or the search failed. If two threads create
    // "/a" at once, the second gets the first one's semaphore and frees its own here.
    if (fresh && ks != fresh)
        ksem_free(fresh);
    if (!error)
        ksem_publish(fp, ks);
    return error;
}

/* The semaphore goes to the caller if nobody has it open. */
static int ksem_remove_name(lwp *l, const char *name, ksem **unused)
{
    const mutex_guard guard(ksem_lock);
    ksem *ks = ksem_lookup(name);

    if (!ks)
        return ENOENT;
    if (int error = ksem_perm(l, ks))
        return error;
    ksem_list::remove(ks);
    // The place goes back to the owner, as the caller may be another user whom the mode let in.
    uid_give_place(uid_lookup(ks->ks_uid), &uidinfo::ui_semnamecnt, &nsems);
    const mutex_guard semaphore_guard(ks->ks_lock);
    ks->ks_unlinked = true;
    // With files still open, the last `ksem_release` sees `ks_unlinked` and frees it; with none,
    // no release will come, so the caller has to.
    if (ks->ks_ref == 0)
        *unused = ks;
    return 0;
}

int sys__ksem_unlink(lwp *l, const sys__ksem_unlink_args *uap, register_t *)
{
    ksem_path path;
    ksem *unused = nullptr;

    if (int error = path.get(uap->name))
        return error;
    if (int error = ksem_remove_name(l, path.text, &unused))
        return error;
    if (unused)
        ksem_free(unused);
    return 0;
}

/* Give the semaphore an identifier for all processes. */
static void ksem_share(lwp *l, ksem *ks, int fd)
{
    // The write lock covers both the choice of a number and the insertion, so two semaphores
    // cannot end up with the same one.
    const rw_write_guard guard(ksem_pshared_lock);
    auto taken = [](std::uint32_t id) {
        for (const ksem &other : ksem_bucket(id))
            if (other.ks_pshared_id == id)
                return true;
        return false;
    };

    do
        ks->ks_pshared_id = KSEM_MARKER | (cprng_fast32() & ~KSEM_MARKER_MASK);
    while (taken(ks->ks_pshared_id));
    ks->ks_pshared_fd = fd;
    const mutex_guard semaphore_guard(ks->ks_lock);
    ks->ks_pshared_creator = l->l_proc->p_pid;
    ksem_bucket(ks->ks_pshared_id).push_front(ks);
}

int sys__ksem_init(lwp *l, const sys__ksem_init_args *uap, register_t *)
{
    std::uint32_t id;
    new_file fp;

    if (int error = copyin(uap->idp, &id))
        return error;
    if (int error = ksem_allocate_file(fp))
        return error;
    if (int(nsems) >= ksem_max)
        return ENFILE;

    // The mode can be 0 because permission is asked only when a semaphore is looked up by name.
    ksem *ks = ksem_new(l, 0, uap->value);
    // The word at `idp` serves both ways: `KSEM_PSHARED` on the way in asks for an identifier, and
    // the result goes out through the same pointer.
    if (id == KSEM_PSHARED)
        ksem_share(l, ks, fp.descriptor());
    const int error = copyout(ks->ks_pshared_id ? ks->ks_pshared_id : fp.descriptor(), uap->idp);
    if (error)
        ksem_release_file(ks);
    else
        ksem_publish(fp, ks);
    return error;
}

int sys__ksem_close(lwp *, const ksem_id_args *uap, register_t *)
{
    ksem_use ks(uap->id);

    // Only one with a name may be closed this way; the others go through `sys__ksem_destroy`.
    return ks && ks->ks_name ? ks.close() : EINVAL;
}

/* From here on nobody finds the semaphore by its identifier. Its creator's descriptor goes, too. */
static int ksem_destroy_shared(lwp *l, ksem *ks)
{
    {
        const mutex_guard guard(ks->ks_lock);
        if (ks->ks_pshared_creator != l->l_proc->p_pid)
            return EINVAL;
        if (!ks->ks_sleepers.empty())
            return EBUSY;
        // Lookups fail from here on, and a thread that already looked it up but has not slept yet
        // finds 0 in `do_ksem_wait`.
        ks->ks_pshared_creator = 0;
    }
    /* The program may have closed the descriptor itself, and opened something else. */
    fd_guard fp(ks->ks_pshared_fd);
    // The file is compared with `ks` so that an unrelated one under the same number stays open.
    // Closing may drop the file's reference, but the caller's `ksem_use` still has its own: 2 go
    // to 1 here and to 0 when the caller returns.
    return fp && fp->f_type == DTYPE_SEM && semaphore_of(fp) == ks ? fp.close() : 0;
}

int sys__ksem_destroy(lwp *l, const ksem_id_args *uap, register_t *)
{
    ksem_use ks(uap->id);

    if (!ks || ks->ks_name)
        return EINVAL;
    if (ks.by_id())
        return ksem_destroy_shared(l, ks);
    {
        const mutex_guard guard(ks->ks_lock);
        if (!ks->ks_sleepers.empty())
            return EBUSY;
    }
    return ks.close();
}

int sys__ksem_post(lwp *, const ksem_id_args *uap, register_t *)
{
    const ksem_use ks(uap->id);

    if (!ks)
        return EINVAL;
    // Declared after `ks`, so the mutex is left before `ksem_use` drops its reference, which takes
    // the same mutex and may destroy it.
    const mutex_guard guard(ks->ks_lock);
    // One more would wrap the count to 0 and lose every post so far.
    if (ks->ks_value == UINT_MAX)
        return EOVERFLOW;
    ks->ks_value++;
    cv_signal(&ks->ks_cv);
    return 0;
}

/* Without a time there is no limit. */
static int do_ksem_wait(std::uint32_t id, bool try_only, const timespec *deadline)
{
    const ksem_use ks(id);

    if (!ks)
        return EINVAL;
    const mutex_guard guard(ks->ks_lock);
    // Checked again after each wake-up, since another thread may have taken the count first. A
    // count above 0 is taken at once, whatever the deadline or the creator says.
    while (ks->ks_value == 0) {
        if (ks.by_id() && ks->ks_pshared_creator == 0)
            return EINVAL;
        if (try_only)
            return EAGAIN;
        if (int error = ks->ks_sleepers.sleep_until(&ks->ks_cv, &ks->ks_lock, deadline))
            return error;
    }
    ks->ks_value--;
    return 0;
}

int sys__ksem_wait(lwp *, const ksem_id_args *uap, register_t *)
{
    return do_ksem_wait(uap->id, false, nullptr);
}

int sys__ksem_trywait(lwp *, const ksem_id_args *uap, register_t *)
{
    return do_ksem_wait(uap->id, true, nullptr);
}

int sys__ksem_timedwait(lwp *, const sys__ksem_timedwait_args *uap, register_t *)
{
    constexpr int SECOND = 1000000000;
    timespec deadline;

    if (int error = copyin(uap->abstime, &deadline))
        return error;
    // Checked before the count is, so a malformed time fails even if there would be no wait.
    // Nanoseconds run from 0 to 999999999.
    if (deadline.tv_sec < 0 || deadline.tv_nsec < 0 || deadline.tv_nsec >= SECOND)
        return EINVAL;
    return do_ksem_wait(uap->id, false, &deadline);
}

int sys__ksem_getvalue(lwp *, const sys__ksem_getvalue_args *uap, register_t *)
{
    const ksem_use ks(uap->id);

    if (!ks)
        return EINVAL;
    return copyout(read_unlocked(ks->ks_value), uap->value); /* old as soon as it is seen */
}

// The empty entry ends the table. Loading, unloading and the way back from a refused unloading all
// use this same table.
static constexpr syscall_patch ksem_syscalls[] = {
    module_call<SYS__ksem_init, sys__ksem_init>,
    module_call<SYS__ksem_open, sys__ksem_open>,
    module_call<SYS__ksem_unlink, sys__ksem_unlink>,
    module_call<SYS__ksem_close, sys__ksem_close>,
    module_call<SYS__ksem_post, sys__ksem_post>,
    module_call<SYS__ksem_wait, sys__ksem_wait>,
    module_call<SYS__ksem_trywait, sys__ksem_trywait>,
    module_call<SYS__ksem_getvalue, sys__ksem_getvalue>,
    module_call<SYS__ksem_destroy, sys__ksem_destroy>,
    module_call<SYS__ksem_timedwait, sys__ksem_timedwait>,
    {},
};

static void ksem_create_nodes()
{
    // `semmax` can be set while semaphores exist, and `ksem_find` reads it anew for each new name.
    // `semcnt` shows only those with a name.
    static constexpr sysctl_item items[] = {
        sysctl_number<0>(CTL_CREATE, "semmax", &ksem_max),
        {.number = CTL_CREATE,
         .name = "semcnt",
         .type = CTLTYPE_INT,
         .data = const_cast<unsigned *>(&nsems)},
    };

    sysctl_create_group({.log = &ksem_clog, .path = {CTL_KERN, CTL_CREATE}, .name = "posix"},
                        items);
}

// Needs the system calls gone and no semaphore left, since closing a file would still use the
// locks and the table.
static void ksem_tear_down()
{
    sysctl_teardown(&ksem_clog);
    kauth_unlisten_scope(std::exchange(ksem_listener, nullptr));
    hashdone(ksem_pshared_hashtab, HASH_LIST, ksem_pshared_hashmask);
    rw_destroy(&ksem_pshared_lock);
    mutex_destroy(&ksem_lock);
}

static int ksem_init() REQUIRES(kernconfig)
{
    mutex_init(&ksem_lock, MUTEX_DEFAULT, IPL_NONE);
    rw_init(&ksem_pshared_lock);
    ksem_pshared_hashtab =
        hashinit<ksem_list>(SEM_HASH_SIZE, HASH_LIST, true, &ksem_pshared_hashmask);
    KASSERT(ksem_pshared_hashtab != NULL);
    ksem_listener = kauth_listen_scope("org.quarix.kauth.system", ksem_listener_cb, nullptr);
    ksem_create_nodes();

    // Last, because programs can call in as soon as it succeeds, and everything they touch must be
    // ready.
    const int error = syscall_establish(nullptr, ksem_syscalls);
    if (error)
        ksem_tear_down();
    return error;
}

static int ksem_fini() REQUIRES(kernconfig)
{
    // The calls go first, so no new semaphore can appear between the check of the total and the
    // tear-down.
    if (int error = syscall_disestablish(nullptr, ksem_syscalls))
        return error;
    if (nsems_total > 0) {
        // Files still point to semaphores and to `semops`, so the module has to stay, and its
        // calls are put back.
        const int error [[maybe_unused]] = syscall_establish(nullptr, ksem_syscalls);
        KASSERT(error == 0);
        return EBUSY;
    }
    ksem_tear_down();
    return 0;
}

static int ksem_modcmd(modcmd_t command, void *) REQUIRES(kernconfig)
{
    switch (command) {
    case MODULE_CMD_INIT:
        return ksem_init();
    case MODULE_CMD_FINI:
        return ksem_fini();
    default:
        return ENOTTY;
    }
}

constinit const modinfo ksem_modinfo = {
    .mi_version = MODULE_VERSION,
    .mi_class = MODULE_CLASS_MISC,
    .mi_modcmd = ksem_modcmd,
    .mi_name = "ksem",
    .mi_required = nullptr,
};
