/* Who is in which file system, and who has one suspended: for the debugger, when nothing moves. */
#include "kern/base/printf.h"
#include "kern/process/proc.h"
#include "vfs/mount/fstrans_impl.h"
#include "vfs/mount/walk.h"

static void print_mount(const mount *mp)
{
    if (mp == dead_rootmount)
        printf(" <dead>");
    else if (!mp)
        printf(" NULL");
    else
        printf(" (%s)", mp->mnt_stat.f_mntonname);
}

static void print_record(const proc &p, const lwp &l, const fstrans_lwp_info *fli)
{
    // The array holds eight characters and the terminator, so snprintf() cuts a longer name off
    // and the columns stay in line: process 12345 with thread 678 shows as "12345.67".
    char thread[9];
    snprintf(thread, sizeof(thread), "%d.%d", p.p_pid, l.l_lid);
    printf("%-8s @%p", thread, fli);
    print_mount(fli->fli_mount);
    if (fli->fli_alias) {
        printf(" alias");
        print_mount(fli->fli_alias->fli_mount);
    }
    if (fli->fli_mountinfo && fli->fli_mountinfo->fmi_gone)
        printf(" gone");
    // fstrans_try_enter() sets the kind only when the count rises from zero, so in a record at
    // rest it is left over from an earlier transaction, and a dash stands in its place.
    if (fli->fli_trans_cnt == 0)
        printf(" -");
    else
        printf(fli->fli_lock_type == FSTRANS_LAZY ? " lazy" : " shared");
    printf(" %d cow %d alias %d\n", fli->fli_trans_cnt, fli->fli_cow_cnt, fli->fli_alias_cnt);
}

static void print_state(const mount *mp) SYSTEM_STANDS_STILL
{
    // Indexed by the value of the state, so the order has to follow enum fstrans_state, and a new
    // state needs its name here too.
    static constexpr const char *names[] = {"normal", "suspended", "suspending"};
    printf("%-16s ", mp->mnt_stat.f_mntonname);
    const fstrans_mount_info *fmi = fstrans_find_info(mp);
    if (!fmi) {
        printf("(null)\n");
        return;
    }
    if (fmi->fmi_owner)
        printf("owner %p ", fmi->fmi_owner);
    printf("state %s\n", names[fmi->fmi_state]);
}

void fstrans_dump(int full) SYSTEM_STANDS_STILL
{
    printf("Fstrans locks by lwp:\n");
    for (const proc &p : allproc) {
        if (p.p_flag & PK_MARKER)
            continue;
        for (const lwp &l : p.p_lwps)
            for (auto *fli = static_cast<const fstrans_lwp_info *>(l.l_fstrans); fli;
                 fli = fli->fli_succ)
                if (full || fli->fli_trans_cnt > 0 || fli->fli_cow_cnt > 0)
                    print_record(p, l, fli);
    }
    printf("Fstrans state by mount:\n");
    // The walk takes neither a lock nor a reference. With everything stopped, a thread that holds
    // mountlist_lock could not give it up.
    for (mount *mp = _mountlist_next(nullptr); mp; mp = _mountlist_next(mp))
        print_state(mp);
}
