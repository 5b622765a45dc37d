/* Trace files and their writers. */
#include "abi/errno.h"
#include "io/descriptor/file.h"
#include "kern/alloc/kmem.h"
#include "kern/auth/cred.h"
#include "kern/auth/kauth.h"
#include "kern/base/printf.h"
#include "kern/process/identity/uidinfo.h"
#include "kern/process/life/emul.h"
#include "kern/process/proc.h"
#include "kern/sched/switch.h"
#include "kern/syscall/sysent.h"
#include "kern/thread/kthread.h"
#include "kern/thread/lwp.h"
#include "kern/time/clock/ticks.h"
#include "kern/time/timer/ratecheck.h"
#include "kern/trace/ktrace_impl.h"
#include "lib/libkern/minmax.h"
#include "lib/libkern/string.h"
#include "uvm/uio.h"
#include <utility>

// Counted from the last release in ktdrel(); then interrupt_writer() cuts short a write that is
// stuck.
static constexpr int LAST_WORDS = 60;      /* seconds that they may take */
static constexpr unsigned MOST_FILES = 72; /* with a writer */

static constinit list<ktrace_file, &ktrace_file::ktd_list> ktdq GUARDED_BY(ktrace_lock);
static constinit volatile unsigned ktd_count = 0;

// ktrace_on is the sum of the references to all trace files. Neither counter has a lock of its
// own, so the caller holds ktrace_lock.
void ktdref(ktrace_file *ktd)
{
    ktd->ktd_ref++;
    ktrace_on++;
}

/* Whatever it is waiting for, or will be. */
static void interrupt_writer(void *argument)
{
    auto ktd = static_cast<ktrace_file *>(argument);
    mutex_guard guard(ktrace_lock);
    lwp *l = ktd->ktd_writer;

    // Set before the writer is woken: write_batch() looks at it ahead of each write and then
    // returns EINTR instead of starting another.
    ktd->ktd_flags |= KTDF_GIVEN_UP;
    lwp_lock(l);
    l->l_flag |= LW_CANCELLED;
    // Only an interruptible sleep may be broken off. lwp_unsleep() releases the thread's lock
    // itself here, hence the unlock in the other branch only.
    if (l->l_stat == LSSLEEP && (l->l_flag & LW_SINTR))
        lwp_unsleep(l, true);
    else
        lwp_unlock(l);
}

// The last release does not free the file. It tells the writer to finish, and the writer frees
// everything after the queue is empty. Needs ktrace_lock.
void ktdrel(ktrace_file *ktd)
{
    KASSERT(ktd->ktd_ref > 0 && ktrace_on > 0);
    ktrace_on--;
    if (--ktd->ktd_ref > 0)
        return;
    ktd->ktd_flags |= KTDF_DONE;
    if (ktd->ktd_list.prev) /* it may have come second, and was never on the list */
        ktdq.remove(ktd);
    // The writer may be asleep in wait_for_records(); it has to see that ktd_ref is now 0.
    cv_signal(&ktd->ktd_cv);
    callout_reset(&ktd->ktd_wakch, LAST_WORDS * hz, interrupt_writer, ktd);
}

void ktd_wakeup(ktrace_file *ktd)
{
    callout_stop(&ktd->ktd_wakch);
    cv_signal(&ktd->ktd_cv);
}

// p_tracep must be set already, as ktd_attach() does just before.
void ktradref(proc *p)
{
    ktdref(p->p_tracep);
}

void ktd_attach(proc *p, ktrace_file *ktd)
{
    if (p->p_tracep == ktd)
        return;
    // This also clears p_traceflag, so trace flags for the new file have to be set after
    // attaching. With the same file, the return above leaves flags and count alone.
    ktrderef(p);
    p->p_tracep = ktd;
    ktradref(p);
}

void ktrderef(proc *p)
{
    ktrace_file *ktd = p->p_tracep;

    p->p_traceflag = 0;
    if (!ktd)
        return;
    p->p_tracep = nullptr;
    // Those who wait for the file to be written out are woken while the process's reference still
    // keeps it in being.
    cv_broadcast(&ktd->ktd_sync_cv);
    ktdrel(ktd);
    // Comes last, because it works out p_trace_enabled anew from the process as changed above.
    ktrace_calls_changed(p);
}

