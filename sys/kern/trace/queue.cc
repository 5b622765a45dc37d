/* Records on their way to a trace file. */
#include "abi/errno.h"
#include "kern/alloc/kmem.h"
#include "kern/alloc/pool.h"
#include "kern/base/printf.h"
#include "kern/process/life/emul.h"
#include "kern/process/proc.h"
#include "kern/signal/in_sleep.h"
#include "kern/thread/lwp.h"
#include "kern/time/clock/ticks.h"
#include "kern/time/clock/timecounter.h"
#include "kern/time/timer/ratecheck.h"
#include "kern/trace/ktrace_impl.h"
#include "lib/libkern/string.h"

// Builds trace records and passes them to the writer of a trace file through a bounded queue. A
// trace_record gets its entry on construction, its maker fills it, and submit hands it to the
// queue, which then owns it; an entry that is not submitted or not accepted is freed. KTRF_INSIDE
// marks the thread meanwhile, so that its own work on a record makes no further ones. ktrace_lock
// guards the queues and the sum of their data, which ktrace_free_batch lowers again.
static constexpr int ktd_maxentry = 1000;  /* in a queue */
static constexpr int ktd_delayqcnt = 100;  /* so many wake the writer at once, */
static constexpr int ktd_wakedelay = 5000; /* fewer after so many milliseconds */
static constexpr int ktd_intrwakdl = 100;  /* when somebody is looking on */
static constexpr int ktd_timeout = 5;      /* seconds that the writer has to answer */

/* Of the data in all queues together, whoever they belong to. */
static constexpr std::size_t MOST_DATA = 4 << 20;

static constinit pool_cache_of<ktrace_entry> *kte_cache = nullptr;
static constinit std::size_t queued_data GUARDED_BY(ktrace_lock) = 0;

void ktrace_init_queue()
{
    kte_cache = pool_cache_init<ktrace_entry>({.name = "ktrace"});
}

/* Null: there is no memory, and the thread does not wait for it. */
static ktrace_entry *make_entry(std::uint32_t facility, std::size_t size, int wait)
{
    const lwp *l = curlwp;
    const proc *p = l->l_proc;
    ktrace_entry *kte = pool_cache_get(kte_cache, wait);

    if (!kte)
        return nullptr;
    // Kept apart from ktr_len, which may be set to 0 later: freeing and the sum in queued_data
    // need the true size.
    kte->kte_size = size;
    if (size <= sizeof(kte->kte_room)) {
        kte->kte_data = kte->kte_room;
        // An entry from the pool may hold old data, and some makers leave fields unset.
        memset(kte->kte_room, 0, sizeof(kte->kte_room));
    } else {
        // The larger allocation can sleep, so a record made with PR_NOWAIT has to fit in kte_room.
        KASSERT(wait == PR_WAITOK);
        kte->kte_data = kmem_zalloc_array<char>(size);
    }
    kte->kte_header = {.ktr_len = size,
                       .ktr_version =
                           std::uint16_t((p->p_traceflag & KTR_VERSION) >> KTR_VERSION_SHIFT),
                       .ktr_type = ktr_type(facility),
                       .ktr_pid = p->p_pid,
                       .ktr_lid = l->l_lid};
    strlcpy(kte->kte_header.ktr_comm, p->p_comm, sizeof(kte->kte_header.ktr_comm));
    nanotime(&kte->kte_header.ktr_time);
    return kte;
}

static void free_entry(ktrace_entry *kte)
{
    if (kte->kte_data != kte->kte_room)
        kmem_free_array(kte->kte_data, kte->kte_size);
    pool_cache_put(kte_cache, kte);
}

void ktrace_free_batch(ktrace_queue *batch)
{
    std::size_t freed = 0;
    while (ktrace_entry *kte = batch->first()) {
        batch->remove(kte);
        freed += kte->kte_size;
        free_entry(kte);
    }
    // The entries are freed without the lock, which is then taken once for the whole sum.
    mutex_guard guard(ktrace_lock);
    queued_data -= freed;
}

inside_trace::inside_trace()
{
    KASSERT(!(curlwp->l_ktrflag & KTRF_INSIDE));
    curlwp->l_ktrflag |= KTRF_INSIDE;
}

inside_trace::~inside_trace()
{
    curlwp->l_ktrflag &= ~KTRF_INSIDE;
}

static void note_lost_record()
{
    mutex_guard guard(ktrace_lock);
    // Read under the lock, since tracing may have ended meanwhile.
    if (ktrace_file *ktd = curproc()->p_tracep) {
        ktd->ktd_error |= KTDE_ENOMEM;
        ktd->ktd_errcnt++;
    }
}

trace_record::trace_record(std::uint32_t facility, std::size_t size, int wait) : wait_(wait)
{
    // entry_ stays null, so the record tests false and its maker leaves it alone.
    if ((curlwp->l_ktrflag & KTRF_INSIDE) || is_killed(curlwp))
        return;
    curlwp->l_ktrflag |= KTRF_INSIDE;
    entry_ = make_entry(facility, size, wait);
    if (!entry_) {
        note_lost_record();
        curlwp->l_ktrflag &= ~KTRF_INSIDE;
    }
}

