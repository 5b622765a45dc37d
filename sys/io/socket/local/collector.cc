/*
 * Closes files that were in messages which somebody threw away, and finds rings: sockets that only
 * messages refer to, where those messages wait in just such sockets.
 *
 * A collection looks at these suspects alone. A suspect is within reach if one of the messages that
 * refer to it is not in the queue of a suspect, wherever it may be: in another socket or in the
 * hands of a thread. So is what waits in a suspect within reach. The others are a ring, which
 * nobody can get at any more. That holds only if no suspect was received or sent meanwhile; else
 * all is left for the next time.
 */
#include "io/descriptor/file.h"
#include "io/mbuf/mbuf.h"
#include "io/socket/domain.h"
#include "io/socket/local/rights.h"
#include "io/socket/local/unpcb.h"
#include "io/socket/socket.h"
#include "kern/alloc/kmem.h"
#include "kern/thread/kthread.h"
#include "kern/time/clock/ticks.h"
#include "libc/gen/rb_tree.h"
#include "machine/atomic.h"
#include "vfs/mount/fstrans.h"
#include "vfs/mount/mount.h"

namespace
{

struct suspect {
    rb_node node;
    file *fp;          /* with a reference of the collector's */
    unsigned messages; /* that refer to it */
    unsigned found;    /* messages that refer to it in the queues of suspects */
    bool within_reach;
    suspect *next; /* whose queue is to be searched */
};

/* Sockets by where they are in memory. */
struct by_file {
    static int compare(const suspect &a, const file *fp) { return rb_order(a.fp, fp); }
    static int compare(const suspect &a, const suspect &b) { return compare(a, b.fp); }
};

struct collection {
    suspect *suspects;
    unsigned room;
    unsigned count;
    sorted_tree<suspect, &suspect::node, by_file> tree;

    std::span<suspect> all() const { return {suspects, count}; }
};

} // namespace

constinit int unp_defer = 0;

static constinit file *unp_thread_discard GUARDED_BY(filelist_lock) = nullptr;
static constinit kcondvar unp_thread_cv = {};
static constinit volatile bool
    unp_thread_idle WRITES_GUARDED_BY(filelist_lock) = false; /* nothing is in a message */

static socket *socket_of(const file *fp)
{
    return static_cast<socket *>(fp->f_data);
}

/* The socket's lock covers the connections that wait to be accepted, too: who gets it gets them. */
template <class Action>
static void for_each_end(socket *so, Action action) REQUIRES(lock_of(so))
{
    action(so);
    for (socket &waiting : so->so_partialq)
        action(&waiting);
    for (socket &waiting : so->so_completeq)
        action(&waiting);
}

template <class Action>
static void for_each_carried(const socket *so, Action action) REQUIRES(lock_of(so))
{
    for (mbuf *record = so->so_rcv.sb_mb; record; record = record->m_nextpkt)
        for (mbuf *m = record; m; m = m->m_next)
            for (file *fp : rights_in(m))
                action(fp);
}

/* With the file locked, unless it is a first look. */
static bool is_only_in_messages(const file *fp)
{
    return fp->f_msgcount > 0 && fp->f_msgcount == fp->f_count && fp->f_type == DTYPE_SOCKET;
}

/* Mark the file, and take a reference by which it stays. */
static bool take_suspect(suspect *s, file *fp)
{
    mutex_guard guard(fp->f_lock);
    if (!is_only_in_messages(fp) || socket_of(fp)->so_proto->pr_domain != &unixdomain)
        return false;
    *s = {.node = {}, .fp = fp, .messages = fp->f_msgcount};
    fp->f_count++;
    atomic_or_uint(&fp->f_flag, FSCAN);
    return true;
}

/* A file that is sent loses its mark. */
static bool was_left_alone(const suspect &s)
{
    mutex_guard guard(s.fp->f_lock);
    return s.fp->f_flag & FSCAN && s.fp->f_msgcount == s.messages &&
           s.fp->f_count == s.messages + 1;
}

static void take_suspects(collection *c)
{
    {
        mutex_guard guard(filelist_lock);
        for (const file &fp : filehead)
            c->room += is_only_in_messages(&fp);
    }
    if (c->room == 0)
        return;
    c->suspects = kmem_zalloc_array<suspect>(c->room);

    mutex_guard guard(filelist_lock);
    for (file &fp : filehead)
        if (c->count < c->room && is_only_in_messages(&fp) &&
            take_suspect(&c->suspects[c->count], &fp))
            c->tree.insert(&c->suspects[c->count++]);
}

