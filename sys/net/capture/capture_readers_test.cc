/*
 * Plays two readers of one descriptor in a single thread. The descriptor is built by hand, with
 * bd_reading set as if somebody were copying; a read and a flush must then leave the hold buffer
 * alone, and once the flag is cleared the next read empties it.
 */
#include "io/descriptor/file.h"
#include "kern/test/ktest.h"
#include "net/capture/capture.h"
#include "uvm/uio.h"

/* While one reader copies, another one's time is over, and the descriptor is flushed. */
KTEST(what_a_reader_copies_is_left_to_him)
{
    static bpf_desc d;
    static char packets[64], copy[64];
    file fp = {};

    callout_init(&d.bd_callout, CALLOUT_MPSAFE);
    cv_init(&d.bd_cv, "bpf");
    mutex_init(&d.bd_mtx, MUTEX_DEFAULT, IPL_SOFTNET);
    mutex_init(&d.bd_buf_mtx, MUTEX_DEFAULT, IPL_VM);
    fp.f_data = &d;
    d.bd_bufsize = sizeof(packets);
    d.bd_hbuf = packets;
    d.bd_hlen = 40;
    d.bd_reading = true;
    // One tick, as 0 would let the read wait for ever.
    d.bd_rtout = 1;

    buffer_uio uio(UIO_READ, copy, sizeof(copy), 0);
    KCHECK_EQ(bpf_read(&fp, nullptr, &uio, nullptr, 0), 0);
    KCHECK_EQ(uio.uio_resid, sizeof(copy));
    bpf_flush(&d);
    KCHECK(d.bd_hbuf == packets && d.bd_hlen == 40 && d.bd_reading && !d.bd_fbuf);

    /* The next one gets what is left. */
    d.bd_reading = false;
    // The same uio goes on: 64 bytes of room less 40 leave 24.
    KCHECK_EQ(bpf_read(&fp, nullptr, &uio, nullptr, 0), 0);
    KCHECK_EQ(uio.uio_resid, sizeof(copy) - 40);
    KCHECK(!d.bd_hbuf && d.bd_fbuf == packets && !d.bd_reading);

    callout_destroy(&d.bd_callout);
    cv_destroy(&d.bd_cv);
    mutex_destroy(&d.bd_buf_mtx);
    mutex_destroy(&d.bd_mtx);
}
