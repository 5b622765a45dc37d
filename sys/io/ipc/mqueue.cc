/* The names of message queues, and queues as open files. How messages pass is in message.cc. */
#include "io/ipc/mqueue.h"

#include "abi/errno.h"
#include "abi/fcntl.h"
#include "abi/ioctl.h"
#include "abi/stat.h"
#include "io/descriptor/filedesc.h"
#include "io/descriptor/syscalls.h"
#include "io/ipc/syscalls.h"
#include "kern/alloc/kmem.h"
#include "kern/alloc/pool.h"
#include "kern/auth/kauth.h"
#include "kern/base/system.h"
#include "kern/hook/hooks.h"
#include "kern/hook/module.h"
#include "kern/process/identity/uidinfo.h"
#include "kern/process/life/specific.h"
#include "kern/process/proc.h"
#include "kern/syscall/module_call.h"
#include "kern/sysctl/functions.h"
#include "kern/sysctl/sysctl.h"
#include "kern/thread/lwp.h"
#include "kern/time/clock/timecounter.h"
#include "lib/libkern/minmax.h"
#include "lib/libkern/string.h"
#include "machine/atomic.h"
#include "machine/copy.h"
#include "vfs/file/access.h"
#include "vfs/name/cwd.h"
#include "vfs/vnode/vnode.h"
#include <utility>

// Keeps the named queues in one list and turns them into open files. An open reserves a place in
// its process's count, finds or makes the queue under its name, and hangs both on a file as a
// mqueue_open, which the last close gives back. Names are guarded by mqlist_lock and the queue by
// mq_mtx; a process is known by a counted mqueue_process, whose pointer changes under proc_lock. A
// queue is destroyed by whoever takes away the last of its name and its open files. Loading sets
// up locks, key and hooks before the system calls, and unloading withdraws the calls first.
static constinit int mq_open_max = 512; /* files of queues that one process has opened */
constinit int mq_prio_max = 32;
constinit int mq_max_msgsize = 16 * 1024;
static constinit int mq_def_maxmsg = 32;
static constinit int mq_max_maxmsg = 16 * 32;

static constexpr int KEPT_FLAGS = 0x076f8ffb; /* of an open; O_NONBLOCK is the file's */

static constinit kmutex mqlist_lock = {};
static constinit list<mqueue, &mqueue::mq_list> mqueue_head;
// Goes up in mqueue_create and down in mqueue_destroy, so it also counts a queue that is not in
// the list yet. mqueue_fini refuses to unload while it is not zero.
static constinit volatile unsigned mqueue_count = 0; /* with those that have lost their names */
static constinit specificdata_key_t mqueue_process_key = 0;

static mqueue_open *opening(const file *fp)
{
    return static_cast<mqueue_open *>(fp->f_data);
}

mqueue *mqueue_of(const file *fp, unsigned mode)
{
    // With mode 0 any open queue file suits, since the mask leaves 0 on both sides. A null file,
    // or one of another type, gives null before f_data is looked at.
    const bool suits = fp && fp->f_type == DTYPE_MQUEUE && (fp->f_flag & mode) == mode;
    return suits ? opening(fp)->queue : nullptr;
}

mqueue_process *mqueue_process_hold()
{
    proc *p = curproc();
    // Looking up and setting are done under one lock, or two threads of a process could each make
    // a record and one would be lost.
    const mutex_guard guard(mqlist_lock);

    auto *self = static_cast<mqueue_process *>(proc_getspecific(p, mqueue_process_key));
    if (!self) {
        self = kmem_new<mqueue_process>();
        self->process = p;
        // This first reference belongs to the process itself and is dropped by
        // mqueue_process_ends. The caller's is added below, so the first call leaves the count at
        // 2.
        self->references = 1;
        proc_setspecific(p, mqueue_process_key, self);
    }
    atomic_inc_uint(&self->references);
    return self;
}

void mqueue_process_release(mqueue_process *self)
{
    // What this holder wrote to the record must be visible before its reference goes, because
    // another one may then free it.
    membar_exit();
    if (atomic_dec_uint_nv(&self->references) == 0)
        kmem_delete(self);
}

