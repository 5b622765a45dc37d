/*
 * What each user has: processes, threads, locks, semaphores, socket buffers, message queues,
 * terminals. A user's record is made before any process gets his id, and stays for ever: pointers
 * to it are always good, and who counts does not wait for memory.
 *
 * What one user could fill has a limit for each: uid_take() keeps it, and uid_take_place() keeps
 * that of all users together as well. Of processes, threads and semaphores the `chg` functions only
 * tell the count: what their callers allow depends on more than the user.
 */
#pragma once

#include "abi/types.h"

struct kauth_cred;

struct uidinfo {
    uidinfo *ui_hash;
    uid_t ui_uid;
    volatile unsigned ui_proccnt;
    volatile unsigned ui_lwpcnt; /* beside the first ones of processes */
    volatile unsigned ui_lockcnt;
    volatile unsigned ui_semcnt;
    volatile unsigned ui_semnamecnt; /* semaphores with a name */
    volatile unsigned ui_filecnt;
    volatile unsigned ui_sentfilecnt; /* open files in messages */
    volatile unsigned ui_waitingcnt;  /* connections that nobody has accepted */
    volatile unsigned ui_tracecnt;    /* trace files */
    volatile unsigned ui_timercnt;    /* of event queues */
    volatile unsigned ui_aiocnt;      /* asynchronous requests that wait */
    volatile unsigned ui_ptycnt;      /* masters of pseudo-terminals */
    volatile unsigned ui_sbsize;      /* bytes that the user's socket buffers may have */
    volatile unsigned ui_packetsize;  /* the memory of what is in them */
    volatile unsigned ui_mqsize;      /* bytes that the user's message queues may take */
    volatile unsigned ui_ttysize;     /* bytes that long queues of terminals take */
    volatile unsigned ui_callsize;    /* bytes that calls keep; see io/descriptor/call_buffer.h */
    unsigned ui_pages;                /* that the user's processes hold; see uvm/page/victim.cc */
    int ui_execcnt; /* programs whose arguments are on their way; see kern/exec/execsw.cc */
};

extern "C" {
void uid_init();

uidinfo *uid_find(uid_t);                /* makes the record if there is none, and may sleep */
uidinfo *uid_lookup(uid_t);              /* null: there is none */
uidinfo *uid_acting(const kauth_cred *); /* who acts with a process's credentials */

/* Return the new count, of a user who has a record. */
int chgproccnt(uid_t, int change);
int chglwpcnt(uid_t, int change);
int chgsemcnt(uid_t, int change);

/* `amount` more for the user. False: he would have more than `most`, and gets nothing. */
bool uid_take(uidinfo *, volatile unsigned uidinfo::*count, std::uint64_t amount,
              std::uint64_t most);
void uid_give(uidinfo *, volatile unsigned uidinfo::*count, std::uint64_t amount);

/*
 * One of `all` places that the users share, of which `taken` are taken. Null: there is none for
 * this user; else it is the user, to give the place back for.
 */
uidinfo *uid_take_place(const kauth_cred *, volatile unsigned uidinfo::*count,
                        volatile unsigned *taken, unsigned all);
void uid_give_place(uidinfo *, volatile unsigned uidinfo::*count, volatile unsigned *taken);

/* A buffer's size changes from *high_water to `to`; 0: the user would have more than the limit. */
int chgsbsize(uidinfo *, unsigned long *high_water, unsigned long to, std::uint64_t limit);
}