void ktrace_calls_changed(proc *p)
{
    p->p_trace_enabled = trace_is_enabled(p);
    if (p->p_emul && p->p_emul->e_syscall_intern)
        p->p_emul->e_syscall_intern(p);
}

// Takes ktd away from the processes that trace to it. With `authorise`, those that the caller may
// not change keep it and the result is EPERM, but the rest are still done.
int ktrderefall(ktrace_file *ktd, bool authorise)
{
    int error = 0;
    mutex_guard tree_guard(proc_lock);

    for (proc &p : allproc) {
        // This look without the process's lock passes over uninvolved processes cheaply. p_tracep
        // may change until both locks are held, so it is compared again below.
        if ((p.p_flag & PK_MARKER) || p.p_tracep != ktd)
            continue;
        mutex_guard guard(*p.p_lock);
        mutex_guard trace_guard(ktrace_lock);
        if (p.p_tracep != ktd)
            continue;
        if (authorise && !ktrcanset(&p))
            error = EPERM;
        else
            ktrderef(&p);
    }
    return error;
}

static std::size_t header_size(const ktr_header &header)
{
    return header.ktr_version == 2 ? sizeof(header)
                                   : offsetof(ktr_header, ktr_time) + sizeof(ktr_old_time);
}

static void convert_header(ktr_header *header)
{
    if (header->ktr_version == 2)
        return;
    // A version 0 header has microseconds and no thread: 1500000 ns become 1500. Version 1 keeps
    // nanoseconds and the thread. The old form is laid over ktr_time, so a record must be
    // converted just once.
    const timespec time = header->ktr_time;
    const bool first = header->ktr_version == 0;
    const ktr_old_time old = {.ktr_sec = std::int32_t(time.tv_sec),
                              .ktr_fraction = first ? time.tv_nsec / 1000 : time.tv_nsec,
                              .ktr_lid = first ? 0 : header->ktr_lid};
    memcpy(&header->ktr_time, &old, sizeof(old));
}

// A record takes up to two pieces, so describe() begins another only while at most 62 are used: 62
// + 2 = 64.
static constexpr int MOST_PIECES = 64;

/* What is left of a batch. */
struct unwritten {
    const ktrace_queue &batch;
    ktrace_entry *kte; /* null: nothing */
    std::size_t done;  /* of that record */

    /* As much as fits into one write. */
    uio describe(iovec *pieces) const
    {
        uio uio = {.uio_iov = pieces, .uio_rw = UIO_WRITE};
        std::size_t skipped = done;
        // Leaves out what is already written. Say a header has 40 bytes, its data 10, and `done`
        // is 43: the header is skipped whole, and the data go from byte 3 on, 7 bytes. Empty data
        // make no piece.
        const auto add = [&](char *data, std::size_t size) {
            const std::size_t old = min(size, skipped);
            skipped -= old;
            if (old == size)
                return;
            pieces[uio.uio_iovcnt++] = {as_user_ptr(data + old), size - old};
            uio.uio_resid += size - old;
        };
        for (ktrace_entry *next = kte; next && uio.uio_iovcnt < MOST_PIECES - 1;
             next = batch.next(next)) {
            add(reinterpret_cast<char *>(&next->kte_header), header_size(next->kte_header));
            add(next->kte_data, next->kte_header.ktr_len);
        }
        // The pieces point to kernel memory in spite of as_user_ptr(), and the transfer has to be
        // told so.
        uio_setup_sysspace(&uio);
        return uio;
    }

    void go_on(std::size_t written)
    {
        // With records of 40 and 50 bytes and 60 written, the first is passed and `done` becomes
        // 20, within the second.
        for (done += written; kte; kte = batch.next(kte)) {
            const std::size_t size = header_size(kte->kte_header) + kte->kte_header.ktr_len;
            if (done < size)
                return;
            done -= size;
        }
    }
};

