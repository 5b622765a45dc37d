/*
 * Prints a queue's state for the debugger without taking a lock, and recounts the queued notes to
 * show where the list and `kq_count` disagree.
 */
#include "io/event/queue.h"
#include "lib/libkern/snprintb.h"

void kqueue_printit(kqueue *kq, bool, void (*print)(const char *, ...)) SYSTEM_STANDS_STILL
{
    const unsigned counted = kq->kq_count & KQ_COUNT;
    unsigned count = 0;

    print("kqueue %p (restart=%d count=%u):\n", kq, kq->kq_fdp->fd_closing > 0, counted);
    print("  Queued knotes:\n");
    for (const knote &kn : kq->kq_head) {
        const unsigned long id = kn.kn_kevent.ident;
        char status[80];

        snprintb(status, sizeof(status), KN_BITS, kn.kn_status);
        print("    knote %p: kq=%p status=%s\n", &kn, kn.kn_kq, status);
        print("      id=0x%lx (%lu) filter=%d\n", id, id, int(kn.kn_kevent.filter));
        if (kn.kn_kq != kq)
            print("      !!! kn->kn_kq != kq\n");
        // A scan's marker is on the list but never in the count. A note that a scan has just taken
        // is off the list, yet still counts.
        count += !(kn.kn_status & KN_MARKER);
    }
    if (count != counted)
        print("  !!! count(%u) != KQ_COUNT(%u)\n", count, counted);
}
