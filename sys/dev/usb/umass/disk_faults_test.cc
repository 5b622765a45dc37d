/*
 * A disk that fails: whatever goes wrong on the way, a read either gives what was written or an
 * error. The board is told what shall go wrong, and how often; after that the disk works again.
 */
#include "abi/errno.h"
#include "abi/usb.h"
#include "dev/disk/disk.h"
#include "dev/disk/disklabel.h"
#include "dev/scsi/scsipi_impl.h"
#include "dev/scsi/sd.h"
#include "dev/switch/devsw.h"
#include "dev/usb/bus/bus.h"
#include "dev/usb/ohci/ohci.h"
#include "dev/usb/umass/umass.h"
#include "io/descriptor/open_flags.h"
#include "kern/alloc/kmem.h"
#include "kern/base/printf.h"
#include "kern/base/system.h"
#include "kern/test/ktest.h"
#include "kern/test/threads.h"
#include "lib/libkern/string.h"
#include "uvm/pager/buf.h"
#include "uvm/uio.h"
#include <utility>

static constexpr dev_t DISK = MAKEDISKDEV(8, 0, RAW_PART);
static constexpr int SIZE = 20 * 1024; /* of a transfer */

static buf *begin_transfer(unsigned flags, daddr_t block, void *data)
{
    buf *bp = getiobuf(nullptr, true);
    bp->b_flags = flags;
    bp->b_dev = DISK;
    bp->b_blkno = block;
    bp->b_data = data;
    bp->b_bcount = bp->b_bufsize = SIZE;
    bp->b_cflags = BC_BUSY;
    bdev_strategy(bp);
    return bp;
}

/* 0 when all of it moved. */
static int end_transfer(buf *bp)
{
    int error = biowait(bp);
    if (!error && bp->b_resid)
        error = EIO;
    putiobuf(bp);
    return error;
}

static int transfer(unsigned flags, daddr_t block, void *data)
{
    return end_transfer(begin_transfer(flags, block, data));
}

KTEST(a_failing_disk_never_lies)
{
    constexpr int ROUNDS = 11;
    char *written = kmem_alloc_array<char>(SIZE), *read = kmem_alloc_array<char>(SIZE);
    int failures = 0, error = 0;

    for (int round = 0; round < ROUNDS; round++) {
        const int opened = bdev_open(DISK, FREAD | FWRITE, 0, curlwp);
        memset(written, round + 1, SIZE);
        memset(read, 0xee, SIZE);
        error = opened;
        if (!error)
            error = transfer(0, round * 64, written);
        if (!error)
            error = transfer(B_READ, round * 64, read);
        if (!error)
            KCHECK(memcmp(read, written, SIZE) == 0);
        failures += error != 0;
        if (error && wait_until([] { return !device_lookup(&sd_cd, 0); }))
            break; /* it was pulled out */
        if (!opened)
            bdev_close(DISK, FREAD | FWRITE, 0, curlwp);
    }
    printf("%d failures\n", failures);
    kmem_free_array(written, SIZE);
    kmem_free_array(read, SIZE);
}

/* Programs choose the flags of a request, also those that only other transfers know. */
KTEST(requests_take_any_flags)
{
    static constinit char data[64] = {};
    static constexpr dev_t BUS = makedev(45, 0);
    static constexpr std::uint8_t GET_DESCRIPTOR = 6, SET_DESCRIPTOR = 7, DEVICE = 1;

    for (const bool in : {true, false}) {
        usb_ctl_request request = {
            .ucr_addr = 2,
            .ucr_request = {std::uint8_t(in ? 0x80 : 0), in ? GET_DESCRIPTOR : SET_DESCRIPTOR, 0,
                            DEVICE, 0, 0, sizeof(data), 0},
            .ucr_data = vaddr_t(data),
            .ucr_flags = 0xffff,
        };
        KCHECK_EQ(cdev_ioctl(BUS, USBIOC_REQUEST, &request, FREAD | FWRITE | FKIOCTL, curlwp),
                  in ? 0 : EIO);
    }
    KCHECK_EQ(data[0], 18);
}

/* The system panics while a command begins, which has taken the first descriptor of the queue. */
static void begin_command_of_ohci()
{
    const auto *sc =
        static_cast<const umass_softc *>(device_private(device_find_by_xname("umass0")));
    if (!device_find_by_xname("ohci0"))
        return;
    auto *ox = static_cast<ohci_xfer *>(sc->sc_xfer[XFER_COMMAND]);
    std::swap(ox->ox_stds[0], ohci_pipe_of(ox)->tail);
}

/*
 * As after a panic: nobody can sleep. Interrupts may come all the same, or not. In an orderly
 * restart, the page daemon still writes to the disk.
 */
