/*
 * What reads from a USB disk cost the processor: everything from the driver's queue to the
 * controller and back, interrupts included, in cycles. The figures that count come from the image
 * `quarix-RI120-bench`, started with a disk.
 */
#include "abi/errno.h"
#include "dev/disk/disklabel.h"
#include "dev/switch/devsw.h"
#include "io/descriptor/open_flags.h"
#include "kern/alloc/kmem.h"
#include "kern/base/printf.h"
#include "kern/test/ktest.h"
#include "kern/test/threads.h"
#include "machine/cpu_counter.h"
#include "uvm/pager/buf.h"
#include <initializer_list>

static constexpr dev_t DISK = MAKEDISKDEV(8, 0, RAW_PART);

/* Counts while nobody else wants the processor. */
static constinit volatile std::uint32_t spare = 0;
static constinit volatile bool stop = false;

static void use_spare_time(void *)
{
    while (!stop) {
        spare = spare + 1;
        preempt_point();
    }
    kthread_exit(0);
}

static int read_disk(void *data, int size)
{
    buf *bp = getiobuf(nullptr, true);
    bp->b_flags = B_READ;
    bp->b_dev = DISK;
    bp->b_data = data;
    bp->b_bcount = bp->b_bufsize = size;
    bp->b_cflags = BC_BUSY;
    bdev_strategy(bp);
    const int error = biowait(bp);
    putiobuf(bp);
    return error;
}

KTEST(reads_of_a_usb_disk)
{
    constexpr int ROUNDS = 50, LARGEST = 65536;
    constexpr std::uint32_t TICKS = 20;
    char *data = kmem_alloc_array<char>(LARGEST);
    KREQUIRE(bdev_open(DISK, FREAD, 0, curlwp) == 0);

    test_threads threads;
    stop = false;
    threads.start(use_spare_time, nullptr, 0);
    /* How long one count takes, while there is nothing else to do. */
    std::uint32_t start = cpu_counter32(), counted = spare;
    kpause("spare", false, TICKS, nullptr);
    const std::uint32_t thousand = (cpu_counter32() - start) / ((spare - counted) / 1000);

    for (const int size : {512, 4096, LARGEST}) {
        int errors = read_disk(data, size);
        start = cpu_counter32();
        counted = spare;
        for (int i = 0; i < ROUNDS; i++)
            errors += read_disk(data, size);
        const std::uint32_t elapsed = cpu_counter32() - start;
        const auto idle = std::uint32_t(std::uint64_t{spare - counted} * thousand / 1000);
        KCHECK_EQ(errors, 0);
        printf("read %d bytes: %u cycles, and %u until they are there\n", size,
               (elapsed - idle) * CYCLES_PER_COUNT / ROUNDS, elapsed * CYCLES_PER_COUNT / ROUNDS);
    }
    stop = true;
    threads.join();
    bdev_close(DISK, FREAD, 0, curlwp);
    kmem_free_array(data, LARGEST);
}
