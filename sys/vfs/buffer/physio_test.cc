/*
 * Checks raw transfers between a program's memory and a disk kept in memory: the bytes that move,
 * the errors and remainders that come back, and how many requests are under way at once. The test
 * bodies run inside a process, because map_memory and raw work on the address space of curproc().
 * A disk is opened before its first transfer, and closed before it is removed.
 */
#include "abi/errno.h"
#include "abi/stat.h"
#include "dev/switch/devsw.h"
#include "kern/alloc/kmem.h"
#include "kern/test/ktest.h"
#include "kern/test/memory_disk.h"
#include "kern/test/processes.h"
#include "kern/test/threads.h"
#include "lib/libkern/string.h"
#include "machine/copy.h"
#include "uvm/map/map.h"
#include "uvm/uio.h"
#include "uvm/uvm.h"
#include <initializer_list>

static constexpr std::uint32_t ROOM = 1 << 20;

static vaddr_t map_memory(vsize_t size)
{
    // The address is fixed, so a process calls this once: a second call would ask for the same
    // range.
    vaddr_t at = 0x10000000;
    constexpr vm_prot_t rw = VM_PROT_READ | VM_PROT_WRITE;
    KCHECK_EQ(uvm_map(&curproc()->p_vmspace->vm_map_, &at, size, nullptr, UVM_UNKNOWN_OFFSET, 0,
                      UVM_MAPFLAG(rw, VM_PROT_ALL, UVM_INHERIT_COPY, UVM_ADVICE_NORMAL,
                                  UVM_FLAG_FIXED | UVM_FLAG_COW)),
              0);
    return at;
}

/* In up to two pieces. What is left over, or a negative error. */
static int raw(const memory_disk *md, uio_rw direction, off_t offset, vaddr_t at,
               std::uint32_t length, std::uint32_t cut = 0)
{
    // With a cut of 0 the first piece is empty, and the transfer has to step over it to reach the
    // second.
    iovec pieces[] = {{user_ptr<void>(at), cut}, {user_ptr<void>(at + cut), length - cut}};
    uio uio = {.uio_iov = pieces,
               .uio_iovcnt = 2,
               .uio_offset = offset,
               .uio_resid = length,
               .uio_rw = direction,
               .uio_vmspace = curproc()->p_vmspace};
    const dev_t dev = md->number(RAW_PART);
    const int error = direction == UIO_READ ? cdev_read(dev, &uio, 0) : cdev_write(dev, &uio, 0);
    return error != 0 ? -error : int(uio.uio_resid);
}

static void open_disk(const memory_disk *md)
{
    KCHECK_EQ(cdev_open(md->number(RAW_PART), 3, S_IFCHR, curlwp), 0);
}

static void close_disk(const memory_disk *md)
{
    KCHECK_EQ(cdev_close(md->number(RAW_PART), 3, S_IFCHR, curlwp), 0);
}

/* Ranges at any address of a program, against the bytes of the disk. */
static void random_ranges(std::uint32_t secsize)
{
    // Either sector size gives a little over 400000 bytes: 782 sectors of 512, or 98 of 4096. Both
    // fit into ROOM, even when they start 2000 bytes in.
    const std::uint32_t sectors = 400000 / secsize + 1;
    memory_disk *md = create_memory_disk(sectors, secsize);
    const vaddr_t memory = map_memory(ROOM);
    // The model of the disk starts as zeroes, so a read of sectors that no round has written
    // expects zeroes.
    auto *copy = kmem_zalloc_array<std::uint8_t>(md->size);
    auto *bytes = kmem_alloc_array<std::uint8_t>(md->size);
    // Taken before the first transfer, to be compared at the end: a page left wired by a round
    // would show there.
    const int wired = uvmexp.wired;
    open_disk(md);

    for (int round = 0; round < 60; round++) {
        const std::uint32_t first = ktest_random() % sectors;
        const std::uint32_t count = 1 + ktest_random() % (sectors - first);
        const std::size_t start = first * secsize, length = count * secsize;
        // From 1000 or 2000 no run of whole sectors ends on a page boundary, so those requests
        // wait for each other; from 0 they may overlap.
        const vaddr_t at = memory + ktest_random() % 3 * 1000;
        // The cut falls between sectors, anywhere from 0 to the whole length: either piece may be
        // empty, but no sector is split.
        const std::uint32_t cut = ktest_random() % (count + 1) * secsize;
        if (ktest_random() % 2) {
            // Only one byte in 64 is new. The others may hold anything, since the same array goes
            // to the program and to the model.
            for (std::size_t i = 0; i < length; i += 64)
                bytes[i] = std::uint8_t(ktest_random());
            KCHECK_EQ(copyout(bytes, user_ptr<void>(at), length), 0);
            memcpy(copy + start, bytes, length);
            KCHECK_EQ(raw(md, UIO_WRITE, off_t(start), at, std::uint32_t(length), cut), 0);
        } else {
            KCHECK_EQ(raw(md, UIO_READ, off_t(start), at, std::uint32_t(length), cut), 0);
            KCHECK_EQ(copyin(user_ptr<const void>(at), bytes, length), 0);
            KCHECK(memcmp(bytes, copy + start, length) == 0);
        }
    }
    // Finds writes that strayed outside their range, which the reads above may have missed.
    KCHECK(memcmp(md->bytes, copy, md->size) == 0);
    KCHECK_EQ(uvmexp.wired, wired);
    close_disk(md);
    kmem_free_array(copy, md->size);
    kmem_free_array(bytes, md->size);
    remove_memory_disk(md);
}

