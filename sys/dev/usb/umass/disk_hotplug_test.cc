/*
 * A disk that is pulled out while it is read, and comes back, with all that hangs on it. The
 * board's script pulls and plugs when it reads the lines that the test prints.
 */
#include "abi/errno.h"
#include "dev/disk/disklabel.h"
#include "dev/scsi/sd.h"
#include "dev/switch/devsw.h"
#include "io/descriptor/open_flags.h"
#include "kern/alloc/kmem.h"
#include "kern/base/printf.h"
#include "kern/test/ktest.h"
#include "kern/test/threads.h"
#include "kern/test/usage.h"
#include "kern/test/usb_events.h"
#include "uvm/pager/buf.h"

static constexpr dev_t DISK = MAKEDISKDEV(8, 0, RAW_PART);
static constexpr int SIZE = 65536;

static bool is_there()
{
    return device_lookup(&sd_cd, 0) != nullptr;
}

template <class Condition>
static bool wait_long_for(Condition condition)
{
    for (int tries = 0; tries < 20; tries++)
        if (wait_until(condition))
            return true;
    return false;
}

static int read_disk(char *data, daddr_t block)
{
    buf *bp = getiobuf(nullptr, true);
    bp->b_flags = B_READ;
    bp->b_dev = DISK;
    bp->b_blkno = block;
    bp->b_data = data;
    bp->b_bcount = bp->b_bufsize = SIZE;
    bp->b_cflags = BC_BUSY;
    bdev_strategy(bp);
    const int error = biowait(bp);
    putiobuf(bp);
    return error;
}

/* Until the disk is gone; whoever reads must hear of it. */
static void read_all_the_time(void *)
{
    char *data = kmem_alloc_array<char>(SIZE);
    while (is_there() && read_disk(data, ktest_random() % 8 * 128) == 0) {
    }
    kmem_free_array(data, SIZE);
    kthread_exit(0);
}

KTEST(a_disk_goes_while_it_is_read_and_comes_back)
{
    constexpr int ROUNDS = 30, WARM_UP = 15;
    usage_count before, after;

    for (int round = 0; round < ROUNDS; round++) {
        if (round == WARM_UP) {
            read_usb_events();
            before.take();
        }
        KREQUIRE(bdev_open(DISK, FREAD, 0, curlwp) == 0);
        test_threads threads;
        threads.start(read_all_the_time, nullptr);
        kpause("test", false, 1 + int(ktest_random() % 4), nullptr);
        printf_nostamp("pull the plug\n");
        KREQUIRE(wait_long_for([] { return !is_there(); }));
        threads.join();
        printf_nostamp("plug it in\n");
        KREQUIRE(wait_long_for(is_there));
        KREQUIRE(wait_long_for([] { return bdev_open(DISK, FREAD, 0, curlwp) == 0; }));
        bdev_close(DISK, FREAD, 0, curlwp);
    }
    read_usb_events();
    after.take();
    KCHECK(after.same_as(before));
}
