/*
 * Drives disks through their device entry points against a simulated target that can fail, hold,
 * slow down or garble its answers. A test creates a target, takes its sd_softc, sets a fault, a
 * hook or holds, and then looks at errors, command counts and queue state. With holds set, a
 * command stays in held until the test passes it to scsipi_done itself; holds has to be cleared
 * before the last answer, or the next command would be held too. Threads run functions without
 * captures, so what they share with a test is their argument or static.
 */
#include "abi/errno.h"
#include "abi/stat.h"
#include "dev/scsi/bus.h"
#include "dev/tree/device_impl.h"
#include "io/descriptor/open_flags.h"
#include "kern/alloc/kmem.h"
#include "kern/auth/cred.h"
#include "kern/base/system.h"
#include "kern/print/kprintf.h"
#include "kern/test/ktest.h"
#include "kern/test/scsi_target.h"
#include "kern/test/threads.h"
#include "kern/time/clock/ticks.h"
#include "lib/libkern/string.h"
#include "uvm/map/map.h"
#include "uvm/pager/buf.h"
#include "uvm/uio.h"
#include "vfs/mount/mount.h"
#include "vfs/vnode/spec.h"
#include "vfs/vnode/vnode.h"
#include <initializer_list>
#include <utility>

static constexpr int BLOCK = 512;
static constexpr std::uint8_t START_STOP_UNIT = 0x1b, WRITE_10 = 0x2a, SYNCHRONIZE_CACHE = 0x35;

static dev_t number_of(const sd_softc *sd, int part = RAW_PART)
{
    return MAKEDISKDEV(8, device_unit(sd->sc_dksc.sc_dev), part);
}

static int open(const sd_softc *sd)
{
    return cdev_open(number_of(sd), FREAD | FWRITE, S_IFCHR, curlwp);
}

static int close(const sd_softc *sd)
{
    return cdev_close(number_of(sd), FREAD | FWRITE, S_IFCHR, curlwp);
}

// Moves length bytes between kernel memory and the disk, starting at a block number. A transfer
// that reports success but leaves a residue gives -1, which is no errno, so a short one fails a
// check against 0.
static int raw(dev_t dev, uio_rw direction, int block, void *data, int length)
{
    iovec piece = {as_user_ptr(data), std::uint32_t(length)};
    uio uio = {.uio_iov = &piece,
               .uio_iovcnt = 1,
               .uio_offset = off_t{block} * BLOCK,
               .uio_resid = std::size_t(length),
               .uio_rw = direction,
               .uio_vmspace = &vmspace0};
    const int error = direction == UIO_READ ? cdev_read(dev, &uio, 0) : cdev_write(dev, &uio, 0);
    return error == 0 && uio.uio_resid != 0 ? -1 : error;
}

/* Nothing is left over of any command. */
static void check_idle(const scsi_target *t, const sd_softc *sd)
{
    // Each freeze must have had its thaw and each place must be given back: one leftover could
    // stall a later command without any error of its own.
    const scsipi_periph *periph = sd->sc_periph;
    KCHECK_EQ(t->channel.chan_openings, 1);
    KCHECK(t->channel.chan_queue.empty() && t->channel.chan_complete.empty());
    KCHECK_EQ(t->channel.chan_qfreeze, 0);
    KCHECK_EQ(periph->periph_qfreeze, 0);
    KCHECK_EQ(periph->periph_active, 0);
    KCHECK_EQ(periph->periph_sent, 0);
    KCHECK_EQ(periph->periph_waiting, 0);
    KCHECK_EQ(periph->periph_flags &
                  (PERIPH_SENSE | PERIPH_RECOVERING | PERIPH_UNTAG | PERIPH_RECOVERY_ACTIVE),
              0);
}

