/*
 * Tests the arithmetic of the two commit ranges on the node of a test mount, without any pages or
 * requests. The first test does random steps and compares the committed range with a plain array
 * that has one entry for each byte. The second takes pieces from known ranges and checks both ends
 * of what is left.
 */
#include "kern/test/ktest.h"
#include "kern/test/nfs_mount.h"
#include "nfs/node/commit.h"

static constexpr int LENGTH = 40;

KTEST(only_committed_bytes_count_as_committed)
{
    test_mount mount(NFSMNT_VERS3);
    vnode *vp = &mount.vn;
    mutex_guard guard(mount.node.n_commitlock);
    int known = 0;

    for (int round = 0; round < 50; round++) {
        /* What the server would still have if it restarted now. */
        bool safe[LENGTH] = {};
        for (int step = 0; step < 60; step++) {
            const int from = int(ktest_random() % LENGTH), to = from + 1 + int(ktest_random() % 8);
            const int what = int(ktest_random() % 5);
            if (what < 2)
                nfs_add_committed_range(vp, from, to - from);
            else if (what == 2)
                nfs_del_committed_range(vp, from, to - from);
            else if (what == 3)
                nfs_add_tobecommitted_range(vp, from, to - from);
            else if (nfs_in_tobecommitted_range(vp, from, 0)) {
                // The merge empties this range, so the array has to learn of it before. A length
                // of 0 was enough to find out that there is a range, which the merge insists on.
                for (off_t i = mount.node.n_tocommitlo; i < mount.node.n_tocommithi; i++)
                    if (i < LENGTH)
                        safe[i] = true;
                nfs_merge_commit_ranges(vp);
                KCHECK(!nfs_in_tobecommitted_range(vp, from, 0));
            }
            // `to` can be as much as 47, so what lies beyond the array is left out.
            for (int i = from; i < to && i < LENGTH && what < 4; i++)
                safe[i] = what < 2;
            for (int i = 0; i < LENGTH; i++) {
                const bool claimed = nfs_in_committed_range(vp, i, 1);
                // This holds in one direction only: the node may forget committed bytes, as it has
                // just one range, but must not claim others.
                KCHECK(safe[i] || !claimed);
                known += claimed;
            }
        }
        // The next round starts with a fresh array, so nothing may remain; 80 is beyond any end a
        // step can reach.
        nfs_del_committed_range(vp, 0, 2 * LENGTH);
        nfs_del_tobecommitted_range(vp, 0, 2 * LENGTH);
        KCHECK_EQ(mount.node.n_commitflags, 0);
    }
    // Code that never claimed anything would pass the check above. Of 120,000 questions, more than
    // a sixth must get a yes.
    KCHECK(known > 20000);
}

KTEST(parts_of_commit_ranges_are_deleted)
{
    struct {
        off_t lo, hi, from, to, left_lo, left_hi;
    } const cases[] = {
        {0, 1000, 100, 200, 0, 100},      {50, 1000, 0, 100, 100, 1000},
        {100, 1000, 900, 2000, 100, 900}, {0, 1000, 800, 900, 900, 1000},
        {100, 200, 200, 300, 100, 200},   {100, 200, 0, 100, 100, 200},
    };
    test_mount mount(NFSMNT_VERS3);
    vnode *vp = &mount.vn;
    mutex_guard guard(mount.node.n_commitlock);

    for (const auto &c : cases) {
        nfs_add_tobecommitted_range(vp, c.lo, c.hi - c.lo);
        nfs_del_tobecommitted_range(vp, c.from, c.to - c.from);
        KCHECK(nfs_in_tobecommitted_range(vp, c.left_lo, c.left_hi - c.left_lo));
        KCHECK(!nfs_in_tobecommitted_range(vp, c.left_lo - 1, 1));
        // An empty piece fits at the end but not one byte further, which pins the end down: with
        // 100 to 900 left, 900 is held and 901 is not.
        KCHECK(nfs_in_tobecommitted_range(vp, c.left_hi, 0));
        KCHECK(!nfs_in_tobecommitted_range(vp, c.left_hi + 1, 0));
        // Otherwise the next case would be joined to what this one left.
        nfs_del_tobecommitted_range(vp, 0, 1000);
    }
}
