/*
 * Futexes: programs sleep until a word of their memory changes. A lock that is free or taken is
 * their own business; they only call the kernel to wait, and to wake who waits.
 *
 * The kernel does not know the words. It has a record of one while somebody waits for it, and
 * finds it by the word's place in memory. A waiter looks at the word once more with the record's
 * queue locked. Who wakes has changed the word before he looks for the record, so that he finds
 * the waiter, or the waiter finds the change.
 */
#pragma once

struct lwp;

extern "C" {
void futex_sys_init();

/* The thread leaves its program: the words that it holds tell so, and who waits for them hears. */
void futex_release_all_lwp(lwp *);
}