/* Whatever happens to a command: the program gets an error, or the right data. */
KTEST(a_fault_is_an_error_or_is_overcome)
{
    static constexpr struct {
        scsi_outcome outcome;
        bool overcome; /* one that passes */
    } faults[] = {
        {{.error = XS_TIMEOUT}, true},
        {{.error = XS_SELTIMEOUT}, true},
        {{.error = XS_RESET}, true},
        {{.error = XS_REQUEUE}, true},
        {{.error = XS_RESOURCE_SHORTAGE}, true},
        {{.error = XS_BUSY, .status = 0x08}, true},
        {{.error = XS_BUSY, .status = SCSI_QUEUE_FULL}, true},
        {{.error = XS_BUSY, .status = SCSI_CHECK, .key = SKEY_ABORTED_COMMAND}, true},
        {{.error = XS_BUSY, .status = SCSI_CHECK, .key = SKEY_MEDIUM_ERROR, .asc = 0x11}, false},
        {{.error = XS_SENSE, .key = SKEY_UNIT_ATTENTION, .asc = 0x28}, true},
        {{.error = XS_SENSE, .key = SKEY_NOT_READY, .asc = 0x04, .ascq = 0x02}, true},
        {{.error = XS_SENSE, .key = SKEY_MEDIUM_ERROR, .asc = 0x11}, false},
        {{.error = XS_SENSE, .key = SKEY_DATA_PROTECT, .asc = 0x27}, false},
        {{.error = XS_SENSE, .key = SKEY_NO_SENSE}, true}, /* it does not say why */
        {{.error = XS_DRIVER_STUFFUP}, false},
        {{.missing = BLOCK}, false},
    };
    static std::uint8_t data[8 * BLOCK], copy[8 * BLOCK];
    scsi_target *t = create_scsi_target(1000, BLOCK);
    sd_softc *sd = sd_of(t);
    KREQUIRE(sd);
    const dev_t dev = number_of(sd);
    KCHECK_EQ(open(sd), 0);

    for (const auto &f : faults) {
        for (const uio_rw direction : {UIO_READ, UIO_WRITE}) {
            // A fault that hits once can be overcome by a retry, if the table says so; one that
            // hits 1000 times outlasts the retries and has to come out as an error.
            for (const int times : {1, 1000}) {
                /* Each try takes a second. */
                if (times > 1 && (f.outcome.error == XS_RESOURCE_SHORTAGE ||
                                  (f.outcome.status == 0x08 && direction == UIO_WRITE)))
                    continue;
                memset(data, int(ktest_random()), sizeof(data));
                KCHECK_EQ(raw(dev, UIO_WRITE, 100, data, sizeof(data)), 0);
                memcpy(copy, data, sizeof(data));
                // Neither direction may pass on stale data: a read starts with a zeroed buffer,
                // and a write brings 0x77 where the disk still has the random value.
                memset(data, direction == UIO_READ ? 0 : 0x77, sizeof(data));

                // With 1000 of them the command would be repeated until all were used up, so one
                // is set in both rounds.
                if (f.outcome.error == XS_REQUEUE || f.outcome.status == SCSI_QUEUE_FULL ||
                    f.outcome.ascq == 0x02)
                    t->fail(f.outcome, 0xff, 0, 1); /* such ones do not count */
                else
                    t->fail(f.outcome, 0xff, 0, times);
                const int error = raw(dev, direction, 100, data, sizeof(data));
                // The fault has passed only if none of it is left. A timeout set once leaves 0
                // after the retry, and success is expected; of 1000 some are left, and the same
                // fault must give an error.
                const bool passes = f.overcome && t->fault_times == 0;
                // Cleared at once, or the write that prepares the next round would meet it.
                t->fault_times = 0;
                KCHECK_EQ(error == 0, passes);
                if (error == 0 && direction == UIO_READ)
                    KCHECK(memcmp(data, copy, sizeof(data)) == 0);
                if (error == 0 && direction == UIO_WRITE)
                    KCHECK(memcmp(t->bytes + 100 * BLOCK, data, sizeof(data)) == 0);
                // The queue may thaw a little after the transfer has ended, so this is waited for
                // before the rest is checked.
                KCHECK(wait_until([&] { return sd->sc_periph->periph_qfreeze == 0; }));
                check_idle(t, sd);
            }
        }
    }
    KCHECK_EQ(close(sd), 0);
    remove_scsi_target(t);
}

// Static because the console hook is a plain function pointer and can capture nothing.
static constinit int lines_on_console = 0;