// Acts on a record that was never submitted; submit leaves entry_ null.
trace_record::~trace_record()
{
    if (!entry_)
        return;
    free_entry(entry_);
    curlwp->l_ktrflag &= ~KTRF_INSIDE;
}

static void writer_is_due(void *argument)
{
    mutex_guard guard(ktrace_lock);
    cv_signal(&static_cast<ktrace_file *>(argument)->ktd_cv);
}

/* Now, or soon, so that it finds some more. */
static void wake_writer(ktrace_file *ktd) REQUIRES(ktrace_lock)
{
    // With 101 records queued the writer wakes at once. With fewer a timer is set, unless one is
    // running already, so a steady flow of records cannot keep putting it off.
    if (ktd->ktd_qcount > ktd_delayqcnt) {
        ktd_wakeup(ktd);
    } else if (!callout_pending(&ktd->ktd_wakch)) {
        const int delay = ktd->ktd_flags & KTDF_INTERACTIVE ? ktd_intrwakdl : ktd_wakedelay;
        callout_reset(&ktd->ktd_wakch, mstohz(delay), writer_is_due, ktd);
    }
}

static void wait_for_writer(ktrace_file *ktd) LETS_GO(ktrace_lock)
{
    const proc *p = curproc();

    do {
        ktd->ktd_flags |= KTDF_WAIT;
        ktd_wakeup(ktd);
        const int error = cv_timedwait_sig(&ktd->ktd_sync_cv, &ktrace_lock, ktd_timeout * hz);
        if (error == EWOULDBLOCK) {
            // The writer did not answer in time. From now on ktraddentry passes over the wait for
            // this file, or each record could cost its thread five seconds more.
            ktd->ktd_flags |= KTDF_BLOCKING;
            static constinit message_limit limit = {};
            if (limit.allows())
                log(LOG_NOTICE, "ktrace timeout\n");
        }
        // A signal ends the wait as well. The record is in the queue already, so nothing is lost
        // by that.
        if (error)
            return;
    } while (p->p_tracep == ktd && (ktd->ktd_flags & (KTDF_WAIT | KTDF_DONE)) == KTDF_WAIT);
}

/* False: it is lost. */
static bool append_entry(ktrace_file *ktd, ktrace_entry *kte) REQUIRES(ktrace_lock)
{
    if (ktd->ktd_flags & KTDF_DONE)
        return false;
    // The count is tested before adding: at 1000 one more is accepted, at 1001 none. Data may
    // reach MOST_DATA, 4194304 bytes, but not pass it.
    if (ktd->ktd_qcount > ktd_maxentry || queued_data + kte->kte_size > MOST_DATA) {
        ktd->ktd_error |= KTDE_ENOSPC;
        ktd->ktd_errcnt++;
        return false;
    }
    ktd->ktd_queue.push_back(kte);
    ktd->ktd_qcount++;
    queued_data += kte->kte_size;
    return true;
}

static bool must_tell_personality()
{
    proc *p = curproc();
    // A quick look without the lock, as the flag is seldom set. The second look, under it, lets
    // just one thread answer true.
    if (!(p->p_traceflag & KTR_EMUL_PENDING))
        return false;
    mutex_guard guard(ktrace_lock); /* another thread may be about to do the same */
    const bool pending = p->p_traceflag & KTR_EMUL_PENDING;
    p->p_traceflag &= ~KTR_EMUL_PENDING;
    return pending;
}

static void ktraddentry(ktrace_entry *kte, bool may_wait)
{
    {
        mutex_guard guard(ktrace_lock);
        ktrace_file *ktd = curproc()->p_tracep;
        if (ktd && append_entry(ktd, kte)) {
            // The queue owns the entry now; null keeps it from being freed below.
            kte = nullptr;
            // wait_for_writer releases ktrace_lock while it sleeps, and the reference keeps ktd in
            // being for that time.
            ktdref(ktd);
            // Above half of either limit, 500 records or 2097152 bytes, a thread that may wait
            // does so, to let the writer catch up before records are lost.
            const bool crowded = ktd->ktd_qcount > ktd_maxentry / 2 || queued_data > MOST_DATA / 2;
            if (ktd->ktd_flags & KTDF_BLOCKING)
                ; /* whoever comes next shall not wait, either */
            else if (may_wait && (crowded || ktd->ktd_flags & KTDF_WAIT))
                wait_for_writer(ktd);
            else
                wake_writer(ktd);
            ktdrel(ktd);
        }
    }
    if (kte)
        free_entry(kte);
}

void trace_record::submit(bool may_wait)
{
    if (must_tell_personality()) {
        const char *name = curproc()->p_emul->e_name;
        const std::size_t length = strlen(name);
        if (ktrace_entry *first = make_entry(KTR_EMUL, length, wait_)) {
            // The name goes ahead of the record that caused it, with the same time, so that the
            // file stays in order.
            first->kte_header.ktr_time = entry_->kte_header.ktr_time;
            memcpy(first->kte_data, name, length);
            ktraddentry(first, false);
        }
    }
    ktraddentry(entry_, may_wait);
    // The entry is queued or freed by now, so the destructor must not touch it.
    entry_ = nullptr;
    curlwp->l_ktrflag &= ~KTRF_INSIDE;
}
