/*
 * Character queues: rings of bytes of a fixed size. A byte may be quoted, which is kept in a map
 * beside the ring and travels as TTY_QUOTE above the byte.
 *
 * An empty queue has no first and no last character, and starts again at the ring's beginning. A
 * queue has no lock: those of terminals are used under tty_lock.
 */
#pragma once

#include <cstdint>

inline constexpr int TTY_QUOTE = 0x100;

struct clist {
    std::uint8_t *c_first; /* the next to be taken */
    std::uint8_t *c_last;  /* where the next is stored */
    std::uint8_t *c_start;
    std::uint8_t *c_end;
    std::uint8_t *c_quote; /* a bit for each place of the ring, or null */
    std::int32_t c_count;
    std::int32_t c_size;
};

extern "C" {
int clalloc(clist *, int size, int quotes); /* sleeps; always 0 */
bool clalloc_now(clist *, int size, int quotes);
void clfree(clist *);

int getc(clist *);                                    /* -1: empty, as for unputc() */
int putc(int c, clist *);                             /* -1: full */
int b_to_q(const std::uint8_t *, int count, clist *); /* returns how many did not fit */
int q_to_b(clist *, std::uint8_t *, int count);       /* returns how many there were */
int ndqb(const clist *, int mask);                    /* those that lie in one piece in front */
void ndflush(clist *, int count);                     /* drop the first ones */
int unputc(clist *);                                  /* take back the last one */

/* Walk through a queue; one at a time in all of the system, under tty_lock. Null: the end. */
std::uint8_t *firstc(clist *, int *c);
std::uint8_t *nextc(clist *, std::uint8_t *, int *c);
/* The same, through so many at the end. */
std::uint8_t *lastc(clist *, int count, int *c);
/* How many stand behind the last such character; no more than `most` are looked at. */
int countc_behind(const clist *, int last, int most);

/* Is one of these first characters quoted, which lie in one piece? A neighbour may be meant. */
bool maybe_quoted(const clist *, int count);

void catq(clist *from, clist *to); /* what does not fit is lost */
}