KTEST(a_failing_disk_does_not_hide_the_faults_of_others)
{
    static std::uint8_t data[BLOCK];
    scsi_target *targets[2];
    for (scsi_target *&t : targets) {
        t = create_scsi_target(100, BLOCK);
        KREQUIRE(sd_of(t));
        KCHECK_EQ(open(sd_of(t)), 0);
    }
    // One second of quiet, so that earlier messages do not count against the limits when the first
    // disk begins to fail.
    kpause("silence", false, hz, nullptr);
    int lines[2];
    console_putc *console = v_putc;
    v_putc = [](int c) { lines_on_console += c == '\n'; };
    for (int i = 0; i < 2; i++) {
        // Twenty faults for each disk. One raw read may use up several through its retries, so the
        // loop goes by the faults left and not by the reads.
        targets[i]->fail({.error = XS_SENSE, .key = SKEY_MEDIUM_ERROR, .asc = 0x11}, 0xff, 0, 20);
        lines_on_console = 0;
        while (targets[i]->fault_times > 0)
            raw(number_of(sd_of(targets[i])), UIO_READ, 0, data, BLOCK);
        lines[i] = lines_on_console;
    }
    // The console is back before the checks, so that a failed one can be read.
    v_putc = console;
    // Fewer lines than faults show that the messages are limited. The same number for the second
    // disk shows that the limit belongs to the disk: with a shared one, the second would have been
    // silent or nearly so.
    KCHECK(lines[0] > 1 && lines[0] < 20);
    KCHECK_EQ(lines[1], lines[0]);
    for (scsi_target *t : targets) {
        KCHECK_EQ(close(sd_of(t)), 0);
        remove_scsi_target(t);
    }
}

/* The disk's cache counts as clean only when it is. */
KTEST(what_is_written_is_flushed)
{
    static std::uint8_t data[BLOCK];
    static constexpr scsi_outcome silent = {.error = XS_SENSE, .key = SKEY_NO_SENSE};
    static constexpr scsi_outcome medium_error = {.error = XS_SENSE, .key = SKEY_MEDIUM_ERROR};
    scsi_target *t = create_scsi_target(100, BLOCK);
    sd_softc *sd = sd_of(t);
    const dev_t dev = number_of(sd);
    int &flushes = t->count[SYNCHRONIZE_CACHE];
    int no = 0;
    const auto flush = [&] { return cdev_ioctl(dev, DIO_SYNCCACHE, &no, FWRITE, curlwp); };

    KCHECK_EQ(open(sd), 0);
    KCHECK_EQ(raw(dev, UIO_READ, 0, data, BLOCK), 0);
    KCHECK_EQ(flush(), 0);
    KCHECK_EQ(flushes, 0); /* nothing was written */
    KCHECK_EQ(raw(dev, UIO_WRITE, 0, data, BLOCK), 0);
    // A flush that fails leaves SDF_DIRTY set, so a later one tries again. Sense without a reason
    // must not count as success either.
    for (const scsi_outcome &fault : {medium_error, silent}) {
        t->fail(fault, SYNCHRONIZE_CACHE, 0, 100);
        KCHECK_EQ(flush(), EIO);
        t->fault_times = 0;
        KCHECK(sd->flags & SDF_DIRTY);
    }

    /* A dump that fails keeps nobody from the last flush. */
    t->fail(medium_error, WRITE_10);
    const auto dump = [&](int blocks) {
        const dk_softc &disk = sd->sc_dksc;
        // panicstr is set for the time of the call alone, so that the driver behaves as in a
        // panic. With 0 blocks the dump comes down to its flush.
        panicstr = "test";
        const int error = disk.sc_dkdev.dk_driver->d_dumpblocks(disk.sc_dev, data, 0, blocks);
        panicstr = nullptr;
        return error;
    };
    KCHECK_EQ(dump(1), EIO);
    check_idle(t, sd);

    /* A disk that sleeps gets it as soon as it has spun up. */
    t->fail({.error = XS_SENSE, .key = SKEY_NOT_READY, .asc = 0x04, .ascq = 0x02}, WRITE_10, 0, 99);
    // The disk answers not ready, 04/02, until START STOP UNIT arrives. The hook then changes the
    // fault to 04/01 and lets it occur once more, as from a disk that is still spinning up; the
    // write after that goes through.
    t->hook = [](scsi_target *target, std::uint8_t code) {
        if (code != START_STOP_UNIT)
            return;
        target->fault.ascq = 0x01;
        target->fault_times = 1;
    };
    KCHECK_EQ(dump(1), 0);
    t->hook = nullptr;
    check_idle(t, sd);

    /* Its own one waits for no place: the system may have panicked within a command. */
    sd->sc_periph->periph_active = sd->sc_periph->periph_openings;
    // All places are taken by hand here, and the dump must send its flush all the same.
    const int flushes_before = flushes;
    KCHECK_EQ(dump(0), 0);
    KCHECK_EQ(flushes, flushes_before + 1);
    // A disk that does not know the command has nothing to flush, so the dump succeeds; a medium
    // error in the same place is a real failure and gives EIO.
    t->fail({.error = XS_SENSE, .key = SKEY_ILLEGAL_REQUEST}, SYNCHRONIZE_CACHE);
    KCHECK_EQ(dump(0), 0); /* a disk that has no cache */
    t->fail(medium_error, SYNCHRONIZE_CACHE);
    KCHECK_EQ(dump(0), EIO);
    sd->sc_periph->periph_active = 0;
    check_idle(t, sd);

    /* Something is written while the flush runs. */
    t->hook = [](scsi_target *target, std::uint8_t code) {
        if (code == SYNCHRONIZE_CACHE)
            sd_of(target)->flags |= SDF_DIRTY; /* as sd_diskstart() does for a write */
    };
    // The flush itself succeeds, but the mark set while it ran must survive it, or data that came
    // too late would count as flushed.
    KCHECK_EQ(flush(), 0);
    KCHECK(sd->flags & SDF_DIRTY);
    t->hook = nullptr;
    const int before = flushes;
    KCHECK_EQ(close(sd), 0);
    // Closing a dirty disk flushes it once. Opening and closing it again without a write adds no
    // further flush, so the count stays at before + 1.
    KCHECK_EQ(flushes, before + 1);
    KCHECK(!(sd->flags & SDF_DIRTY));
    KCHECK_EQ(open(sd), 0);
    KCHECK_EQ(close(sd), 0);
    KCHECK_EQ(flushes, before + 1);
    remove_scsi_target(t);
}

