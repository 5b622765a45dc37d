/*
 * Crash dumps: one block that describes the memory, and the memory. They are at the end of the
 * dump device, so that what swapping left at its beginning survives.
 */
#include "arch/velmora/dump.h"
#include "abi/errno.h"
#include "arch/mips/cpu/cp0.h"
#include "arch/mips/cpu/md_records.h"
#include "arch/mips/cpu/startup.h"
#include "arch/mips/mmu/bootmem.h"
#include "arch/mips/mmu/pte.h"
#include "dev/root/root.h"
#include "dev/switch/devsw.h"
#include "kern/base/printf.h"
#include "kern/base/system.h"
#include "kern/base/vm_param.h"
#include "kern/hook/hooks.h"
#include "lib/libkern/minmax.h"
#include "lib/libkern/string.h"
#include "machine/machdep.h"
#include "uvm/pager/buf.h"
#include "uvm/pager/swap.h"
#include "uvm/pmap/pmap.h"
#include <span>

namespace
{

/* What a debugger needs to find its way in the dump. */
struct dump_header {
    std::uint32_t magic;
    std::uint32_t size; /* of what follows */
    std::uint64_t segment_table;
    std::uint32_t unused;
    std::uint32_t levels;
    std::uint32_t pte_frame_shift;
    std::uint32_t pte_frame_mask;
    std::uint32_t pte_valid;
    std::uint32_t clusters;
    phys_ram_seg_t cluster[29];
    std::uint32_t fill[2];
};
// The header has to fill exactly one block: 40 bytes of numbers, 29 clusters of 16 bytes and 8
// bytes of fill make 512. A new field must be taken out of the fill or the clusters.
static_assert(sizeof(dump_header) == DEV_BSIZE);

constexpr std::uint32_t DUMP_MAGIC = 0x048e8fca;
constexpr int BLOCKS_PER_PAGE = PAGE_SIZE / DEV_BSIZE;
constexpr int BLOCKS_FOR_LABEL = 16;

} // namespace

// Static, so that the saved registers are part of the memory that is dumped.
static constinit pcb dumppcb = {};
static constinit long dumplo = -1; /* the header's block */
static constinit int dumpsize = 0; /* in pages; 0: there is no room */

static std::span<const phys_ram_seg_t> clusters()
{
    return {mem_clusters, std::size_t(mem_cluster_cnt)};
}

static int cpu_dump_mempagecnt()
{
    std::uint64_t pages = 0;
    for (const phys_ram_seg_t &cluster : clusters())
        pages += cluster.size / PAGE_SIZE;
    return int(pages);
}

void cpu_dumpconf()
{
    // Reset first, so that each early return, and a device that is too small, leaves the mark for
    // no room.
    dumpsize = 0;
    // The header has places for 29 clusters, and cpu_dump() copies them all without a further
    // check.
    if (dumpdev == NODEV || clusters().size() > std::size(dump_header{}.cluster))
        return;
    const int blocks = bdev_size(dumpdev);
    const int pages = cpu_dump_mempagecnt();
    // The first test also turns away a size of -1. If memory takes 1000 blocks, the dump needs
    // 1001, and 1017 is the smallest device that will do: 1001 < 1017 - 15. The dump then starts
    // at 1017 - 1000 - 1 = 16, which leaves blocks 0 to 15 alone.
    if (blocks > BLOCKS_FOR_LABEL &&
        pages * BLOCKS_PER_PAGE + 1 < blocks - (BLOCKS_FOR_LABEL - 1)) {
        dumplo = blocks - pages * BLOCKS_PER_PAGE - 1;
        dumpsize = pages;
    }
}

