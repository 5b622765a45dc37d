/*
 * What a block costs, in cycles: one that is in memory, and the way to a disk and back, where the
 * disk is only a copy. The figures that count come from the image `quarix-RI120-bench`.
 */
#include "abi/stat.h"
#include "dev/switch/devsw.h"
#include "io/descriptor/open_flags.h"
#include "kern/alloc/kmem.h"
#include "kern/base/printf.h"
#include "kern/test/ktest.h"
#include "kern/test/memory_disk.h"
#include "kern/thread/lwp.h"
#include "lib/libkern/string.h"
#include "machine/cpu_counter.h"
#include "uvm/map/map.h"
#include "uvm/uio.h"
#include "vfs/vnode/vnode.h"
#include <initializer_list>

// Measures the mean cost of reading a block, first from the cache and then through the raw device
// of a memory disk. measure() runs a body once uncounted and then 200 times between two readings
// of the cycle counter. The test closes the block device before it opens the raw one, and prints
// the price of a plain 64 KiB copy to compare the raw reads with.
template <class Body>
static void measure(const char *what, Body body)
{
    constexpr unsigned ROUNDS = 200;
    // Brings the block into memory, so that the counted rounds find it there.
    body();
    const std::uint32_t start = cpu_counter32();
    for (unsigned i = 0; i < ROUNDS; i++)
        body();
    printf("%s: %u cycles\n", what, (cpu_counter32() - start) * CYCLES_PER_COUNT / ROUNDS);
}

KTEST(blocks_of_a_disk)
{
    constexpr std::uint32_t LARGEST = 65536;
    memory_disk *md = create_memory_disk(1024, 512);
    vnode *vp;
    KREQUIRE(vn_bdev_open(md->number(RAW_PART), &vp, curlwp) == 0);
    measure("find a block in memory", [=] {
        buf *bp;
        if (bread(vp, 0, 2048, 0, &bp) == 0)
            brelse(bp, 0);
    });
    KCHECK_EQ(vn_close(vp, FREAD | FWRITE, curlwp->l_cred), 0);

    const dev_t dev = md->number(RAW_PART);
    auto *data = kmem_alloc_array<std::uint8_t>(LARGEST);
    KREQUIRE(cdev_open(dev, FREAD, S_IFCHR, curlwp) == 0);
    measure("copy 64 KiB", [=] { memcpy(data, md->bytes, LARGEST); });
    // One sector shows the fixed cost of a transfer; 64 KiB adds that of moving the data.
    for (const std::uint32_t size : {std::uint32_t{512}, LARGEST}) {
        printf("%u bytes, ", size);
        measure("read raw", [=] {
            // Built anew in each round, because a read uses up the iovec and the uio.
            iovec piece = {as_user_ptr(data), size};
            uio uio = {.uio_iov = &piece,
                       .uio_iovcnt = 1,
                       .uio_offset = 0,
                       .uio_resid = size,
                       .uio_rw = UIO_READ,
                       .uio_vmspace = &vmspace0};
            KCHECK_EQ(cdev_read(dev, &uio, 0), 0);
        });
    }
    KCHECK_EQ(cdev_close(dev, FREAD, S_IFCHR, curlwp), 0);
    kmem_free_array(data, LARGEST);
    remove_memory_disk(md);
}