namespace
{

/* A disk that is read by blocks, as file systems do, into memory that nobody looks at. */
class block_disk
{
public:
    // The vnode must be open before a buf is given to it. The lock is held for VOP_OPEN alone;
    // reads go without.
    explicit block_disk(const sd_softc *sd)
    {
        const int error = bdevvp(number_of(sd), &vp);
        KASSERT(error == 0);
        vn_lock(vp, LK_EXCLUSIVE | LK_RETRY);
        KCHECK_EQ(VOP_OPEN(vp, FREAD, NOCRED), 0);
        VOP_UNLOCK(vp);
    }
    ~block_disk() { KCHECK_EQ(vn_close(vp, FREAD, NOCRED), 0); }
    block_disk(const block_disk &) = delete;
    block_disk &operator=(const block_disk &) = delete;

    // Starts a read and returns without waiting. The caller owns the buf and has to give it to
    // finish once, which waits and frees it.
    buf *start_to_read()
    {
        static std::uint8_t data[BLOCK];
        buf *bp = getiobuf(vp, true);
        bp->b_flags = B_READ;
        bp->b_cflags = BC_BUSY;
        bp->b_data = data;
        bp->b_bcount = bp->b_bufsize = bp->b_resid = BLOCK;
        VOP_STRATEGY(vp, bp);
        return bp;
    }
    static int finish(buf *bp)
    {
        const int error = biowait(bp);
        putiobuf(bp);
        return error;
    }
    int read() { return finish(start_to_read()); }

    vnode *vp;
};

} // namespace

