/*
 * Trace files, and how records get there.
 *
 * A thread makes the records of what it does, and puts them into the queue of its process's file.
 * The file's writer, a kernel thread, takes them from there, mostly many at once. A file is there
 * as long as a process uses it, or somebody who has it in hand; then the writer ends with it.
 *
 * Some files take nothing any more and never say so. When nobody uses such a one, its writer gives
 * up after a while.
 *
 * Whoever has locked nothing waits for a writer that falls behind, but not for one that has stopped
 * to answer. All others go on, and what no longer fits is lost; the writer tells the log.
 *
 * `ktrace_lock` guards the files, the queues, and which process uses which file for what. It is
 * taken inside a process's `p_lock`.
 */
#pragma once

#include "abi/ktrace.h"
#include "kern/alloc/pool.h"
#include "kern/hook/tracer.h"
#include "kern/sync/condvar.h"
#include "kern/time/timer/callout.h"
#include "lib/libkern/list.h"

struct file;
struct lwp;
struct uidinfo;

struct ktrace_entry {
    tailq_link<ktrace_entry> kte_list;
    ktr_header kte_header;
    char *kte_data;
    std::size_t kte_size;
    alignas(8) char kte_room[32]; /* for data that are that short */
};

using ktrace_queue = tailq<ktrace_entry, &ktrace_entry::kte_list>;

struct ktrace_file {
    list_link<ktrace_file> ktd_list; /* of those that are in use */
    unsigned ktd_flags;
    unsigned ktd_error; /* since the writer told of the last ones */
    int ktd_errcnt;
    int ktd_ref;
    int ktd_qcount;
    file *ktd_fp;
    uidinfo *ktd_user; /* who began it */
    lwp *ktd_writer;
    ktrace_queue ktd_queue;
    callout ktd_wakch;    /* wakes the writer, after a while; in the end, out of its last write */
    kcondvar ktd_sync_cv; /* for those who wait for the writer */
    kcondvar ktd_cv;      /* the writer waits for work */
};

/* `ktd_flags`. */
enum : unsigned {
    KTDF_WAIT = 0x1,        /* somebody waits for the writer */
    KTDF_DONE = 0x2,        /* nobody uses it */
    KTDF_BLOCKING = 0x4,    /* the writer does not answer */
    KTDF_INTERACTIVE = 0x8, /* a pipe: somebody is looking on */
    KTDF_GIVEN_UP = 0x10,   /* nobody uses it, and the writer had its time */
};

/* `ktd_error`. */
enum : unsigned {
    KTDE_ENOMEM = 0x1,
    KTDE_ENOSPC = 0x2, /* the queue was full */
};

/* `l_ktrflag`, the thread's own. */
enum : unsigned {
    KTRF_INSIDE = 0x1,      /* it is at work for the trace, which records nothing of that */
    KTRF_CSW_PENDING = 0x2, /* it fell asleep, at `l_ktrcsw`, and has to tell */
    KTRF_CSW_USER = 0x4,    /* on the way to user mode */
};

extern "C" {
int ktrace_common(lwp *, int operation, unsigned facilities, pid_t, file *);

/* Of a process, with its p_lock held unless it is the current one: its use of a file. */
void ktradref(proc *) REQUIRES(ktrace_lock);
void ktrderef(proc *) REQUIRES(ktrace_lock); /* it is traced no longer */

/* Nobody uses the file any more. `authorise`: but for whom the caller may not trace; EPERM. */
int ktrderefall(ktrace_file *, bool authorise) EXCLUDES(ktrace_lock);
}

/* The trace file that the open one is, with a reference. Null: it is none, or it is made one. */
ktrace_file *ktd_lookup(const file *) REQUIRES(ktrace_lock);
int ktd_obtain(file *, ktrace_file **) EXCLUDES(ktrace_lock);
void ktdrel(ktrace_file *) REQUIRES(ktrace_lock);
void ktdref(ktrace_file *) REQUIRES(ktrace_lock);
void ktd_wakeup(ktrace_file *) REQUIRES(ktrace_lock); /* the writer, now */
void ktd_attach(proc *, ktrace_file *) REQUIRES(ktrace_lock);

/* May the current thread trace the process? */
bool ktrcanset(proc *);

/* With p_lock held: system calls are recorded from now on, or not any more. */
void ktrace_calls_changed(proc *);

/*
 * A record in the making. Unless the thread is at work for the trace already, or was killed: then
 * it has other things to do than to wait for memory or a writer.
 */
class trace_record
{
public:
    /* With PR_NOWAIT it is lost where there is no memory. */
    trace_record(std::uint32_t facility, std::size_t size, int wait = PR_WAITOK);
    ~trace_record();
    trace_record(const trace_record &) = delete;
    trace_record &operator=(const trace_record &) = delete;

    explicit operator bool() const { return entry_; }
    ktr_header &header() { return entry_->kte_header; }
    char *data() { return entry_->kte_data; } /* zeroes */

    template <class T>
    T *as()
    {
        return reinterpret_cast<T *>(entry_->kte_data);
    }

    /* To the file. `may_wait`: the thread has nothing locked that others need. */
    void submit(bool may_wait = false);

private:
    ktrace_entry *entry_ = nullptr;
    const int wait_;
};

/* The thread is at work for the trace, for a scope. */
class inside_trace
{
public:
    inside_trace();
    ~inside_trace();
    inside_trace(const inside_trace &) = delete;
    inside_trace &operator=(const inside_trace &) = delete;
};

void ktrace_init_queue();
void ktrace_init_records();
void ktrace_free_batch(ktrace_queue *);
