/*
 * Puts a module's handlers into a table of calls and takes them out again, with kernconfig held
 * throughout. Establishing looks at the whole package before it stores anything. Disestablishing
 * stores the defaults first, lets the other processors pass a barrier, and then searches all
 * threads for one whose `l_sysent` is an entry of the package. If there is one, the handlers are
 * put back, so that a refused package stays complete.
 */
#include "abi/errno.h"
#include "kern/base/printf.h"
#include "kern/cpu/xcall.h"
#include "kern/process/life/emul.h"
#include "kern/process/proc.h"
#include "kern/sync/kernconfig.h"
#include "kern/syscall/sysent.h"
#include "kern/thread/lwp.h"

static const emul &native_unless_given(const emul *em)
{
    return em ? *em : emul_quarix;
}

int syscall_establish(const emul *em, const syscall_patch *package)
{
    struct sysent *table = native_unless_given(em).e_sysent;

    KASSERT(kernconfig_is_held());
    for (const syscall_patch *sp = package; sp->sp_call; sp++) {
        if (sp->sp_code >= SYS_NSYSENT)
            return EINVAL;
        sy_call_t *there = table[sp->sp_code].sy_call;
        if (there != sys_nomodule && there != sys_nosys) {
            printf("syscall %d is busy\n", sp->sp_code);
            return EBUSY;
        }
    }
    for (const syscall_patch *sp = package; sp->sp_call; sp++)
        table[sp->sp_code].sy_call = sp->sp_call;
    return 0;
}

static bool is_being_executed(const struct sysent *entry)
{
    mutex_guard guard(proc_lock);
    for (const lwp &l : alllwp)
        if (l.l_sysent == entry)
            return true;
    return false;
}

int syscall_disestablish(const emul *em, const syscall_patch *package)
{
    const emul &personality = native_unless_given(em);
    struct sysent *table = personality.e_sysent;

    KASSERT(kernconfig_is_held());
    for (const syscall_patch *sp = package; sp->sp_call; sp++) {
        unsigned code = sp->sp_code;
        KASSERT_TEXT(table[code].sy_call == sp->sp_call,
                     "sy[sp[i].sp_code].sy_call == sp[i].sp_call");
        // For code 164 this is bit 4 of word 5: `%` binds tighter than `>>`, and `&` comes last.
        bool slot = personality.e_nomodbits[code / 32] >> code % 32 & 1;
        table[code].sy_call = slot ? sys_nomodule : sys_nosys;
    }

    /* From here on, whoever is in one of the calls says so in its `l_sysent`. */
    xc_barrier(0);

    for (const syscall_patch *sp = package; sp->sp_call; sp++)
        if (is_being_executed(&table[sp->sp_code])) {
            // This takes over the outer loop's `sp`, which is harmless only because the function
            // returns right afterwards.
            for (sp = package; sp->sp_call; sp++)
                table[sp->sp_code].sy_call = sp->sp_call;
            return EBUSY;
        }
    return 0;
}