static void mqueue_process_ends(void *data)
{
    auto *self = static_cast<mqueue_process *>(data);
    {
        // mqueue_count_closed tests the pointer under the same lock, so it cannot use a process
        // that is just going away. The record itself stays as long as files that the process
        // opened still refer to it.
        const mutex_guard guard(proc_lock);
        self->process = nullptr;
    }
    mqueue_process_release(self);
}

static int mqueue_count_opened(mqueue_process *opener)
{
    // The test and the increment are one step under proc_lock, so two threads cannot both take the
    // last place. The pointer is not tested for null, as the opener is the running process.
    const mutex_guard guard(proc_lock);

    if (int(opener->process->p_mqueue_cnt) >= mq_open_max)
        return EMFILE;
    opener->process->p_mqueue_cnt++;
    return 0;
}

static void mqueue_count_closed(mqueue_process *opener)
{
    const mutex_guard guard(proc_lock);

    // The file may be closed by another process after its opener has ended; then there is no count
    // left to correct.
    if (opener->process)
        opener->process->p_mqueue_cnt--;
}

/* What a queue may take in the end. */
static std::uint64_t mqueue_cost(const mq_attr *attributes)
{
    // Small messages are charged as MQ_DEF_MSGSIZE. With the usual attributes a message costs
    // max(1024, 20 + 1004) = 1024 bytes, so 32 of them cost 32768 besides the mqueue itself; with
    // a size of 16384 each one costs 16404. The result must stay the same for the life of a queue,
    // since mqueue_destroy computes it again to give it back.
    const std::uint64_t message = max(MQ_DEF_MSGSIZE, MQ_HEADER + attributes->mq_msgsize);
    return sizeof(mqueue) + attributes->mq_maxmsg * message;
}

/* Messages stay also while nobody uses their queue, so each user has a part of the memory. */
static std::uint64_t mqueue_most_of(const uidinfo *owner)
{
    // An eighth of the physical memory, for all queues of the user together; user 0 has no limit.
    // The cast comes before the multiplication, so that it is done in 64 bits.
    return owner->ui_uid == 0 ? UINT64_MAX : std::uint64_t(physmem) * PAGE_SIZE / 8;
}

static bool are_possible(const mq_attr &wanted)
{
    // Both limits are inclusive, and zero is refused, so a queue made from given attributes can
    // hold at least one message of at least one byte.
    return wanted.mq_maxmsg > 0 && wanted.mq_maxmsg <= mq_max_maxmsg && wanted.mq_msgsize > 0 &&
           wanted.mq_msgsize <= mq_max_msgsize;
}

static int mqueue_create(lwp *l, const char *name, int flags, mode_t mode, const mq_attr &given,
                         mqueue **result) HAS_IT_ALONE
{
    uidinfo *owner = uid_acting(l->l_cred);

    // The charge comes first, so that a refusal leaves nothing to undo. From here on the function
    // cannot fail, and only mqueue_destroy gives the charge back.
    if (!uid_take(owner, &uidinfo::ui_mqsize, mqueue_cost(&given), mqueue_most_of(owner)))
        return ENOSPC;

    auto *mq = kmem_new<mqueue>();
    strlcpy(mq->mq_name, name, sizeof(mq->mq_name));
    mutex_init(&mq->mq_mtx, MUTEX_DEFAULT, IPL_NONE);
    cv_init(&mq->mq_send_cv, "mqsendcv");
    cv_init(&mq->mq_recv_cv, "mqrecvcv");
    selinit(&mq->mq_rsel);
    selinit(&mq->mq_wsel);
    mq->mq_attrib = {.mq_flags = flags & KEPT_FLAGS,
                     .mq_maxmsg = given.mq_maxmsg,
                     .mq_msgsize = given.mq_msgsize};
    // The creation mask of the process applies as it does to files: 0666 with a mask of 022
    // becomes 0644. The sticky bit is dropped.
    mq->mq_mode = mode & ~l->l_proc->p_cwdi->cwdi_cmask & ALLPERMS & ~S_ISVTX;
    mq->mq_euid = kauth_cred_geteuid(l->l_cred);
    mq->mq_egid = kauth_cred_getegid(l->l_cred);
    mq->mq_owner = owner;
    // This reference is for the file that is being opened. The queue is not in the list yet, so no
    // lock is needed to fill it in.
    mq->mq_refcnt = 1;
    getnanotime(&mq->mq_btime);
    mq->mq_atime = mq->mq_mtime = mq->mq_btime;
    atomic_inc_uint(&mqueue_count);
    *result = mq;
    return 0;
}