/* While the system goes down, or the volume by force, one unanswered transfer is enough. */
KTEST(nobody_waits_for_a_silent_disk_in_the_end)
{
    static mount volume;
    scsi_target *t = create_scsi_target(100, BLOCK);
    sd_softc *sd = sd_of(t);
    {
        block_disk disk(sd);
        spec_node_setmountedfs(disk.vp, &volume);
        t->fail({.error = XS_TIMEOUT}, 0xff, 0, 1000);
        KCHECK_EQ(disk.read(), EIO);
        // The first read has failed through real timeouts. From here on no further fault may be
        // used up, which shows that the later reads and the flush ended without reaching the
        // target.
        const int left = t->fault_times;
        shutting_down = 1;
        KCHECK_EQ(disk.read(), EIO);
        KCHECK_EQ(sd_flush(sd), EIO);
        shutting_down = 0;
        volume.mnt_forced = 1;
        KCHECK_EQ(disk.read(), EIO);
        KCHECK_EQ(t->fault_times, left); /* it was not even asked */

        /* One that answers again is like any other. */
        t->fault_times = 0;
        volume.mnt_forced = 0;
        // One good answer takes away the disk's bad name: the next read succeeds even with the
        // volume forced.
        KCHECK_EQ(disk.read(), 0);
        volume.mnt_forced = 1;
        KCHECK_EQ(disk.read(), 0);
        spec_node_setmountedfs(disk.vp, nullptr);
    }
    remove_scsi_target(t);
}

/* However many transfers come, a flush that waits for its turn is the next command. */
KTEST(a_flush_comes_before_later_transfers)
{
    scsi_target *t = create_scsi_target(100, BLOCK);
    sd_softc *sd = sd_of(t);
    {
        block_disk disk(sd);
        test_threads threads;
        t->holds = true;
        // This read takes the adapter's one place and is held, so the thread's flush has to wait.
        buf *first = disk.start_to_read();
        threads.start(
            [](void *waiting) {
                KCHECK_EQ(sd_flush(static_cast<sd_softc *>(waiting)), 0);
                kthread_exit(0);
            },
            sd);
        KREQUIRE(wait_until([sd] { return sd->sc_periph->periph_waiting > 0; }));
        const auto answer = [t] {
            // The held command is taken out before scsipi_done, which may start the next one and
            // fill the place again.
            scsipi_xfer *xs = std::exchange(t->held, nullptr);
            xs->resid = 0;
            scsipi_done(xs);
        };
        answer();
        buf *second = disk.start_to_read();
        // The second read was started after the flush had begun to wait; what the target holds now
        // must be the flush.
        KREQUIRE(wait_until([t] { return bool(t->held); }));
        KCHECK_EQ(t->held->cmd[0], SYNCHRONIZE_CACHE);
        t->holds = false;
        answer();
        threads.join();
        KCHECK_EQ(block_disk::finish(first), 0);
        KCHECK_EQ(block_disk::finish(second), 0);
    }
    remove_scsi_target(t);
}

/* What was written before it began is out of the cache then, whoever has written it. */
KTEST(those_who_wait_for_a_flush_share_the_next_one)
{
    scsi_target *t = create_scsi_target(100, BLOCK);
    sd_softc *sd = sd_of(t);
    test_threads threads;
    t->holds = true;
    for (int i = 0; i < 5; i++)
        threads.start(
            [](void *disk) {
                KCHECK_EQ(sd_flush(static_cast<sd_softc *>(disk)), 0);
                kthread_exit(0);
            },
            sd);
    KREQUIRE(wait_until([t] { return bool(t->held); }));
    /* Who has written nothing since then needs no other one, but that one's end. */
    static bool has_ended;
    has_ended = false;
    // A sixth thread asks by ioctl. The disk has nothing dirty, yet the call may not return before
    // the running flush has ended.
    threads.start(
        [](void *disk) {
            int no = 0;
            const dev_t dev = number_of(static_cast<sd_softc *>(disk));
            KCHECK_EQ(sdioctl(dev, DIO_SYNCCACHE, &no, FWRITE, curlwp), 0);
            has_ended = true;
            kthread_exit(0);
        },
        sd);
    kpause("test", false, 2, nullptr);
    KCHECK(!has_ended);
    t->holds = false;
    scsipi_done(std::exchange(t->held, nullptr));
    threads.join();
    // Six callers, two commands: the held one, and one more for the flushes that came after it had
    // begun and cannot rely on it.
    KCHECK_EQ(t->count[SYNCHRONIZE_CACHE], 2);
    remove_scsi_target(t);
}