/* All records, however many writes that takes. What a file has refused is described anew. */
static int write_batch(const ktrace_file *ktd, const ktrace_queue &batch, iovec *pieces)
{
    file *fp = ktd->ktd_fp;

    // Done before anything is described, since sizes and offsets are those of the converted
    // headers.
    for (ktrace_entry &kte : batch)
        convert_header(&kte.kte_header);
    for (unwritten rest = {batch, batch.first(), 0}; rest.kte;) {
        if (ktd->ktd_flags & KTDF_GIVEN_UP)
            return EINTR;
        preempt_point();
        uio uio = rest.describe(pieces);
        const std::size_t length = uio.uio_resid;
        const int error =
            fp->f_ops->fo_write(fp, &fp->f_offset, &uio, fp->f_cred, FOF_UPDATE_OFFSET);
        // Progress counts even when the write reports an error; otherwise a retry would write the
        // same bytes twice.
        rest.go_on(length - uio.uio_resid);
        // A file that would block is tried again after a tick. Success without progress ends in
        // EIO below, as repeating it might go on forever.
        if (error == EWOULDBLOCK || error == ERESTART)
            kpause("ktrzzz", false, 1, nullptr);
        else if (error)
            return error;
        else if (uio.uio_resid == length)
            return EIO;
    }
    return 0;
}

/* Anybody may trace to a file that takes nothing. */
static constinit message_limit complaints = {};

/* False: the file takes no more. */
static bool ktrwrite(ktrace_file *ktd, ktrace_queue *batch, iovec *pieces)
{
    const int error = write_batch(ktd, *batch, pieces);

    // The records are given back whether or not they were written.
    ktrace_free_batch(batch);
    if (error == 0)
        return true;
    // EPIPE just means that the reader of a pipe has gone, which is no cause for a message.
    if (error != EPIPE && complaints.allows())
        log(LOG_NOTICE, "ktrace write failed, errno %d, tracing stopped\n", error);
    // ktrderefall() takes ktrace_lock itself, so ktrwrite() must be called without it.
    ktrderefall(ktd, false);
    return false;
}

/* Wait until there is work. False: there will be none any more. */
static bool wait_for_records(ktrace_file *ktd) LETS_GO(ktrace_lock)
{
    while (ktd->ktd_queue.empty()) {
        // An empty queue means that all earlier batches have been dealt with, which is what
        // waiters on ktd_sync_cv want to know.
        if (ktd->ktd_flags & KTDF_WAIT) {
            ktd->ktd_flags &= ~(KTDF_WAIT | KTDF_BLOCKING);
            cv_broadcast(&ktd->ktd_sync_cv);
        }
        // Looked at only when the queue is empty, so records queued before the last release still
        // get their turn.
        if (ktd->ktd_ref == 0)
            return false;
        cv_wait(&ktd->ktd_cv, &ktrace_lock);
    }
    return true;
}

static void write_records(ktrace_file *ktd)
{
    auto pieces = kmem_alloc_array<iovec>(MOST_PIECES);
    // After a failed write the loop goes on and discards records until the last reference is gone;
    // leaving early would free a file still in use.
    bool good = true;
    mutex_guard guard(ktrace_lock);

    ktd->ktd_writer = curlwp;
    while (wait_for_records(ktd)) {
        ktrace_queue batch;
        // The whole queue is taken at once, so that others can add records while this batch is
        // written without the lock.
        batch.splice_back(ktd->ktd_queue);
        ktd->ktd_qcount = 0;
        const unsigned faults = std::exchange(ktd->ktd_error, 0);
        const int count = std::exchange(ktd->ktd_errcnt, 0);
        mutex_exit(&ktrace_lock);

        if (faults && complaints.allows())
            log(LOG_NOTICE, "ktrace failed, fp %p, error 0x%x, total %d\n", (void *)ktd->ktd_fp,
                faults, count);
        if (good)
            good = ktrwrite(ktd, &batch, pieces);
        else
            ktrace_free_batch(&batch);
        mutex_enter(&ktrace_lock);
    }
    kmem_free_array(pieces, MOST_PIECES);
}

