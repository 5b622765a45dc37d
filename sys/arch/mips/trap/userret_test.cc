/*
 * Checks two promises about the way back to user mode, using the current thread's own frame and
 * credentials. In the first test another thread replaces the credentials of the process, and ast()
 * has to bring them to this one. In the second a debugger reads and writes the registers before a
 * call is begun again.
 */
#include "abi/errno.h"
#include "arch/mips/trap/trap.h"
#include "arch/mips/trap/userret.h"
#include "arch/velmora/process_machdep.h"
#include "kern/auth/cred.h"
#include "kern/process/proc.h"
#include "kern/test/ktest.h"
#include "kern/test/threads.h"
#include <initializer_list>

/* What a set-id call does, in a thread of the same process. */
static void change_credentials(void *fresh)
{
    kauth_cred *old = curlwp->l_proc->p_cred;

    proc_crmod_enter();
    proc_crmod_leave(static_cast<kauth_cred *>(fresh), old, false);
    kthread_exit(0);
}

KTEST(a_thread_has_the_credentials_of_its_process_before_user_mode)
{
    lwp *l = curlwp;
    kauth_cred *before = l->l_cred;
    kauth_cred *fresh = kauth_cred_dup(before);

    // The process swaps this one for `fresh` in the first round; the extra hold keeps it for the
    // second.
    kauth_cred_hold(before);
    for (kauth_cred *next : {fresh, before}) {
        kauth_cred *old = l->l_cred;
        test_threads().start(change_credentials, next);
        KCHECK(l->l_cred == old); /* a call that is under way keeps its identity */
        KREQUIRE(l->l_md.md_astpending);
        ast();
        KCHECK(l->l_cred == next && next == l->l_proc->p_cred);
    }
}

KTEST(a_debugger_does_not_change_which_call_begins_again)
{
    trapframe *tf = curlwp->l_md.md_utf;
    const trapframe before = *tf;
    reg regs;

    tf->tf_regs[TF_ZERO] = 3; /* as the way in leaves it */
    tf->tf_regs[TF_V0] = 0;
    tf->tf_regs[TF_SR] = 0xff13;
    KCHECK_EQ(process_read_regs(curlwp, &regs), 0);
    regs.r_regs[TF_A0] = 17;
    // The debugger asks for a status of 0, but the frame must keep 0xff13.
    regs.r_regs[TF_SR] = 0;
    KCHECK_EQ(process_write_regs(curlwp, &regs), 0);
    KCHECK_EQ(tf->tf_regs[TF_SR], 0xff13u);
    syscall_error(curlwp, ERESTART, 0x400000);
    KCHECK_EQ(tf->tf_regs[TF_V0], 3u);
    KCHECK_EQ(tf->tf_regs[TF_A0], 17u);
    KCHECK_EQ(tf->tf_regs[TF_PC], 0x400000u);
    *tf = before;
}
