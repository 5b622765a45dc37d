/*
 * Runs drivers made up for the purpose through the device switch and checks the answers of lookup,
 * attach, open and detach. Opens and closes can be held up by flags such as open_ends, so a test
 * can start a detach while a call is still inside the driver and see that it waits. Threads are
 * started one after another with pauses of a few ticks between them, which puts each call in its
 * place before the next. The flags are shared by test and threads, so every test that uses them
 * sets them anew.
 */
#include "abi/poll.h"
#include "dev/switch/devsw.h"
#include "dev/switch/devsw_table.h"
#include "io/descriptor/open_flags.h"
#include "kern/auth/cred.h"
#include "kern/sched/switch.h"
#include "kern/test/ktest.h"
#include "kern/test/threads.h"
#include "kern/thread/lwp.h"
#include "lib/libkern/string.h"
#include "vfs/vnode/vnode.h"
#include <initializer_list>

static constinit bool open_ends = false;

/* An open that takes its time. */
static int slow_open(dev_t, int, int, lwp *)
{
    while (!open_ends)
        kpause("test", false, 1, nullptr);
    return 0;
}

// The entries left out, such as d_cancel and d_tty, are null, which the switch allows for these
// two.
static constexpr cdevsw character = {
    .d_open = slow_open,
    .d_close = null_entry,
    .d_read = no_entry,
    .d_write = no_entry,
    .d_ioctl = no_entry,
    .d_stop = nostop,
    .d_poll = seltrue,
    .d_mmap = nommap,
    .d_kqfilter = seltrue_kqfilter,
    .d_discard = no_entry,
    .d_flag = D_OTHER | D_MPSAFE,
};
// The same routines at another address: switches are told apart by pointer, so this one counts as
// another driver.
static constinit const cdevsw successor = character;
static constinit const bdevsw block = {
    .d_open = null_entry,
    .d_close = null_entry,
    .d_ioctl = no_entry,
    .d_discard = no_entry,
    .d_flag = D_DISK,
};

KTEST(nobody_answers_for_numbers_without_a_driver)
{
    // 4000 fits the 12 bits of a major number but lies beyond MAXDEVSW, 512.
    for (dev_t dev : {NODEV, makedev(7, 0), makedev(4000, 1)}) {
        KCHECK_EQ(cdevsw_lookup(dev), nullptr);
        KCHECK_EQ(cdev_open(dev, 0, 0, nullptr), ENXIO);
        KCHECK_EQ(bdev_open(dev, 0, 0, nullptr), ENXIO);
        // Poll returns events and not an error number, so ENXIO would be misread here; mmap and
        // size have -1 for the same reason.
        KCHECK_EQ(cdev_poll(dev, POLLIN, nullptr), POLLERR);
        KCHECK_EQ(cdev_mmap(dev, 0, 0), -1);
        KCHECK_EQ(bdev_size(dev), -1);
        KCHECK_EQ(cdev_type(dev), 0);
    }
}

KTEST(majors_belong_to_names)
{
    char name[8];
    KCHECK_EQ(strcmp(cdevsw_getname(74), "sysmon"), 0);
    KCHECK_EQ(devsw_name2chr("sysmon1", name, sizeof(name)), 74);
    KCHECK_EQ(strcmp(name, "sysmon"), 0);
    // Letters after the name do not make a unit: a digit has to follow it, as in "sysmon1".
    KCHECK_EQ(devsw_name2chr("sysmonx", nullptr, 0), -1);
    KCHECK_EQ(devsw_name2blk("sysmon", nullptr, 0), -1);

    int taken = -1, wrong = 5;
    // The name belongs to major 74, so asking for 5 contradicts it. With -1 below, the name's own
    // major is meant, and that one is occupied.
    KCHECK_EQ(devsw_attach("sysmon", nullptr, &taken, &character, &wrong), EINVAL);
    wrong = -1;
    KCHECK_EQ(devsw_attach("sysmon", nullptr, &taken, &character, &wrong), EEXIST);
    KCHECK_EQ(devsw_attach(nullptr, nullptr, &taken, &character, &wrong), EINVAL);

    /* The other half of the driver does not stay alone. */
    int any = -1, of_disks = 8;
    // The block half may have any number, but the character half insists on 8 and is refused. The
    // lookup then shows that the block half was not left registered.
    KCHECK_EQ(devsw_attach("testhalf", &block, &any, &character, &of_disks), EEXIST);
    KCHECK_EQ(bdevsw_lookup_major(&block), -1);
}

KTEST(a_driver_comes_and_goes)
{
    static constinit int cmajor = -1;
    int bmajor = -1;

    KCHECK_EQ(devsw_attach("testdisk", &block, &bmajor, &character, &cmajor), 0);
    // Names without a fixed major get one behind the built-in tables: from 209 for block and from
    // 366 for character devices.
    KCHECK(bmajor >= SYS_BDEVSWS && cmajor >= SYS_CDEVSWS);
    // This minor number fills both of its fields: 0x45 goes below the major number and 0x123 above
    // it, so the conversions must carry over all 20 bits.
    const dev_t unit = makedev(unsigned(cmajor), 0x12345);
    KCHECK_EQ(devsw_chr2blk(unit), makedev(unsigned(bmajor), 0x12345));
    KCHECK_EQ(devsw_blk2chr(devsw_chr2blk(unit)), unit);
    KCHECK_EQ(devsw_name2blk("testdisk3a", nullptr, 0), bmajor);

    /* It stays until the last open has ended, but nobody begins another one. */
    static constinit bool gone = false;
    gone = open_ends = false;
    test_threads threads;
    threads.start(
        [](void *) {
            KCHECK_EQ(cdev_open(makedev(unsigned(cmajor), 0), 0, 0, curlwp), 0);
            kthread_exit(0);
        },
        nullptr);
    // Gives the first thread time to get into slow_open, so that the detach finds an open in
    // progress.
    kpause("test", false, 2, nullptr);
    threads.start(
        [](void *) {
            devsw_detach(&block, &character);
            gone = true;
            kthread_exit(0);
        },
        nullptr);
    kpause("test", false, 4, nullptr);
    KCHECK(!gone);
    // The detach is still waiting, yet the major already answers as if nobody had it.
    KCHECK_EQ(cdev_open(unit, 0, 0, curlwp), ENXIO);
    open_ends = true;
    threads.join();
    KCHECK(gone);

    /* The name keeps its numbers. */
    const int first = cmajor;
    // Asks for any number again. The row for "testdisk" outlives the driver, so the same major
    // comes back.
    cmajor = bmajor = -1;
    KCHECK_EQ(devsw_attach("testdisk", &block, &bmajor, &character, &cmajor), 0);
    KCHECK_EQ(cmajor, first);
    KCHECK_EQ(cdev_open(unit, 0, 0, curlwp), 0);
    devsw_detach(&block, &character);
}