static void free_trace_file(ktrace_file *ktd)
{
    mutex_enter(&ktrace_lock);
    // Waits for a running interrupt_writer(), letting go of ktrace_lock meanwhile because that
    // function needs it. Otherwise it could touch the file after it is freed.
    callout_halt(&ktd->ktd_wakch, &ktrace_lock);
    mutex_exit(&ktrace_lock);
    uid_give_place(ktd->ktd_user, &uidinfo::ui_tracecnt, &ktd_count);
    callout_destroy(&ktd->ktd_wakch);
    closef(ktd->ktd_fp);
    cv_destroy(&ktd->ktd_sync_cv);
    cv_destroy(&ktd->ktd_cv);
    kmem_delete(ktd);
}

static void ktrace_thread(void *argument)
{
    auto ktd = static_cast<ktrace_file *>(argument);
    write_records(ktd);
    free_trace_file(ktd);
    kthread_exit(0);
}

/* With one reference. EAGAIN: there are too many. */
static int create_trace_file(file *fp, ktrace_file **result)
{
    uidinfo *user = uid_take_place(cred_of(curlwp), &uidinfo::ui_tracecnt, &ktd_count, MOST_FILES);
    if (!user)
        return EAGAIN;
    auto ktd = kmem_new<ktrace_file>();

    ktd->ktd_user = user;
    ktd->ktd_fp = fp;
    // Pipes are marked, as somebody may be reading along at the other end.
    ktd->ktd_flags = fp->f_type == DTYPE_PIPE ? unsigned{KTDF_INTERACTIVE} : 0;
    callout_init(&ktd->ktd_wakch, CALLOUT_MPSAFE);
    cv_init(&ktd->ktd_sync_cv, "ktrsync");
    cv_init(&ktd->ktd_cv, "ktrwait");
    mutex_enter(&fp->f_lock);
    // The trace file holds the open file by a reference of its own, which closef() gives back in
    // free_trace_file().
    fp->f_count++;
    mutex_exit(&fp->f_lock);
    mutex_enter(&ktrace_lock);
    // Must precede the thread: a writer that found no reference and an empty queue would finish at
    // once.
    ktdref(ktd);
    mutex_exit(&ktrace_lock);

    /* Others have their turns meanwhile: a terminal has much to do with each character. */
    const int error = kthread_create(
        {.function = ktrace_thread, .argument = ktd, .flags = KTHREAD_MPSAFE | KTHREAD_TS}, nullptr,
        "ktrace");
    if (error) {
        mutex_enter(&ktrace_lock);
        ktdrel(ktd);
        mutex_exit(&ktrace_lock);
        // There is no writer to do it. This also halts the callout that ktdrel() has just started.
        free_trace_file(ktd);
        return error;
    }
    *result = ktd;
    return 0;
}

ktrace_file *ktd_lookup(const file *fp)
{
    for (ktrace_file &ktd : ktdq) {
        const file *other = ktd.ktd_fp;
        // Two open files count as the same if they have the same type and the same object beneath.
        // The result carries a new reference; the caller holds ktrace_lock.
        if (other == fp || (other->f_type == fp->f_type && other->f_data == fp->f_data)) {
            ktdref(&ktd);
            return &ktd;
        }
    }
    return nullptr;
}

int ktd_obtain(file *fp, ktrace_file **result)
{
    {
        mutex_guard guard(ktrace_lock);
        *result = ktd_lookup(fp);
    }
    if (*result)
        return 0;

    ktrace_file *fresh;
    if (int error = create_trace_file(fp, &fresh))
        return error;
    // The lock was not held during creation, so somebody else may have put the same file on the
    // list. Then theirs is used, and releasing the fresh one makes its writer free it.
    mutex_guard guard(ktrace_lock);
    *result = ktd_lookup(fp);
    if (*result) {
        ktdrel(fresh);
    } else {
        ktdq.push_front(fresh);
        *result = fresh;
    }
    return 0;
}