// The caller must be the only one who can still reach the queue: either it never got into
// mqueue_head, or it has been unlinked and no file has it open. No locks are taken, and mq_mtx
// must not be held, as it is destroyed here.
static void mqueue_destroy(mqueue *mq) HAS_IT_ALONE
{
    for (auto &messages : mq->mq_head)
        while (mq_msg *msg = messages.pop_front())
            mqueue_free_message(msg);
    KASSERT(mq->mq_notify_proc == NULL);
    seldestroy(&mq->mq_rsel);
    seldestroy(&mq->mq_wsel);
    cv_destroy(&mq->mq_send_cv);
    cv_destroy(&mq->mq_recv_cv);
    mutex_destroy(&mq->mq_mtx);
    // The amount is computed from mq_attrib, so this must come before the queue is freed.
    uid_give(mq->mq_owner, &uidinfo::ui_mqsize, mqueue_cost(&mq->mq_attrib));
    kmem_delete(mq);
    atomic_dec_uint(&mqueue_count);
}

// The result is good only while mqlist_lock is held, unless the caller takes a reference before he
// lets go of it.
static mqueue *mqueue_lookup(const char *name) REQUIRES(mqlist_lock)
{
    for (mqueue &mq : mqueue_head)
        if (strcmp(mq.mq_name, name) == 0)
            return &mq;
    return nullptr;
}

static int mqueue_access(const mqueue *mq, kauth_cred *cred, unsigned mode)
{
    const int wanted = (mode & FREAD ? int{VREAD} : 0) | (mode & FWRITE ? int{VWRITE} : 0);

    return genfs_can_access(nullptr, cred, mq->mq_euid, mq->mq_egid, mq->mq_mode, nullptr, wanted)
               ? EACCES
               : 0;
}

/* A reference to the queue of that name, which may be the new one. */
static int mqueue_find(const char *name, int flags, kauth_cred *cred, mqueue *fresh,
                       mqueue **result)
{
    // The lock is held from the lookup to the insertion, so two queues can never get the same
    // name. Without a fresh queue this only looks for an existing one.
    const mutex_guard guard(mqlist_lock);
    mqueue *mq = mqueue_lookup(name);

    if (!mq) {
        if (!fresh)
            return ENOENT;
        // The new queue already has the reference of its opener. Its mode is not checked, so the
        // creator gets the access he asked for even if the mode would deny it to him later.
        mqueue_head.push_front(fresh);
        *result = fresh;
        return 0;
    }
    if (flags & O_EXCL)
        return EEXIST;
    if (int error = mqueue_access(mq, cred, FFLAGS(flags)))
        return error;
    // The reference is taken while the name is still locked. Otherwise mqueue_remove_name could
    // find no references in between and have the queue destroyed.
    const mutex_guard queue_guard(mq->mq_mtx);
    mq->mq_refcnt++;
    *result = mq;
    return 0;
}