KTEST(all_units_of_a_card_reader_are_found)
{
    scsi_target *t = create_scsi_target(100, BLOCK, 9, true);
    for (int lun = 0; lun < 16; lun++)
        KCHECK_EQ(sd_of(t, lun) != nullptr, lun < 9);
    remove_scsi_target(t);
}

/* Nothing is known to come of it, but the system lives. */
KTEST(a_disk_that_talks_nonsense_does_no_harm)
{
    static std::uint8_t data[BLOCK];
    int opened = 0;

    for (int i = 0; i < 60; i++) {
        // The number of units goes from 1 to 3 in turn, so the 60 rounds offer 120 units in all.
        scsi_target *t = create_scsi_target(100, BLOCK, 1 + i % 3, i % 2, ktest_random() % 150);
        for (int lun = 0; lun < 16; lun++) {
            sd_softc *sd = sd_of(t, lun);
            if (!sd || open(sd) != 0)
                continue;
            opened++;
            raw(number_of(sd), UIO_READ, 0, data, BLOCK);
            raw(number_of(sd), UIO_WRITE, int(ktest_random() % 100), data, BLOCK);
            close(sd);
        }
        remove_scsi_target(t);
    }
    // Guards the test itself: if few disks could be opened, the transfers would hardly have been
    // tried.
    KCHECK(opened > 20);
}

/* At shutdown, too, a flush waits for its turn when another unit keeps the adapter busy. */
KTEST(each_unit_is_flushed_at_the_end)
{
    static std::uint8_t data[BLOCK];
    scsi_target *t = create_scsi_target(100, BLOCK, 2);
    sd_softc *sd = sd_of(t), *other = sd_of(t, 1);
    KCHECK_EQ(open(sd), 0);
    KCHECK_EQ(open(other), 0);
    KCHECK_EQ(raw(number_of(sd), UIO_WRITE, 0, data, BLOCK), 0);
    t->holds = true;
    test_threads threads;
    threads.start(
        [](void *disk) {
            static std::uint8_t read[BLOCK];
            KCHECK_EQ(raw(number_of(static_cast<sd_softc *>(disk)), UIO_READ, 0, read, BLOCK), 0);
            kthread_exit(0);
        },
        other);
    KREQUIRE(wait_until([t] { return bool(t->held); }));
    threads.start(
        [](void *disk) {
            device *self = static_cast<sd_softc *>(disk)->sc_dksc.sc_dev;
            KCHECK(self->dv_driver_shutdown(self, 0));
            kthread_exit(0);
        },
        sd);
    // Time for the shutdown to reach its wait. Then holds is cleared first, or the flush would be
    // held in its turn.
    kpause("test", false, 2, nullptr);
    t->holds = false;
    scsipi_xfer *read = std::exchange(t->held, nullptr);
    read->resid = 0;
    scsipi_done(read);
    threads.join();
    KCHECK_EQ(t->count[SYNCHRONIZE_CACHE], 1);
    KCHECK(!(sd->flags & SDF_DIRTY));
    KCHECK_EQ(close(other), 0);
    KCHECK_EQ(close(sd), 0);
    remove_scsi_target(t);
}

/* However many threads send commands of their own without a pause, a transfer gets its turn. */
KTEST(commands_of_threads_keep_no_transfer_out)
{
    static bool done;
    static std::uint8_t data[BLOCK];
    done = false;
    scsi_target *t = create_scsi_target(100, BLOCK);
    sd_softc *sd = sd_of(t);
    KCHECK_EQ(open(sd), 0);
    t->hook = [](scsi_target *, std::uint8_t) { kpause("slow", false, 1, nullptr); };
    int &flushes = t->count[SYNCHRONIZE_CACHE];
    test_threads threads;
    for (int i = 0; i < 3; i++)
        threads.start(
            [](void *disk) {
                // The limit of 100 ends the threads even if the read got no turn and done stayed
                // false.
                for (int left = 100; left > 0 && !done; left--)
                    KCHECK_EQ(sd_flush(static_cast<sd_softc *>(disk)), 0);
                kthread_exit(0);
            },
            sd);
    KCHECK(wait_until([&] { return flushes > 3; }));
    const int before = flushes;
    KCHECK_EQ(raw(number_of(sd), UIO_READ, 0, data, BLOCK), 0);
    // Six more flushes at the most may run before the read has ended. Without a turn of its own
    // the read could wait for nearly all of the threads' 300.
    KCHECK(flushes <= before + 6);
    done = true;
    threads.join();
    t->hook = nullptr;
    check_idle(t, sd);
    KCHECK_EQ(close(sd), 0);
    remove_scsi_target(t);
}

