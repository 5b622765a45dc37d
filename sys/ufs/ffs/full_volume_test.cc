#include "kern/alloc/kmem.h"
#include "kern/auth/cred.h"
#include "kern/base/system.h"
#include "kern/print/kprintf.h"
#include "kern/test/ktest.h"
#include "ufs/ffs/ffs.h"
#include "ufs/ufs/inode.h"

static constinit int lines_on_console = 0;

/* Any user can fail to write as often as he likes. */
KTEST(a_full_volume_does_not_flood_the_console)
{
    auto *sb = kmem_new<fs>();
    ufsmount ump = {.um_fs = sb};
    mutex_init(&ump.um_lock, MUTEX_DEFAULT, IPL_NONE);

    console_putc *console = v_putc;
    v_putc = [](int c) { lines_on_console += c == '\n'; };
    for (int i = 0; i < 100; i++)
        ffs_fserr(&ump, FSCRED, "file system full");
    KCHECK_EQ(lines_on_console, 1);

    /* Nor does it hide that it is damaged, or that another one is. */
    ufsmount other = {.um_fs = sb};
    for (int i = 0; i < 100; i++)
        ffs_damaged(&ump, "test");
    const int lines = lines_on_console;
    ffs_damaged(&other, "test");
    v_putc = console;
    KCHECK(lines > 1 && lines < 10);
    KCHECK_EQ(lines_on_console, lines + 1);

    mutex_destroy(&ump.um_lock);
    kmem_delete(sb);
}
