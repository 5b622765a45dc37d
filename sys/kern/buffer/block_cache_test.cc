/* Which blocks stay in memory. */
#include "kern/buffer/buf_impl.h"
#include "kern/descriptor/open_flags.h"
#include "kern/test/ktest.h"
#include "kern/test/memory_disk.h"
#include "kern/thread/lwp.h"
#include "kern/vfs/vnode.h"
#include <utility>

static constexpr int BLOCK = 4096;

static void use_block(vnode *vp, int block)
{
    buf *bp;
    // bread() counts in device blocks: with 512 bytes each, block 3 starts at 24.
    KREQUIRE(bread(vp, block * (BLOCK / DEV_BSIZE), BLOCK, 0, &bp) == 0);
    brelse(bp, 0);
}

KTEST(a_block_in_use_stays_while_others_pass_through)
{
    constexpr int blocks = 64, room = 16;
    memory_disk *md = create_memory_disk(blocks * BLOCK / DEV_BSIZE, DEV_BSIZE);
    vnode *vp;
    KREQUIRE(vn_bdev_open(md->number(RAW_PART), &vp, curlwp) == 0);
    for (int i = 0; i < room; i++)
        use_block(vp, i);

    /* From here on, each block that comes takes the place of another one. */
    const unsigned high = std::exchange(bufmem_hiwater, bufmem);
    const unsigned low = std::exchange(bufmem_lowater, bufmem / 8);
    for (int i = room; i < blocks; i++) {
        const int transfers = md->started;
        // Block 0 is used again in every round, so it must be found in memory and start no
        // transfer.
        use_block(vp, 0);
        KCHECK_EQ(md->started, transfers);
        use_block(vp, i);
        KCHECK_EQ(md->started, transfers + 1);
    }
    const int transfers = md->started;
    // Block 1 was used just once, before 48 others came, so it must be read again.
    use_block(vp, 1);
    KCHECK_EQ(md->started, transfers + 1);
    // The watermarks are global and must be put back for whatever runs next.
    bufmem_hiwater = high;
    bufmem_lowater = low;
    KCHECK_EQ(vn_close(vp, FREAD | FWRITE, curlwp->l_cred), 0);
    remove_memory_disk(md);
}
