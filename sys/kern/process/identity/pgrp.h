/*
 * Process groups and sessions, which job control is made of. `pg_jobc` counts those members of
 * a group that have a guardian: a parent in another group of the session, who can continue
 * them when they are stopped. A group without any is orphaned; its stopped members are woken
 * with SIGHUP, and the terminal cannot stop it any more. Members count from their fork until
 * they are SDEAD.
 *
 * All of it is guarded by proc_lock, and the members of a group by tty_lock too, so that a
 * terminal can signal its foreground group.
 */
#pragma once

#include "abi/types.h"
#include "kern/sync/mutex.h"

struct pgrp;
struct proc;
struct session;
struct tty;

extern "C" kmutex proc_lock;

enum : unsigned { S_LOGIN_SET = 0x1 };

/* The link by which a group keeps the terminals in whose foreground it is. */
enum class tty_link { foreground };

/* What a listing of processes tells of a terminal. */
struct terminal_facts {
    dev_t device;
    pid_t foreground; /* group; -1: none */
    const session *controls;
};

/* How the core talks to the terminal of a session; terminals fill it in. */
struct session_terminal_ops {
    void (*forget_group)(pgrp *);   /* it has no members; with tty_lock held */
    void (*leader_ends)(session *); /* with proc_lock held, which it gives up for a while */
    terminal_facts (*describe)(const tty *);
};

extern const session_terminal_ops session_terminal;

extern "C" {
extern kmutex tty_lock; /* spins; taken inside proc_lock */

/* Make a group of the process's own, or join one. EPERM, ESRCH, EACCES. */
int proc_enterpgrp(proc *caller, pid_t, pid_t group, bool new_session);
void proc_leavepgrp(proc *) RELEASES(proc_lock);

void pg_delete(pid_t) RELEASES(proc_lock); /* if it has no members */
}

/* Keep the counts right: a process begins, ends, or gets another parent. */
void pg_member_begins(proc *) REQUIRES(proc_lock);
void pg_member_ends(proc *) REQUIRES(proc_lock);
void pg_member_reparented(proc *p, const proc *old_parent) REQUIRES(proc_lock);