static int cpu_dump()
{
    // The size counts what comes after itself and the magic number, so 512 - 8 = 504. Fields that
    // are 0 here and not set below stay so.
    static constinit dump_header header = {
        .magic = DUMP_MAGIC,
        .size = DEV_BSIZE - 8,
        .segment_table = 0,
        .unused = 0,
        .levels = 3,
        .pte_frame_shift = 6,
        .pte_frame_mask = PTE_FRAME,
        .pte_valid = PTE_V,
        .clusters = 0,
        .cluster = {},
        .fill = {},
    };
    // The kernel's address is cut down to the physical one, since a reader of the dump has only
    // physical memory to look in.
    header.segment_table =
        reinterpret_cast<std::uintptr_t>(pmap_kernel()->pm_segtab) & MIPS_PHYS_MASK;
    header.clusters = std::uint32_t(clusters().size());
    memcpy(header.cluster, clusters().data(), clusters().size_bytes());
    return bdev_dump(dumpdev, dumplo, &header, sizeof header);
}

static int dump_memory()
{
    std::uint64_t left = std::uint64_t(dumpsize) * PAGE_SIZE;
    // The header has the block at `dumplo`, so memory begins one behind it.
    daddr_t block = dumplo + 1;

    for (const phys_ram_seg_t &cluster : clusters())
        for (std::uint64_t at = 0, piece; at < cluster.size; at += piece) {
            // Counts down in megabytes: 64 MB prints 64, 63 and so on to 1. The hooks run at the
            // same steps, so that a long dump does not look like a hang.
            if (left % (1024 * 1024) == 0) {
                printf_nolog("%ld ", long(left / (1024 * 1024)));
                docritpollhooks(); /* for the watchdog */
            }
            // A piece is at most a page and ends with its cluster, so that no write runs across a
            // gap in memory.
            piece = min(cluster.size - at, std::uint64_t{PAGE_SIZE});
            // Physical memory is read through the KSEG0 window, which needs no entry in the TLB.
            auto *from =
                reinterpret_cast<void *>(std::uintptr_t(MIPS_KSEG0_START + cluster.start + at));
            if (int error = bdev_dump(dumpdev, block, from, std::size_t(piece)))
                return error;
            block += daddr_t(piece / DEV_BSIZE);
            left -= piece;
        }
    return 0;
}

static void print_outcome(int error)
{
    switch (error) {
    case 0:
        printf("succeeded\n");
        break;
    case ENXIO:
        printf("device bad\n");
        break;
    case EFAULT:
        printf("device not ready\n");
        break;
    case EINVAL:
        printf("area improper\n");
        break;
    case EIO:
        printf("i/o error\n");
        break;
    case EINTR:
        printf("aborted from console\n");
        break;
    default:
        printf("error %d\n", error);
    }
}

void dumpsys()
{
    // Comes before anything that can return or change much of the state, so the registers are
    // those of the moment of the call.
    savectx(&dumppcb);
    const bdevsw *driver = dumpdev == NODEV ? nullptr : bdevsw_lookup(dumpdev);
    if (!driver || !driver->d_psize)
        return;
    // The place may not have been worked out yet; if it still is 0 afterwards, there is no room or
    // no usable device.
    if (dumpsize == 0)
        cpu_dumpconf();
    if (dumpsize == 0) {
        printf("\ndump to dev %u,%u not possible\n", major(dumpdev), minor(dumpdev));
        return;
    }
    printf("\ndumping to dev %u,%u offset %ld\n", major(dumpdev), minor(dumpdev), dumplo);
    printf("dump ");
    if (bdev_size(dumpdev) == -1) {
        printf("area unavailable\n");
        return;
    }
    if (!panicstr)
        uvm_swap_end_writing(); /* where the dump goes */
    // Each step runs only if the one before succeeded, so the first error is the one that is told.
    int error = cpu_dump();
    if (error == 0)
        error = dump_memory();
    if (error == 0)
        error = bdev_dump(dumpdev, dumplo, nullptr, 0); /* out of the disk's cache */
    print_outcome(error);
    printf("\n\n");
    // Leaves the outcome on the console for five seconds, in steps of one so that the hooks still
    // run.
    for (int second = 0; second < 5; second++) {
        docritpollhooks();
        delay(1'000'000);
    }
}
