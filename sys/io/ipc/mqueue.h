/*
 * POSIX message queues: messages wait in them, the most urgent first, whoever sent them.
 *
 * A queue has a name until it is unlinked, and may be opened by it. It ends when it has neither a
 * name nor an open file. One process at a time can be registered for a signal that tells of a
 * message in an empty queue, which nobody waits for.
 *
 * `mqlist_lock` guards the names, `mq_mtx` the queue. Name, limits and owner never change. Lock
 * order: `mqlist_lock`, `mq_mtx`. Nobody holds them while he copies from or to a program.
 */
#pragma once

#include "abi/mqueue.h"
#include "abi/sigevent.h"
#include "io/descriptor/file.h"
#include "io/descriptor/select.h"
#include "io/descriptor/sleepers.h"
#include "kern/base/annotations.h"
#include "kern/sync/mutex.h"

struct kauth_cred;
struct proc;
struct uidinfo;

inline constexpr std::size_t MQ_NAMELEN = 256;
inline constexpr std::size_t MQ_DEF_MSGSIZE = 1024; /* with the header */
inline constexpr std::size_t MQ_HEADER = 20;        /* of a message, as limits count it */
inline constexpr unsigned MQ_PQSIZE = 32;

/* `mq_flags`, beside the flags that the queue was created with. */
enum : std::int32_t {
    MQ_UNLINKED = 0x10000000,
    MQ_RECEIVE = 0x20000000, /* only shown: somebody waits for a message */
};

struct mq_msg {
    tailq_link<mq_msg> msg_queue;
    std::size_t msg_len;
    unsigned msg_prio;
    char msg_text[];
};
static_assert(sizeof(mq_msg) <= MQ_HEADER);

/*
 * A process as its queues know it. Files that it opened may still be open in others when it is
 * gone.
 */
struct mqueue_process {
    /* Null: gone. Changes under proc_lock, but a process is sure of itself. */
    proc *volatile process;
    volatile unsigned references; /* of the process, files that it opened, its registrations */
};

struct mqueue {
    list_link<mqueue> mq_list; /* of those with a name */
    char mq_name[MQ_NAMELEN];
    kmutex mq_mtx;
    kcondvar mq_send_cv; /* receivers wait here for a message */
    kcondvar mq_recv_cv; /* senders wait here for room */
    file_sleepers mq_sleepers GUARDED_BY(mq_mtx);
    unsigned mq_receivers GUARDED_BY(mq_mtx); /* those who wait */
    mq_attr mq_attrib WRITES_GUARDED_BY(mq_mtx);
    selinfo mq_rsel;
    selinfo mq_wsel;

    /* Who is to be told of a message; null: nobody. By which file it was registered. */
    mqueue_process *mq_notify_proc GUARDED_BY(mq_mtx);
    const file *mq_notify_file GUARDED_BY(mq_mtx);
    kauth_cred *mq_notify_cred GUARDED_BY(mq_mtx); /* by whose right */
    sigevent mq_sig_notify GUARDED_BY(mq_mtx);

    mode_t mq_mode;
    uid_t mq_euid;
    gid_t mq_egid;
    uidinfo *mq_owner; /* is charged for all the room that the queue may take */
    unsigned mq_refcnt GUARDED_BY(mq_mtx);

    /*
     * A list for each priority below MQ_PQSIZE, in the order of arrival: the k-th for priority
     * MQ_PQSIZE - k, and its bit k - 1 tells whether it has any. The first one is for the higher
     * priorities, which may be allowed, and is sorted.
     */
    tailq<mq_msg, &mq_msg::msg_queue> mq_head[1 + MQ_PQSIZE] GUARDED_BY(mq_mtx);
    std::uint32_t mq_bitmap GUARDED_BY(mq_mtx);

    timespec mq_atime GUARDED_BY(mq_mtx); /* last receive, also if it failed */
    timespec mq_mtime GUARDED_BY(mq_mtx); /* last send */
    timespec mq_btime;
};

/* What an open file of a queue has. */
struct mqueue_open {
    mqueue *queue;
    mqueue_process *opener; /* whose limit it counts for */
};

extern int mq_prio_max;
extern int mq_max_msgsize;

/* The queue behind a descriptor that is open for that; null: it is none. */
mqueue *mqueue_of(const file *, unsigned mode);

mqueue_process *mqueue_process_hold(); /* the current one */
void mqueue_process_release(mqueue_process *);

void mqueue_messages_init();
void mqueue_messages_fini();
void mqueue_free_message(mq_msg *);

/* Nobody is to be told any more. */
void mqueue_unregister(mqueue *mq) REQUIRES(mq->mq_mtx);
/* The process closes a descriptor of the file, by which it may have registered. */
void mqueue_process_closes(const proc *, const file *);

extern "C" void mqueue_print_list(void (*print)(const char *, ...)); /* for the debugger */

extern const struct modinfo mqueue_modinfo;