KTEST(programs_read_and_write_raw_disks)
{
    run_process([] { random_ranges(512); });
    run_process([] { random_ranges(4096); });
}

KTEST(a_bad_sector_ends_a_raw_transfer)
{
    run_process([] {
        memory_disk *md = create_memory_disk(1000, 512);
        const vaddr_t memory = map_memory(ROOM);
        open_disk(md);
        // Sector 300 starts at 150 KiB, well inside the 250 KiB asked for.
        md->bad_sector = 300; /* in the third of four requests */
        KCHECK_EQ(raw(md, UIO_READ, 0, memory, 250 * 1024), -EIO);
        md->bad_sector = -1;
        // 100 is no multiple of DEV_BSIZE, so this is refused before memory is wired.
        KCHECK_EQ(raw(md, UIO_READ, 100, memory, 512), -EINVAL);
        // Only ROOM bytes are mapped, so wiring this address fails.
        KCHECK_EQ(raw(md, UIO_READ, 0, memory + 2 * ROOM, 512), -EFAULT);
        /* The end of the disk is no error, unless nothing can be written. */
        for (const uio_rw direction : {UIO_READ, UIO_WRITE})
            KCHECK_EQ(raw(md, direction, 990 * 512, memory, 20 * 512), 10 * 512);
        KCHECK_EQ(raw(md, UIO_READ, 1000 * 512, memory, 512), 512);
        KCHECK_EQ(raw(md, UIO_WRITE, 1000 * 512, memory, 512), -ENOSPC);
        // Nothing was wanted here, so nothing written is no failure.
        KCHECK_EQ(raw(md, UIO_WRITE, 1000 * 512, memory, 0), 0);
        close_disk(md);
        remove_memory_disk(md);
    });
}

/* Requests of whole pages are under way together, others one after the other. */
KTEST(aligned_transfers_overlap)
{
    run_process([] {
        memory_disk *md = create_memory_disk(2048, 512);
        const vaddr_t memory = map_memory(ROOM + PAGE_SIZE);
        open_disk(md);
        // Requests now stay in the driver until let_go, and raw would not return without the
        // thread below.
        md->holds = true;
        for (const int shift : {0, 512}) {
            md->most_held = 0;
            test_threads threads;
            static bool stop;
            // Static, because a function without captures has to reach it; set again for the
            // second shift.
            stop = false;
            threads.start(
                [](void *disk) {
                    while (!stop) {
                        kpause("disk", false, 1, nullptr);
                        static_cast<memory_disk *>(disk)->let_go();
                    }
                    kthread_exit(0);
                },
                md);
            KCHECK_EQ(raw(md, UIO_READ, 0, memory + vaddr_t(shift), 512 * 1024), 0);
            stop = true;
            threads.join();
            // With a shift of 512 each request ends 512 bytes into a page, which its successor
            // shares, so that one waits until none is running.
            KCHECK(shift == 0 ? md->most_held > 1 : md->most_held == 1);
        }
        md->holds = false;
        close_disk(md);
        remove_memory_disk(md);
    });
}
