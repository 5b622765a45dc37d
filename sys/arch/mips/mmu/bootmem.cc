/*
 * Turns the board's memory clusters into free pages for uvm, and sets up the first thread's uarea.
 * Each cluster is trimmed to whole pages and loses page 0, then add_segment cuts it at the free
 * list borders and add_around_kernel cuts out the kernel. The pieces end in add_free_range, which
 * drops empty ones, so the cutting steps may produce them freely. Ranges are physical, 64 bits
 * wide and exclude their end.
 */
#include "arch/mips/mmu/bootmem.h"
#include "arch/mips/cpu/cp0.h"
#include "arch/mips/trap/intr.h"
#include "kern/base/printf.h"
#include "kern/thread/lwp.h"
#include "lib/libkern/rounding.h"
#include "uvm/page/page.h"
#include "uvm/page/physseg.h"
#include <span>

constinit phys_ram_seg_t mem_clusters[VM_PHYSSEG_CLUSTERS] = {};
constinit int mem_cluster_cnt = 0;
constinit int mips_poolpage_vmfreelist = VM_FREELIST_DEFAULT;

namespace
{
/* Pages as bytes: start to end, without the end. */
struct range {
    std::uint64_t start, end;

    // Trimming and cutting can leave start beyond end, where size() would wrap, so test this
    // first.
    bool empty() const { return start >= end; }
    std::uint64_t size() const { return end - start; }
};
} // namespace

static constexpr std::uint64_t MiB = 1 << 20;

static constexpr std::uint64_t round_down(std::uint64_t address)
{
    // Widened before the complement, or the mask could clear the address bits above 4 GiB.
    return address & ~std::uint64_t{PAGE_MASK};
}

static void add_free_range(range piece, int freelist)
{
    if (piece.empty())
        return;
    printf("adding %#llx @ %#llx to freelist %d\n", piece.size(), piece.start, freelist);
    uvm_page_physload(atop(piece.start), atop(piece.end), atop(piece.start), atop(piece.end),
                      freelist);
}

/* Everything but the kernel's pages: what lies below them, and what lies above. */
static void add_around_kernel(range piece, range kernel, int freelist)
{
    if (piece.end <= kernel.start || piece.start >= kernel.end) {
        add_free_range(piece, freelist);
    } else if (piece.start >= kernel.start && piece.end <= kernel.end) {
        printf("skipping %#llx @ %#llx (kernel)\n", piece.size(), piece.start);
    } else {
        // The kernel covers one end of the piece or lies within it. If the piece starts inside the
        // kernel, the first range comes out reversed and is dropped as empty.
        add_free_range({piece.start, kernel.start}, freelist);
        add_free_range({kernel.end, piece.end}, freelist);
    }
}

/* Where there is memory that the direct-mapped windows do not reach, the rest is kept apart. */
static constexpr mips_page_freelist reachable_first[] = {
    {0, 512 * MiB, VM_FREELIST_FIRST512M},
    {512 * MiB, 4096 * MiB, VM_FREELIST_FIRST4G},
};

// The lists must ascend, since segment.start only moves up. With reachable_first, 256 to 768 MiB
// becomes 256 to 512 on the first list and 512 to 768 on the second; what no list takes goes to
// the default one.
static void add_segment(range segment, range kernel, std::span<const mips_page_freelist> lists)
{
    for (const mips_page_freelist &list : lists) {
        if (segment.start < list.mf_start || segment.start >= list.mf_end)
            continue;
        range part = segment;
        if (part.end > list.mf_end)
            part.end = list.mf_end;
        add_around_kernel(part, kernel, list.mf_list);
        segment.start = part.end;
    }
    if (!segment.empty())
        add_around_kernel(segment, kernel, VM_FREELIST_DEFAULT);
}

static std::span<const mips_page_freelist> lists_for(std::span<const phys_ram_seg_t> clusters)
{
    std::uint64_t end = 0;
    for (const phys_ram_seg_t &cluster : clusters)
        if (end < cluster.start + cluster.size)
            end = cluster.start + cluster.size;
    if (end <= 512 * MiB)
        return {};
    // Changed only here, so a caller that brings its own lists keeps the present value.
    mips_poolpage_vmfreelist = VM_FREELIST_FIRST512M;
    return {reachable_first, end > 4096 * MiB ? 2u : 1u};
}

void mips_page_physload(vaddr_t kernel_start, vaddr_t kernel_end, const phys_ram_seg_t *ram,
                        int count, const mips_page_freelist *freelists, int nfreelists)
{
    std::span clusters(ram, count);
    std::span lists(freelists, nfreelists);
    // The mask turns the kernel's virtual addresses into physical ones; rounding outward keeps
    // partly used pages out of the free lists.
    range kernel = {round_down(kernel_start & MIPS_PHYS_MASK),
                    round_up(std::uint64_t{kernel_end & MIPS_PHYS_MASK}, PAGE_SIZE)};

    if (lists.empty())
        lists = lists_for(clusters);

    for (const phys_ram_seg_t &cluster : clusters) {
        range segment = {round_up(cluster.start, PAGE_SIZE),
                         round_down(cluster.start + cluster.size)};

        if (segment.empty()) {
            printf("phys segment: %#llx @ %#llx (short)\n", cluster.size, cluster.start);
            continue;
        }
        printf("phys segment: %#llx @ %#llx\n", segment.size(), segment.start);

        /* The exception vectors live in page 0. */
        if (segment.start == 0) {
            // A single page would leave nothing once page 0 is taken.
            if (segment.size() < 2 * PAGE_SIZE)
                continue;
            segment.start = PAGE_SIZE;
        }
        add_segment(segment, kernel, lists);
    }
}

void mips_init_lwp0_uarea()
{
    if (!lwp0.l_addr)
        lwp0.l_addr = reinterpret_cast<void *>(uvm_pageboot_alloc(USPACE));

    auto *pcb = uarea_pcb(lwp0.l_addr);
    lwp0.l_md.md_utf = uarea_trapframe(lwp0.l_addr);
    *lwp0.l_md.md_utf = {};
    *pcb = {};
    // The XOR inverts the interrupt bits, so those set in the map are disabled here. This must
    // follow the clearing of the pcb.
    pcb->pcb_context.val[L_SR] = MIPS_SR_INT_IE | (ipl_sr_map[IPL_SCHED] ^ MIPS_INT_MASK);
}
