/*
 * Open files on their way from one process to another.
 *
 * Programs see descriptors in a control message. While it waits in a socket, pointers to the files
 * stand in their place, each with a reference that `f_msgcount` counts, too, and with one of the
 * sender's places. Whoever throws such a message away may hold locks under which no file can be
 * closed, so the collector's thread does that. It also finds sockets that only messages in each
 * other still refer to.
 */
#pragma once

#include "kern/sync/condvar.h"
#include "lib/libkern/list.h"
#include <span>

struct file;
struct lwp;
struct mbuf;

extern "C" {
extern volatile unsigned unp_rights; /* references in messages */
extern int unp_defer;                /* sockets that the collector is looking at */

/*
 * Descriptors to files, in the one message that the chain may hold; and back, for a receiver. If
 * that fails, the chain refers to no file, and is the caller's as before.
 */
int unp_internalize(mbuf *control);
int unp_externalize(mbuf *rights, lwp *, int flags);

/* The chain's messages are thrown away, which the caller does. */
void unp_dispose(mbuf *chain);

void unp_discard_later(file *); /* which nothing refers to but the caller */
void unp_watch();               /* there are files in messages */
void unp_start_collector();
}

/* The files in an mbuf; none if it holds no such message. */
std::span<file *> rights_in(mbuf *);
