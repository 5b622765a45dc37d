/*
 * What is the same in every driver of a disk: opening and closing partitions, the label, the
 * queue of transfers, crash dumps, and most of the requests of programs.
 *
 * A driver embeds a `dk_softc` in its record, lists what it does itself in a `dkdriver`, and
 * passes on what its device switches are asked for.
 *
 * Transfers wait in `sc_bufq` until dk_start() hands them to d_diskstart(), one at a time and by
 * one thread at a time. A driver that cannot take one now answers EAGAIN; that one stays in
 * `sc_deferred`, and is the first one when the driver calls dk_start() again. What has ended
 * goes to dk_done().
 *
 * `dk_openlock` of the disk guards the label and who has it open, `sc_iolock` the queue, the
 * deferred transfer, `sc_busy` and the statistics. Neither is held while the driver is called.
 */
#pragma once

#include "dev/disk/disk.h"
#include "kern/entropy/rndsource.h"
#include "kern/time/timer/ratecheck.h"
#include "uvm/pager/buf.h"

struct bufq;
struct modinfo;

struct dkdriver {
    void (*d_strategy)(buf *);
    void (*d_minphys)(buf *);
    int (*d_open)(dev_t, int flags, int mode, lwp *);
    int (*d_close)(dev_t, int flags, int mode, lwp *);
    int (*d_diskstart)(device *, buf *); /* EAGAIN or ENOMEM: later */
    /* The rest may be absent. */
    void (*d_iosize)(device *, int *bytes); /* of one write of a crash dump */
    /* No blocks: those from before leave the cache of the disk. */
    int (*d_dumpblocks)(device *, void *, daddr_t sector, int count);
    int (*d_lastclose)(device *);
    int (*d_discard)(device *, off_t position, off_t length);
    int (*d_firstopen)(device *, dev_t, int flags, int mode);
    void (*d_label)(device *, disklabel *); /* adds what it knows to a label that is made up */
};

enum : std::uint32_t {
    DKF_READY = 0x10000,
    DKF_LABELWRITABLE = 0x20000,
    DKF_LABELUPDATE = 0x40000, /* a label is being written */
    DKF_LABELWARN = 0x80000,
    DKF_LABELCHECK = 0x100000, /* compare labels with the size of the disk */
    DKF_DUMPREADY = 0x200000,
    DKF_KEEPLABEL = 0x400000,
    DKF_LABELVALID = 0x800000,
    DKF_NOENTROPY = 0x1000000,
    DKF_REWRITTEN = 0x2000000, /* somebody could write to all of the disk, its label too */
};

struct dk_softc {
    device *sc_dev;
    std::uint32_t sc_flags;
    char sc_xname[8];
    disk sc_dkdev;
    kmutex sc_iolock;
    bufq *sc_bufq GUARDED_BY(sc_iolock); /* the driver makes it */
    int sc_dtype;
    buf *sc_deferred GUARDED_BY(sc_iolock);
    /* 1: somebody starts transfers; 2: and shall look once more. */
    int sc_busy GUARDED_BY(sc_iolock);
    rndsource sc_rnd_source;
    message_limit sc_complaints[2]; /* of failed writes, and reads */
};

enum : int { DKDUMP_NESTED = 0x1 }; /* on behalf of a dump to a part of this disk */

extern const modinfo dk_subr_modinfo;

extern "C" {
extern bool dk_dumping;

void dk_init(dk_softc *, device *, int type);
void dk_attach(dk_softc *);
void dk_detach(dk_softc *);

int dk_open(dk_softc *, dev_t, int flags, int mode, lwp *);
int dk_close(dk_softc *, dev_t, int flags, int mode, lwp *);
int dk_ioctl(dk_softc *, dev_t, unsigned long command, void *data, int flags, lwp *);
int dk_size(dk_softc *, dev_t); /* of swap space, in blocks; or -1 */
int dk_dump(dk_softc *, dev_t, daddr_t, void *, std::size_t, int flags);
int dk_discard(dk_softc *, dev_t, off_t position, off_t length);

void dk_strategy(dk_softc *, buf *);
int dk_strategy_defer(dk_softc *, buf *); /* only queues it. 1: there was nothing to queue */
bool dk_strategy_pending(dk_softc *);
void dk_start(dk_softc *, buf *); /* with a new transfer, or null */
void dk_done(dk_softc *, buf *);
void dk_drain(dk_softc *); /* what waits fails */

void dk_getdefaultlabel(dk_softc *, disklabel *);
void dk_getdisklabel(dk_softc *, dev_t);
}

/* -1: it can be queued. Else it has ended, with this error. */
int dk_translate(dk_softc *, buf *);