static int mqueue_open_by_name(lwp *l, const char *name, int flags, mode_t mode,
                               const mq_attr *attributes, mqueue **result)
{
    // The size leaves out the header, so that 1004 + 20 is just MQ_DEF_MSGSIZE.
    const mq_attr usual = {.mq_maxmsg = mq_def_maxmsg, .mq_msgsize = MQ_DEF_MSGSIZE - MQ_HEADER};
    mqueue *fresh;

    if ((flags & O_CREAT) && (name[0] == '\0' || (attributes && !are_possible(*attributes))))
        return EINVAL;
    // A first look without a new queue spares the charge and the allocation if the name exists.
    // Only ENOENT together with O_CREAT leads on to creating one.
    int error = mqueue_find(name, flags, l->l_cred, nullptr, result);
    if (error != ENOENT || (flags & O_CREAT) == 0)
        return error;
    if ((error = mqueue_create(l, name, flags, mode, attributes ? *attributes : usual, &fresh)) !=
        0)
        return error;
    /* Somebody else may have been faster. */
    error = mqueue_find(name, flags, l->l_cred, fresh, result);
    // The error is tested first, because *result is not set when there is one. In both cases the
    // fresh queue never got into the list, so it may be destroyed although its count is 1.
    if (error || *result != fresh)
        mqueue_destroy(fresh);
    return error;
}

static int mq_poll_fop(file *fp, int events)
{
    mqueue *mq = opening(fp)->queue;
    const int input = events & (POLLIN | POLLRDNORM), output = events & POLLOUT;
    // Testing and recording happen under the lock, so that no message can come or go between them
    // and leave the poller asleep. If 32 of 32 messages are there and both directions are asked
    // for, the input bits are returned and the caller is recorded for output.
    const mutex_guard guard(mq->mq_mtx);
    int ready = 0;

    if (mq->mq_attrib.mq_curmsgs > 0)
        ready |= input;
    else if (input)
        selrecord(curlwp, &mq->mq_rsel);
    if (mq->mq_attrib.mq_curmsgs < mq->mq_attrib.mq_maxmsg)
        ready |= output;
    else if (output)
        selrecord(curlwp, &mq->mq_wsel);
    return ready;
}

/* Whether calls wait is a flag of the file. */
static int mq_ioctl_fop(file *, unsigned long command, void *)
{
    return command == FIONBIO ? 0 : EOPNOTSUPP;
}

static int mq_stat_fop(file *fp, struct stat *st)
{
    mqueue *mq = opening(fp)->queue;
    const mutex_guard guard(mq->mq_mtx);

    *st = {
        .st_mode = mq->mq_mode,
        .st_uid = kauth_cred_geteuid(fp->f_cred),
        .st_gid = kauth_cred_getegid(fp->f_cred),
        .st_atim = mq->mq_atime,
        .st_mtim = mq->mq_mtime,
        .st_ctim = mq->mq_btime,
        .st_birthtim = mq->mq_btime,
    };
    return 0;
}

static int mq_close_fop(file *fp)
{
    auto *open = static_cast<mqueue_open *>(std::exchange(fp->f_data, nullptr));
    mqueue *mq = open->queue;

    // Dropping the reference and reading MQ_UNLINKED is one step under mq_mtx, as are setting the
    // flag and reading the count in mqueue_remove_name. So just one of the two finds that the
    // queue is finished. After the unlock only that one may touch it.
    mutex_enter(&mq->mq_mtx);
    KASSERT(mq->mq_refcnt > 0);
    /* Its process has shared the descriptor with another one, and ended. */
    if (mq->mq_notify_file == fp)
        mqueue_unregister(mq);
    const bool last = --mq->mq_refcnt == 0 && (mq->mq_attrib.mq_flags & MQ_UNLINKED);
    mutex_exit(&mq->mq_mtx);
    if (last)
        mqueue_destroy(mq);

    // The count is corrected before the release, which may free the opener's record.
    mqueue_count_closed(open->opener);
    mqueue_process_release(open->opener);
    kmem_delete(open);
    return 0;
}

static void mq_restart_fop(file *fp)
{
    mqueue *mq = opening(fp)->queue;
    const mutex_guard guard(mq->mq_mtx);

    if (!mq->mq_sleepers.send_off())
        return;
    // The condition variables belong to the queue and not to the file, so all sleepers are woken,
    // receivers and senders alike; waking a single one might hit somebody who came by another
    // file.
    cv_broadcast(&mq->mq_send_cv);
    cv_broadcast(&mq->mq_recv_cv);
}