/* The suspects that wait in a suspect's queue. */
template <class Action>
static void search_messages(const collection &c, const suspect &in, Action action)
{
    socket *so = socket_of(in.fp);
    solockacquire(so);
    for_each_end(so, [&](const socket *end) REQUIRES(lock_of(end)) {
        for_each_carried(end, [&](const file *fp) {
            if (suspect *found = c.tree.find(fp))
                action(found);
        });
    });
    solockrelease(so);
}

static void find_what_is_within_reach(const collection &c)
{
    for (const suspect &s : c.all())
        search_messages(c, s, [](suspect *found) { found->found++; });

    suspect *next = nullptr;
    auto reach = [&next](suspect *s) {
        if (s->within_reach)
            return;
        s->within_reach = true;
        s->next = next;
        next = s;
    };
    for (suspect &s : c.all())
        if (s.found < s.messages)
            reach(&s);
    while (const suspect *s = next) {
        next = s->next;
        search_messages(c, *s, reach);
    }
}

/* Its messages' files go to the discarded ones. */
static void flush_queues(socket *so)
{
    solockacquire(so);
    for (socket *full = so; full;) {
        full = nullptr;
        for_each_end(so, [&full](socket *end) REQUIRES(lock_of(end)) {
            if (end->so_rcv.sb_cc > 0)
                full = end;
        });
        if (full)
            sorflush(full); /* which unlocks for a moment */
    }
    solockrelease(so);
}

static bool were_left_alone(const collection &c)
{
    for (const suspect &s : c.all())
        if (!was_left_alone(s))
            return false;
    return true;
}

static void collect_rings()
{
    collection c = {};
    take_suspects(&c);
    unp_defer = int(c.count);
    find_what_is_within_reach(c);
    if (were_left_alone(c))
        for (const suspect &s : c.all())
            if (!s.within_reach)
                flush_queues(socket_of(s.fp));
    unp_defer = 0;
    for (const suspect &s : c.all())
        closef(s.fp);
    if (c.suspects)
        kmem_free_array(c.suspects, c.room);
}

void unp_discard_later(file *fp)
{
    mutex_guard guard(filelist_lock);
    KASSERT(fp->f_unpcount == 0);
    fp->f_unpcount = 1;
    fp->f_unplist = unp_thread_discard;
    unp_thread_discard = fp;
    cv_signal(&unp_thread_cv);
}

/* Nothing may keep this thread for long, not even the close of a socket that lingers. */
static void close_quickly(file *fp)
{
    if (fp->f_type == DTYPE_VNODE || fp->f_type == DTYPE_MISC) {
        file_leave_to_errand(fp, [](file *left) { closef(left); });
        return;
    }
    if (fp->f_type == DTYPE_SOCKET) {
        socket *so = socket_of(fp);
        solockacquire(so);
        so->so_state |= SS_NONBLOCK;
        solockrelease(so);
    }
    closef(fp);
}

/* Nothing is locked while a file is closed. */
static void close_discarded() LETS_GO(filelist_lock)
{
    while (file *fp = unp_thread_discard) {
        unp_thread_discard = fp->f_unplist;
        fp->f_unplist = nullptr;
        fp->f_unpcount = 0;
        mutex_exit(&filelist_lock);
        close_quickly(fp);
        mutex_enter(&filelist_lock);
    }
}

void unp_watch()
{
    membar_sync(); /* after `unp_rights` was raised */
    if (!unp_thread_idle)
        return;
    mutex_guard guard(filelist_lock);
    cv_signal(&unp_thread_cv);
}

/* While anything is in a message, somebody may close the last descriptor of a ring. */
static void wait_for_work() LETS_GO(filelist_lock)
{
    unp_thread_idle = true;
    membar_sync(); /* before `unp_rights` is read */
    if (unp_rights == 0)
        cv_wait(&unp_thread_cv, &filelist_lock);
    unp_thread_idle = false;
    if (!unp_thread_discard)
        cv_timedwait(&unp_thread_cv, &filelist_lock, hz);
}

static void unp_thread(void *)
{
    mutex_enter(&filelist_lock);
    for (;;) {
        if (!unp_thread_discard)
            wait_for_work();
        close_discarded();
        mutex_exit(&filelist_lock);
        collect_rings();
        fstrans_lwp_dtor(curlwp); /* or a mount that goes would stay until the next file is lost */
        mutex_enter(&filelist_lock);
    }
}

void unp_start_collector()
{
    cv_init(&unp_thread_cv, "unpgc");
    if (int error =
            kthread_create({.function = unp_thread, .flags = KTHREAD_MPSAFE}, nullptr, "unpgc"))
        panic("uipc_init %d", error);
}
