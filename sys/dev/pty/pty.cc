/* The table of pseudo-terminals. */
#include "dev/pty/pty.h"
#include "abi/errno.h"
#include "dev/pty/ptm.h"
#include "kern/alloc/kmem.h"
#include "kern/base/printf.h"
#include "kern/sync/pserialize.h"
#include "kern/sysctl/functions.h"
#include "kern/sysctl/sysctl.h"
#include "lib/libkern/string.h"
#include <utility>

// Keeps an array of pointers to pairs, indexed by minor number, which grows on demand up to
// `maxptys` and never shrinks. pty_check() first makes the array long enough and then fills the
// slot. Changes are made under pt_softc_mutex, while pty_of() reads without it, so an old array is
// freed only after pserialize_perform() has waited for such readers. grow_table() and fill_slot()
// allocate before they take the lock and have to look again under it. ptyattach() has to come
// first.
static constexpr int DEFAULT_NPTYS = 16, DEFAULT_MAXPTYS = 992;

constinit kmutex pt_softc_mutex = {};
constinit int npty = 0;
constinit int pts_major = -1, ptc_major = -1;

static constinit pt_softc **ptys = nullptr; /* read without a lock, also in interrupts */
static constinit pserialize *ptys_readers = nullptr;
static constinit int maxptys = DEFAULT_MAXPTYS;

void ptyattach(int count)
{
    mutex_init(&pt_softc_mutex, MUTEX_DEFAULT, IPL_NONE);
    ptys_readers = pserialize_create();
    if (count <= 1)
        count = DEFAULT_NPTYS;
    ptys = kmem_zalloc_array<pt_softc *>(count);
    npty = count;
    ptmattach(1);
}

static int table_is_full()
{
    tablefull("pty", "increase kern.maxptys");
    return ENXIO;
}

static int grow_table(int number)
{
    if (number >= maxptys)
        return table_is_full();
    int size = npty;
    while (size <= number)
        size *= 2;
    // `number` is below the limit, so it still fits: with 512 slots and a limit of 992, number 600
    // gives 992 and not 1024.
    if (size > maxptys)
        size = maxptys;

    auto table = kmem_zalloc_array<pt_softc *>(size);
    int given_back = size;
    bool full = false;
    {
        mutex_guard guard(pt_softc_mutex);
        /* The limit can have changed, and others can have been faster. */
        full = number >= maxptys || size > maxptys;
        if (!full && npty < size) {
            memcpy(table, ptys, npty * sizeof(ptys[0]));
            // The longer array goes in before its length. The other way round, a reader could use
            // a new number in the old array.
            std::swap(table, ptys);
            given_back = std::exchange(npty, size);
            // After this no reader is left in the old array, which `table` now holds and which is
            // freed below with its old length.
            pserialize_perform(ptys_readers);
        }
    }
    kmem_free_array(table, given_back);
    return full ? table_is_full() : 0;
}

static void fill_slot(int number)
{
    auto *pti = kmem_new<pt_softc>();
    selinit(&pti->pt_selr);
    selinit(&pti->pt_selw);
    pti->pt_tty = tty_alloc();
    {
        mutex_guard guard(pt_softc_mutex);
        // Two callers can get here for the same number. The second finds the slot taken and gives
        // its own pair back.
        if (!ptys[number]) {
            tty_attach(pti->pt_tty);
            ptys[number] = pti;
            return;
        }
    }
    tty_free(pti->pt_tty);
    seldestroy(&pti->pt_selr);
    seldestroy(&pti->pt_selw);
    kmem_delete(pti);
}

int pty_check(int number)
{
    if (number >= npty)
        if (int error = grow_table(number))
            return error;
    if (!ptys[number])
        fill_slot(number);
    return 0;
}

bool pty_isfree(int number, int lock)
{
    if (lock) {
        mutex_guard guard(pt_softc_mutex);
        return pty_isfree(number, 0);
    }
    return !ptys[number] || !ptys[number]->pt_tty->t_oproc;
}

int pty_find_free()
{
    mutex_guard guard(pt_softc_mutex);
    int number = 0;
    while (number < npty && !pty_isfree(number, 0))
        number++;
    return number;
}

int pty_maxptys(int wanted, int set)
{
    if (!set)
        return maxptys;
    mutex_guard guard(pt_softc_mutex);
    // A limit below the present size is refused, as slots are never taken away.
    return wanted < npty ? 0 : maxptys = wanted;
}

pt_softc *pty_of(dev_t dev)
{
    const int number = int(minor(dev));
    // The guard covers fetching the pointer from the array. The pair itself stays, so the caller
    // can use it afterwards.
    pserialize_read_guard guard;
    return number < npty ? ptys[number] : nullptr;
}

tty *ptytty(dev_t dev)
{
    const pt_softc *pti = pty_of(dev);
    return pti ? pti->pt_tty : nullptr;
}

static int sysctl_kern_maxptys(const sysctl_request *request, const sysctlnode *node)
{
    int limit = pty_maxptys(0, 0), error;

    if (!sysctl_new_int(request, node, &limit, &error))
        return error;
    // A refusal is 0, which would look like success if 0 was wanted; hence the first test.
    return limit > 0 && pty_maxptys(limit, 1) == limit ? 0 : EINVAL;
}

void sysctl_pty_setup(sysctllog **)
{
    static constexpr int KERN_MAXPTYS = 55;
    static constexpr sysctl_item items[] = {{.number = KERN_MAXPTYS,
                                             .name = "maxptys",
                                             .type = CTLTYPE_INT,
                                             .flags = CTLFLAG_READWRITE,
                                             .handler = sysctl_kern_maxptys}};
    sysctl_create_items(CTL_KERN, items);
}
