/*
 * Sending without copying: the pages of a program's buffer are lent to the packet, mapped
 * read-only into the kernel. Off unless `sock_loan_thresh` says from how many bytes on.
 *
 * A packet buffer with lent pages may be freed anywhere. A thread unmaps and returns them.
 */
#pragma once

struct mbuf;
struct uio;

extern "C" {
extern int sock_loan_thresh; /* bytes; -1: never */
extern int somaxkva;         /* kernel address space for lent pages */

void soloan_init();
void soloan_start(); /* the thread */
void soloan_set_maximum(int);

/* Put the start of the current piece into an mbuf. The bytes, or 0: copy them. */
unsigned soloan(uio *, mbuf *, unsigned space);
}