static constexpr fileops mqops = {
    .fo_name = "mq",
    .fo_read = fbadop_read,
    .fo_write = fbadop_write,
    .fo_ioctl = mq_ioctl_fop,
    .fo_fcntl = fnullop_fcntl,
    .fo_poll = mq_poll_fop,
    .fo_stat = mq_stat_fop,
    .fo_close = mq_close_fop,
    .fo_kqfilter = fnullop_kqfilter,
    .fo_restart = mq_restart_fop,
};

static int mq_handle_open(lwp *l, const char *name, int flags, mode_t mode,
                          const mq_attr *attributes, register_t *result)
{
    new_file fp;
    mqueue *mq;

    // The steps that can fail come first: the file, the place in the process's count, then the
    // queue. Each failure gives back what was taken before it.
    if (int error = fp.allocate())
        return error;
    mqueue_process *opener = mqueue_process_hold();
    int error = mqueue_count_opened(opener);
    if (!error) {
        error = mqueue_open_by_name(l, name, flags, mode, attributes, &mq);
        if (error)
            mqueue_count_closed(opener);
    }
    if (error) {
        mqueue_process_release(opener);
        return error;
    }

    // Nothing fails from here on. The references to the queue and to the opener pass to this
    // object, and mq_close_fop drops them. All fields of the file must be set before it is
    // published, since other threads can use the descriptor at once.
    auto *open = kmem_new<mqueue_open>();
    *open = {mq, opener};
    fp->f_flag = FFLAGS(flags) & (FREAD | FWRITE | FNONBLOCK);
    fp->f_type = DTYPE_MQUEUE;
    fp->f_ops = &mqops;
    fp->f_data = open;
    fp.set_exclose(flags & O_CLOEXEC);
    *result = fp.publish();
    return 0;
}

static int copyin_name(user_ptr<const char> from, char (&name)[MQ_NAMELEN])
{
    // The array is passed by reference, so sizeof gives its 256 bytes and not the size of a
    // pointer; the limit is thus 255.
    return copyinstr(from, name, sizeof(name) - 1, nullptr);
}

int sys_mq_open(lwp *l, const sys_mq_open_args *uap, register_t *result)
{
    // Without O_CREAT the attributes are not even read, so a bad pointer does no harm there.
    const bool has_attributes = (uap->oflag & O_CREAT) && uap->attr;
    char name[MQ_NAMELEN];
    mq_attr attributes;

    // FFLAGS turns the access mode into the bits FREAD and FWRITE; a file with neither could not
    // send or receive.
    if (uap->oflag & O_EXEC || !(FFLAGS(uap->oflag) & (FREAD | FWRITE)))
        return EINVAL;
    if (has_attributes)
        if (int error = copyin(uap->attr, &attributes))
            return error;
    if (int error = copyin_name(uap->name, name))
        return error;
    return mq_handle_open(l, name, uap->oflag, uap->mode, has_attributes ? &attributes : nullptr,
                          result);
}

/* The queue goes to the caller if nobody has it open. */
static int mqueue_remove_name(lwp *l, const char *name, mqueue **unused)
{
    const mutex_guard guard(mqlist_lock);
    mqueue *mq = mqueue_lookup(name);

    if (!mq)
        return ENOENT;
    // The queue is handed along so that mq_listener_cb can compare its owner with the caller.
    if (kauth_authorize_system(l->l_cred, KAUTH_SYSTEM_MQUEUE, 0, mq))
        return EACCES;
    mqueue_head.remove(mq);
    const mutex_guard queue_guard(mq->mq_mtx);
    // From now on the last close destroys the queue. Files that are open go on working without the
    // name.
    mq->mq_attrib.mq_flags |= MQ_UNLINKED;
    if (mq->mq_refcnt == 0)
        *unused = mq;
    return 0;
}

int sys_mq_unlink(lwp *l, const sys_mq_unlink_args *uap, register_t *)
{
    char name[MQ_NAMELEN];
    mqueue *unused = nullptr;

    if (int error = copyin_name(uap->name, name))
        return error;
    if (int error = mqueue_remove_name(l, name, &unused))
        return error;
    // This has to wait until mqueue_remove_name has returned, because its guards hold the very
    // mutex that is destroyed here.
    if (unused)
        mqueue_destroy(unused);
    return 0;
}