/* The adapter's reference and the lock on the door go when no partition could be opened. */
KTEST(a_failed_open_leaves_nothing_behind)
{
    scsi_target *t = create_scsi_target(100, BLOCK, 1, true);
    sd_softc *sd = sd_of(t);
    const unsigned references = t->adapter.adapt_refcnt;
    const int door = t->count[0x1e];
    // Partition 5 cannot be opened, and the open fails after the door was locked. The count of
    // 0x1e thus rises by two, one to lock and one to unlock.
    KCHECK_EQ(cdev_open(number_of(sd, 5), FREAD, S_IFCHR, curlwp), ENXIO);
    KCHECK_EQ(t->adapter.adapt_refcnt, references);
    KCHECK_EQ(t->count[0x1e], door + 2);
    KCHECK(!(sd->sc_periph->periph_flags & PERIPH_OPEN));

    /* Also where the device does not hear at once that the door is to open. */
    sd->sc_periph->periph_quirks |= PQUIRK_SHY;
    // The lock goes through, the first unlock times out and is sent again: three more, five in
    // all.
    t->fail({.error = XS_TIMEOUT}, 0x1e, 1);
    KCHECK_EQ(cdev_open(number_of(sd, 5), FREAD, S_IFCHR, curlwp), ENXIO);
    KCHECK_EQ(t->count[0x1e], door + 5);

    /* A device that always has news never does anything. */
    t->news = 1000000;
    KCHECK(open(sd) != 0);
    KCHECK_EQ(t->adapter.adapt_refcnt, references);
    t->news = 0;
    remove_scsi_target(t);
}

/* Transfers in the adapter, in the disk's queue and yet to come all end when the disk goes. */
KTEST(a_disk_may_go_at_any_time)
{
    static int ended, failed;
    ended = failed = 0;
    scsi_target *t = create_scsi_target(1000, BLOCK);
    sd_softc *sd = sd_of(t);
    static dev_t dev;
    dev = number_of(sd);
    KCHECK_EQ(open(sd), 0);
    t->holds = true;
    test_threads threads;
    // With one place in the adapter, one read is held there and the others wait in the queue.
    for (int i = 0; i < 6; i++)
        threads.start(
            [](void *) {
                auto *data = kmem_alloc_array<std::uint8_t>(BLOCK);
                failed += raw(dev, UIO_READ, 10, data, BLOCK) != 0;
                ended++;
                kmem_free_array(data, BLOCK);
                kthread_exit(0);
            },
            nullptr);
    KCHECK(wait_until([&] { return sd->sc_dksc.sc_dkdev.dk_stats && t->held; }));
    kpause("test", false, 2, nullptr);
    KCHECK_EQ(ended, 0);
    remove_scsi_target(t);
    // A read that was lost on the way would keep its thread from ending, and this join would hang.
    // All six must come back, each with an error.
    threads.join();
    KCHECK_EQ(ended, 6);
    KCHECK_EQ(failed, 6);
}

KTEST(a_disk_goes_after_its_dump)
{
    static scsi_target *t;
    static std::uint8_t data[BLOCK];
    t = create_scsi_target(100, BLOCK);
    const dk_softc &disk = sd_of(t)->sc_dksc;
    test_threads threads;
    threads.start(
        [](void *) {
            remove_scsi_target(t);
            kthread_exit(0);
        },
        nullptr);
    // Each command now takes nine ticks, so the removal can go on while the dump is under way.
    t->hook = [](scsi_target *, std::uint8_t) { kpause("slow", false, 9, nullptr); };
    // The reference points into the softc, so the removal may not free that before the dump has
    // returned. EIO tells that the disk is going.
    KCHECK_EQ(disk.sc_dkdev.dk_driver->d_dumpblocks(disk.sc_dev, data, 0, 1), EIO);
    threads.join();
}