KTEST(a_dump_reaches_the_disk)
{
    constexpr int BLOCK = 1000, OTHERS = 5000;
    char *written = kmem_alloc_array<char>(SIZE), *read = kmem_alloc_array<char>(SIZE);
    KREQUIRE(bdev_open(DISK, FREAD | FWRITE, 0, curlwp) == 0);
    const dkdriver *driver = disk_find("sd0")->dk_driver;
    for (const int level : {IPL_NONE, IPL_HIGH}) {
        memset(written, level + 1, SIZE);
        {
            spl_guard closed(level);
            panicstr = "test";
            begin_command_of_ohci();
            KCHECK_EQ(driver->d_dumpblocks(device_lookup(&sd_cd, 0), written, BLOCK, SIZE / 512),
                      0);
            panicstr = nullptr;
        }
        KCHECK_EQ(transfer(B_READ, BLOCK, read), 0);
        KCHECK(memcmp(read, written, SIZE) == 0);
    }
    memset(written, 'o', SIZE);
    buf *bp = begin_transfer(0, OTHERS, written);
    KCHECK_EQ(driver->d_dumpblocks(device_lookup(&sd_cd, 0), written, BLOCK, SIZE / 512), 0);
    KCHECK_EQ(end_transfer(bp), 0);
    for (const int block : {BLOCK, OTHERS}) {
        KCHECK_EQ(transfer(B_READ, block, read), 0);
        KCHECK(memcmp(read, written, SIZE) == 0);
    }
    bdev_close(DISK, FREAD | FWRITE, 0, curlwp);
    kmem_free_array(written, SIZE);
    kmem_free_array(read, SIZE);
}

/* The same when the system has panicked at the end of a transfer, which then never returns. */
static constinit volatile bool dumped = false;

static void dump_from_completion(buf *bp)
{
    panicstr = "test";
    const dkdriver *driver = disk_find("sd0")->dk_driver;
    KCHECK_EQ(driver->d_dumpblocks(device_lookup(&sd_cd, 0), bp->b_data, 2000, 8), 0);
    dumped = true;
}

KTEST(a_dump_reaches_the_disk_from_a_completion)
{
    char *written = kmem_alloc_array<char>(SIZE), *read = kmem_alloc_array<char>(SIZE);
    KREQUIRE(bdev_open(DISK, FREAD | FWRITE, 0, curlwp) == 0);
    memset(written, 'c', SIZE);
    buf *bp = getiobuf(nullptr, true);
    bp->b_dev = DISK;
    bp->b_blkno = 3000;
    bp->b_data = written;
    bp->b_bcount = bp->b_bufsize = SIZE;
    bp->b_cflags = BC_BUSY;
    bp->b_flags = B_ASYNC;
    bp->b_iodone = dump_from_completion;
    bdev_strategy(bp);
    KCHECK(wait_until([] { return dumped; }));
    panicstr = nullptr;
    putiobuf(bp);
    KCHECK_EQ(transfer(B_READ, 2000, read), 0);
    KCHECK(memcmp(read, written, 8 * 512) == 0);
    bdev_close(DISK, FREAD | FWRITE, 0, curlwp);
    kmem_free_array(written, SIZE);
    kmem_free_array(read, SIZE);
}

/*
 * The same when the thread that panicked has the locks on the way to the disk, or one that will not
 * run again; and when a command was lost that the disk still knows of.
 */
static constinit kmutex *locks_of_disk[3] = {};
static constinit volatile bool locked = false;

static void keep_disk_locked(void *)
{
    for (int i : {0, 1}) /* nobody sleeps with the last one */
        mutex_enter(locks_of_disk[i]);
    locked = true;
    while (locked)
        kpause("test", false, 1, nullptr);
    for (int i : {0, 1})
        mutex_exit(locks_of_disk[i]);
    kthread_exit(0);
}

KTEST(a_dump_reaches_the_disk_whoever_has_its_locks)
{
    char *written = kmem_alloc_array<char>(SIZE), *read = kmem_alloc_array<char>(SIZE);
    KREQUIRE(bdev_open(DISK, FREAD | FWRITE, 0, curlwp) == 0);
    const dkdriver *driver = disk_find("sd0")->dk_driver;
    auto *umass = static_cast<umass_softc *>(device_private(device_find_by_xname("umass0")));
    locks_of_disk[0] = &umass->sc_lock;
    locks_of_disk[1] = umass->sc_udev->ud_bus->ub_lock;
    locks_of_disk[2] = chan_mtx(sd_of(DISK)->sc_periph->periph_channel);

    for (const bool own : {true, false}) {
        memset(written, 'l' + own, SIZE);
        test_threads threads;
        if (!own) {
            threads.start(keep_disk_locked, nullptr);
            KREQUIRE(wait_until([] { return bool(locked); }));
        }
        {
            spl_guard closed(IPL_HIGH);
            if (own)
                for (kmutex *lock : locks_of_disk)
                    mutex_enter(lock);
            panicstr = "test";
            umass->transfer_state = TSTATE_BBB_DATA;
            KCHECK_EQ(driver->d_dumpblocks(device_lookup(&sd_cd, 0), written, 4000, 8), 0);
            if (own)
                for (kmutex *lock : locks_of_disk)
                    mutex_exit(lock);
            panicstr = nullptr;
        }
        locked = false;
        threads.join();
        KCHECK_EQ(transfer(B_READ, 4000, read), 0);
        KCHECK(memcmp(read, written, 8 * 512) == 0);
    }
    bdev_close(DISK, FREAD | FWRITE, 0, curlwp);
    kmem_free_array(written, SIZE);
    kmem_free_array(read, SIZE);
}