static mq_attr mqueue_attributes(mqueue *mq, const file *fp)
{
    // A copy is made under the lock, so the callers can copy it out to the program without holding
    // one.
    const mutex_guard guard(mq->mq_mtx);
    mq_attr attributes = mq->mq_attrib;

    // All flags of the queue are replaced, so MQ_UNLINKED and those of its creation are not shown,
    // only O_NONBLOCK of this file.
    attributes.mq_flags = fp->f_flag & FNONBLOCK ? int{O_NONBLOCK} : 0;
    return attributes;
}

int sys_mq_getattr(lwp *, const sys_mq_getattr_args *uap, register_t *)
{
    const fd_guard fp(uap->mqdes);
    mqueue *mq = mqueue_of(fp, 0);

    return mq ? copyout(mqueue_attributes(mq, fp), uap->mqstat) : EBADF;
}

int sys_mq_setattr(lwp *, const sys_mq_setattr_args *uap, register_t *)
{
    mq_attr wanted;

    if (int error = copyin(uap->mqstat, &wanted))
        return error;
    const fd_guard fp(uap->mqdes);
    mqueue *mq = mqueue_of(fp, 0);
    if (!mq)
        return EBADF;
    const mq_attr old = mqueue_attributes(mq, fp);
    // Only this flag is taken over; limits in the given attributes are ignored. The old state was
    // read before, and the change stands even if copying that out fails. Atomic operations keep
    // other bits that somebody changes at the same time.
    if (wanted.mq_flags & O_NONBLOCK)
        atomic_or_uint(&fp->f_flag, FNONBLOCK);
    else
        atomic_and_uint(&fp->f_flag, ~FNONBLOCK);
    return uap->omqstat ? copyout(old, uap->omqstat) : 0;
}

static int mq_listener_cb(kauth_cred *cred, std::uint64_t action, void *, void *, void *queue,
                          void *, void *)
{
    if (action != KAUTH_SYSTEM_MQUEUE)
        return KAUTH_RESULT_DEFER;
    // The user who created a queue may unlink it. For anybody else this listener gives no verdict
    // and leaves it to the others.
    return kauth_cred_geteuid(cred) == static_cast<const mqueue *>(queue)->mq_euid
               ? KAUTH_RESULT_ALLOW
               : KAUTH_RESULT_DEFER;
}

// Takes no locks, since nothing else runs meanwhile. MQ_RECEIVE is put in from the number of
// waiting receivers and is not stored in the queue.
void mqueue_print_list(void (*print)(const char *, ...)) SYSTEM_STANDS_STILL
{
    print("Global list of the message queues:\n");
    print("%20s %10s %8s %8s %3s %4s %4s %4s\n", "Name", "Ptr", "Mode", "Flags", "Ref", "MaxMsg",
          "MsgSze", "CurMsg");
    for (const mqueue &mq : mqueue_head) {
        const mq_attr &attributes = mq.mq_attrib;
        print("%20s %10p %8x %8x %3u %6lu %6lu %6lu\n", mq.mq_name, &mq, mq.mq_mode,
              attributes.mq_flags | (mq.mq_receivers > 0 ? int{MQ_RECEIVE} : 0), mq.mq_refcnt,
              attributes.mq_maxmsg, attributes.mq_msgsize, attributes.mq_curmsgs);
    }
}

void mqueue_sysctl_init(sysctllog **)
{
    // A changed limit on attributes counts for queues created later; existing ones keep what is in
    // their mq_attrib.
    static constexpr sysctl_item limits[] = {
        sysctl_number<0>(CTL_CREATE, "mq_open_max", &mq_open_max),
        sysctl_number<1>(CTL_CREATE, "mq_prio_max", &mq_prio_max),
        sysctl_number<0, 1 << 20>(CTL_CREATE, "mq_max_msgsize", &mq_max_msgsize),
        sysctl_number<1>(CTL_CREATE, "mq_def_maxmsg", &mq_def_maxmsg),
        sysctl_number<0>(CTL_CREATE, "mq_max_maxmsg", &mq_max_maxmsg),
    };

    sysctl_create_item(
        {CTL_KERN, CTL_CREATE},
        {.name = "posix_msg", .type = CTLTYPE_INT, .flags = CTLFLAG_IMMEDIATE, .value = 200112});
    sysctl_create_group({.path = {CTL_KERN, CTL_CREATE}, .name = "mqueue"}, limits);
}

