/*
 * What each user has: processes, threads, locks, semaphores, socket buffers, message queues,
 * terminals. A user's record is made before any process gets his id, and stays for ever: pointers
 * to it are always good, and who counts does not wait for memory.
 */
#pragma once

#include "abi/types.h"
#include "machine/atomic.h"

struct kauth_cred;

struct uidinfo {
    uidinfo *ui_hash;
    uid_t ui_uid;
    volatile unsigned ui_proccnt;
    volatile unsigned ui_lwpcnt; /* beside the first ones of processes */
    volatile unsigned ui_lockcnt;
    volatile unsigned ui_semcnt;
    volatile unsigned ui_filecnt;
    volatile unsigned ui_tracecnt; /* trace files */
    volatile unsigned ui_timercnt; /* of event queues */
    volatile unsigned ui_aiocnt;   /* asynchronous requests that wait */
    volatile unsigned ui_sbsize;   /* bytes */
    volatile unsigned ui_mqsize;   /* bytes that the user's message queues may take */
    volatile unsigned ui_ttysize;  /* bytes that long queues of terminals take */
    unsigned ui_pages;             /* that the user's processes hold; see uvm/page/victim.cc */
    int ui_execcnt; /* programs whose arguments are on their way; see kern/exec/execsw.cc */
};

extern "C" {
void uid_init();

uidinfo *uid_find(uid_t);   /* makes the record if there is none, and may sleep */
uidinfo *uid_lookup(uid_t); /* null: there is none */

/* Return the new count, of a user who has a record. */
int chgproccnt(uid_t, int change);
int chglwpcnt(uid_t, int change);
int chgsemcnt(uid_t, int change);
int chglockcnt(uid_t, int change);

/*
 * One more of the places in a table that all users share. Null: the user has as many as he may
 * have; else it is the user, to give the place back for.
 */
uidinfo *uid_take_place(const kauth_cred *, volatile unsigned uidinfo::*count, unsigned all);

/* A buffer's size changes from *high_water to `to`; 0: the user would have more than the limit. */
int chgsbsize(uidinfo *, unsigned long *high_water, unsigned long to, std::uint64_t limit);
}

inline void uid_give_place(uidinfo *user, volatile unsigned uidinfo::*count)
{
    atomic_dec_uint(&(user->*count));
}