/* The successor's opens are counted, too, although the count of the first was still in use. */
KTEST(a_major_has_a_new_driver_while_the_old_one_goes)
{
    static constexpr bdevsw slow_block = {
        .d_open = slow_open,
        .d_close = null_entry,
        .d_ioctl = no_entry,
        .d_discard = no_entry,
        .d_flag = D_DISK,
    };
    // Null in the first round, for a driver with a character half alone; in the second round the
    // pair is tested, under a name of its own.
    static constinit const bdevsw *disk = nullptr;
    static constinit int bmajor, major, gone;
    const auto attach = [](const cdevsw *sw) {
        KCHECK_EQ(devsw_attach(disk ? "testpair" : "testline", disk, &bmajor, sw, &major), 0);
    };
    const auto open = [](void *) {
        KCHECK_EQ(cdev_open(makedev(unsigned(major), 0), 0, 0, curlwp), 0);
        kthread_exit(0);
    };
    const auto open_disk = [](void *) {
        KCHECK_EQ(bdev_open(makedev(unsigned(bmajor), 0), 0, 0, curlwp), 0);
        kthread_exit(0);
    };
    const auto detach = [](void *) {
        // Looks the switch up when the thread runs, so the first detach takes character and the
        // second one successor.
        devsw_detach(disk, cdevsw_lookup(makedev(unsigned(major), 0)));
        gone++;
        kthread_exit(0);
    };

    for (const bdevsw *first : {static_cast<const bdevsw *>(nullptr), &slow_block}) {
        test_threads threads;
        disk = first;
        bmajor = major = -1;
        gone = 0;
        open_ends = false;
        attach(&character);
        // The open has to come first. The plus signs turn the lambdas into plain function
        // pointers, which gives both branches and the list one type.
        for (auto *function : {disk ? +open_disk : +open, +detach}) {
            threads.start(function, nullptr);
            kpause("test", false, 4, nullptr);
        }
        // The majors now hold the numbers from the first attach, so the successor asks for exactly
        // those while the old driver is still being waited for.
        attach(&successor);
        KCHECK_EQ(gone, 0);
        open_ends = true;
        KCHECK(wait_until([] { return gone == 1; }));
        // Shut again before the successor's open, or that open would end at once and its detach
        // would have nothing to wait for.
        open_ends = false;
        for (auto *function : {+open, +detach}) {
            threads.start(function, nullptr);
            kpause("test", false, 4, nullptr);
        }
        // Still 1: the second detach waits for the successor's own open.
        KCHECK_EQ(gone, 1);
        open_ends = true;
        threads.join();
        KCHECK_EQ(gone, 2);
    }
}

/* A disk may be pulled out while a program closes it. */
KTEST(a_unit_goes_when_its_last_close_has_ended)
{
    static constinit int major = -1;
    static constinit bool close_ends = false, gone = false;
    static constexpr cdevsw slow_to_close = {
        .d_open = null_entry,
        .d_close =
            [](dev_t, int, int, lwp *) {
                // Keeps the close inside the driver until the test lets it go.
                while (!close_ends)
                    kpause("test", false, 1, nullptr);
                return 0;
            },
        .d_ioctl = no_entry,
        .d_discard = no_entry,
        .d_flag = D_OTHER | D_MPSAFE,
    };
    int none = -1;
    vnode *vp;

    close_ends = gone = false;
    KREQUIRE(devsw_attach("testunit", nullptr, &none, &slow_to_close, &major) == 0);
    KREQUIRE(cdevvp(makedev(unsigned(major), 0), &vp) == 0);
    // The vnode has to be locked for VOP_OPEN.
    vn_lock(vp, LK_EXCLUSIVE | LK_RETRY);
    KCHECK_EQ(VOP_OPEN(vp, FREAD, NOCRED), 0);
    VOP_UNLOCK(vp);

    test_threads threads;
    const auto close = [](void *opened) {
        KCHECK_EQ(vn_close(static_cast<vnode *>(opened), FREAD, curlwp->l_cred), 0);
        kthread_exit(0);
    };
    const auto pull_out = [](void *) {
        vdevgone(major, 0, 0, VCHR);
        gone = true;
        kthread_exit(0);
    };
    // The close starts first and hangs in the driver; pull_out then has to wait for it. It goes by
    // device number and ignores the vnode it is handed.
    for (void (*function)(void *) : {+close, +pull_out}) {
        threads.start(function, vp);
        kpause("test", false, 4, nullptr);
    }
    KCHECK(!gone);
    close_ends = true;
    threads.join();
    KCHECK(gone);
    devsw_detach(nullptr, &slow_to_close);
}