// A queue descriptor is an ordinary one, so closing it is plain sys_close, which ends in
// mq_close_fop. The empty entry ends the table.
static constexpr syscall_patch mqueue_syscalls[] = {
    module_call<SYS_mq_open, sys_mq_open>,
    module_call<SYS_mq_close, sys_close>,
    module_call<SYS_mq_unlink, sys_mq_unlink>,
    module_call<SYS_mq_getattr, sys_mq_getattr>,
    module_call<SYS_mq_setattr, sys_mq_setattr>,
    module_call<SYS_mq_notify, sys_mq_notify>,
    module_call<SYS_mq_send, sys_mq_send>,
    module_call<SYS_mq_receive, sys_mq_receive>,
    module_call<SYS___mq_timedsend50, sys___mq_timedsend50>,
    module_call<SYS___mq_timedreceive50, sys___mq_timedreceive50>,
    {},
};

static constinit kauth_listener *mq_listener = nullptr;

static constinit hook_entry *mqueue_exec_hook = nullptr;

/* The new program may have the old one's descriptors, but has not asked for signals. */
static void mqueue_exec(proc *p, void *)
{
    // A process without a record has never opened a queue itself, so the walk through its
    // descriptors is spared.
    if (!proc_getspecific(p, mqueue_process_key))
        return;
    for (int fd = read_unlocked(p->p_fd->fd_lastfile); fd >= 0; fd--)
        if (const fd_guard fp(fd); mqueue_of(fp, 0))
            mqueue_process_closes(p, fp);
}

static int mqueue_init() REQUIRES(kernconfig)
{
    mutex_init(&mqlist_lock, MUTEX_DEFAULT, IPL_NONE);
    mqueue_messages_init();
    proc_specific_key_create(&mqueue_process_key, mqueue_process_ends);
    mq_listener = kauth_listen_scope("org.quarix.kauth.system", mq_listener_cb, nullptr);
    mqueue_exec_hook = exechook_establish(mqueue_exec, nullptr);
    // The calls come last, because programs may use the lock, the key and the message pool as soon
    // as they are there.
    return syscall_establish(nullptr, mqueue_syscalls);
}

static int mqueue_fini() REQUIRES(kernconfig)
{
    // With the calls gone no new queue can appear, so the count can be trusted. If queues are
    // left, even unused ones that still have a name, the calls are put back and the module stays.
    if (int error = syscall_disestablish(nullptr, mqueue_syscalls))
        return error;
    if (mqueue_count > 0) {
        const int error [[maybe_unused]] = syscall_establish(nullptr, mqueue_syscalls);
        KASSERT(error == 0);
        return EBUSY;
    }
    exechook_disestablish(mqueue_exec_hook);
    kauth_unlisten_scope(std::exchange(mq_listener, nullptr));
    proc_specific_key_delete(mqueue_process_key);
    mqueue_messages_fini();
    mutex_destroy(&mqlist_lock);
    return 0;
}

static int mqueue_modcmd(modcmd_t command, void *) REQUIRES(kernconfig)
{
    switch (command) {
    case MODULE_CMD_INIT:
        return mqueue_init();
    case MODULE_CMD_FINI:
        return mqueue_fini();
    default:
        return ENOTTY;
    }
}

constinit const modinfo mqueue_modinfo = {
    .mi_version = MODULE_VERSION,
    .mi_class = MODULE_CLASS_MISC,
    .mi_modcmd = mqueue_modcmd,
    .mi_name = "mqueue",
    .mi_required = nullptr,
};