/* The control device of a bus that goes is closed, and holds the adapter no longer. */
KTEST(a_bus_may_go_while_it_is_open)
{
    scsi_target *t = create_scsi_target(100, BLOCK);
    device *bus = device_parent(sd_of(t)->sc_dksc.sc_dev);
    const dev_t dev = makedev(cdevsw_lookup_major(&scsibus_cdevsw), device_unit(bus));
    vnode *vp;
    KREQUIRE(cdevvp(dev, &vp) == 0);
    vn_lock(vp, LK_EXCLUSIVE | LK_RETRY);
    KCHECK_EQ(VOP_OPEN(vp, FREAD, NOCRED), 0);
    VOP_UNLOCK(vp);

    remove_scsi_target(t);
    KCHECK_EQ(cdev_open(dev, FREAD, S_IFCHR, curlwp), ENXIO);
    KCHECK_EQ(vn_close(vp, FREAD, NOCRED), 0);
}

/* Programs have disks detached and looked for at the same time: each is there once in the end. */
KTEST(a_bus_is_searched_by_several_programs)
{
    constexpr int LUNS = 3;
    static dev_t dev;
    scsi_target *t = create_scsi_target(100, BLOCK, LUNS);
    device *bus = device_parent(sd_of(t)->sc_dksc.sc_dev);
    dev = makedev(cdevsw_lookup_major(&scsibus_cdevsw), device_unit(bus));
    KREQUIRE(cdev_open(dev, FREAD | FWRITE, S_IFCHR, curlwp) == 0);
    // Slow commands make the searches and detaches of the three threads overlap.
    t->hook = [](scsi_target *, std::uint8_t) { kpause("slow", false, 1, nullptr); };
    test_threads threads;
    for (int i = 0; i < 3; i++)
        threads.start(
            [](void *) {
                constexpr unsigned long SCAN = 0x80085500, DETACH = 0x80085502;
                std::int32_t all[] = {-1, -1};
                KCHECK_EQ(cdev_ioctl(dev, DETACH, all, FREAD | FWRITE, curlwp), 0);
                KCHECK_EQ(cdev_ioctl(dev, SCAN, all, FREAD | FWRITE, curlwp), 0);
                kthread_exit(0);
            },
            nullptr);
    // Each thread searches after its own detach, so a search follows the last detach and finds
    // what it took away.
    threads.join();
    t->hook = nullptr;

    int disks = 0;
    // Counts the disks of this bus alone. Fewer than LUNS would mean that one was lost, more that
    // one was attached twice.
    for (int unit = 0; unit < sd_cd.cd_ndevs; unit++)
        if (device *disk = device_lookup(&sd_cd, unit))
            disks += device_parent(disk) == bus;
    KCHECK_EQ(disks, LUNS);
    KCHECK_EQ(cdev_close(dev, FREAD | FWRITE, S_IFCHR, curlwp), 0);
    remove_scsi_target(t);
}

/* The shortest command that can say where and how much. */
KTEST(commands_are_as_short_as_can_be)
{
    static std::uint8_t data[0x100 * BLOCK];
    scsi_target *t = create_scsi_target(5000, BLOCK);
    sd_softc *sd = sd_of(t);
    KCHECK_EQ(open(sd), 0);
    // Block 4000 with up to 128 sectors still fits the short write 0x0a. PQUIRK_ONLYBIG rules that
    // out and calls for WRITE_10 even for one sector.
    static constexpr struct {
        int sectors;
        unsigned quirks;
        std::uint8_t code;
    } cases[] = {{1, 0, 0x0a}, {128, 0, 0x0a}, {1, PQUIRK_ONLYBIG, WRITE_10}};
    for (const auto &c : cases) {
        sd->sc_periph->periph_quirks = c.quirks;
        const int before = t->count[c.code];
        KCHECK_EQ(raw(number_of(sd), UIO_WRITE, 4000, data, c.sectors * BLOCK), 0);
        // A rise by exactly one shows that the transfer was neither split nor repeated.
        KCHECK_EQ(t->count[c.code], before + 1);
    }
    KCHECK_EQ(close(sd), 0);
    remove_scsi_target(t);
}
