/* Programs that several want to start at once, and the list of program formats. */
#include "abi/errno.h"
#include "kern/auth/cred.h"
#include "kern/exec/exec.h"
#include "kern/exec/exec_image.h"
#include "kern/exec/syscalls.h"
#include "kern/process/life/emul.h"
#include "kern/process/syscalls.h"
#include "kern/sched/switch.h"
#include "kern/test/processes.h"
#include "kern/test/threads.h"
#include "kern/thread/life.h"
#include "kern/thread/lwp.h"
#include "machine/copy.h"
#include "uvm/glue.h"
#include "uvm/map/map.h"
#include <utility>

/* What the threads find in their memory. */
struct request {
    // The path comes first, so its address is that of the whole request, and argv below holds the
    // path, the argument and the null that ends them.
    char path[16];
    char argument[16];
    vaddr_t argv[3];
};

static constexpr vaddr_t REQUEST = 0x10000000;
static constexpr int ENDS = 3;

/* One of them gets the program, and the others end; or somebody ends the process first. */
static void race(void *)
{
    // With a null envp no environment is copied, so the request needs no array for it.
    const sys_execve_args arguments{
        user_ptr<const char>(REQUEST),
        user_ptr<const user_ptr<const char>>(REQUEST + offsetof(request, argv)), nullptr};
    // Choices 0 to 2 wait one to three ticks before their exec, 3 to 6 start it at once, and 7
    // ends the whole process.
    const unsigned choice = ktest_random() % 8;

    if (choice < 3)
        kpause("race", false, choice + 1, nullptr);
    if (choice == 7) {
        constexpr sys_exit_args status = {ENDS};
        sys_exit(curlwp, &status, nullptr);
    }
    // The winner leaves the loop with EJUSTRETURN. A loser gets an error instead, and
    // lwp_userret() is where a thread that was told to end does so.
    while (sys_execve(curlwp, &arguments, nullptr) != EJUSTRETURN)
        lwp_userret(curlwp);
}

static void start_race(void *)
{
    // The third pointer is not given and is therefore zero, which ends the array.
    constexpr request wanted = {
        "/bin/exec", "nothing", {REQUEST, REQUEST + offsetof(request, argument)}};
    constexpr vm_prot_t rw = VM_PROT_READ | VM_PROT_WRITE;
    vaddr_t address = REQUEST;

    // The pointers in the request are absolute addresses, so the page must lie exactly at REQUEST.
    KCHECK_EQ(uvm_map(&curproc()->p_vmspace->vm_map_, &address, PAGE_SIZE, nullptr, 0, 0,
                      UVM_MAPFLAG(rw, rw, UVM_INHERIT_COPY, UVM_ADVICE_NORMAL,
                                  UVM_FLAG_FIXED | UVM_FLAG_COW)),
              0);
    KCHECK_EQ(copyout(wanted, user_ptr<request>(REQUEST)), 0);
    // Four new threads and this one make five rivals. The request is written before the first of
    // them starts, as they read it without a lock.
    for (int i = 0; i < 4; i++) {
        lwp *l;
        KCHECK_EQ(lwp_create(curlwp, curproc(),
                             {.entry = {.function = race}, .uarea = uvm_uarea_alloc()}, &l),
                  0);
        lwp_start(l, 0);
    }
    race(nullptr);
}

KTEST(threads_of_a_process_exec_at_once)
{
    run_process([] {
        int ran = 0, ended = 0;
        for (int i = 0; i < 50; i++) {
            const waited end = wait_for(P_PID, start_process(start_race));
            KCHECK_EQ(end.error, 0);
            // An exit with 3 is reported as 3 << 8, which is 768. A death by signal, as after an
            // exec that failed too late to go back, counts as neither and breaks the sum below.
            ran += end.status == 0;
            ended += end.status == ENDS << 8;
        }
        KCHECK_EQ(ran + ended, 50);
        // Both bounds are loose because the outcome is random: with even choices, at least one of
        // five threads picks 7 in about 49 of 100 processes, and an exec may still be faster.
        KCHECK(ran > 5 && ended > 5);
    });
}

KTEST(formats_are_asked_in_order_of_their_priority)
{
    static constexpr auto refuse = [](lwp *, exec_image *) -> int { return ENOEXEC; };
    // They are listed against the order of their priorities, so the result must come from the
    // sorting.
    static constexpr execsw formats[] = {
        {.es_hdrsz = 2000, .es_makecmds = refuse, .es_prio = EXECSW_PRIO_LAST},
        {.es_hdrsz = 10,
         .es_makecmds = refuse,
         .es_emul = &emul_quarix,
         .es_prio = EXECSW_PRIO_ANY},
    };
    const std::size_t header = exec_maxhdrsz;

    // A format with the same functions and emulation as a registered one is refused before
    // anything is added.
    KCHECK_EQ(exec_add(&exec_elf32_execsw, 1), EEXIST);
    KREQUIRE(exec_add(formats, 2) == 0);
    // Among equal priorities the older format comes first, so the new one with EXECSW_PRIO_ANY
    // stands behind those that were there.
    const execsw *const wanted[] = {&exec_elf32_execsw, &exec_script_execsw, &formats[1],
                                    &formats[0], nullptr};
    for (int i = 0; i < 5; i++)
        KCHECK(exec_formats[i] == wanted[i]);
    KCHECK_EQ(exec_maxhdrsz, 2000);

    // The format now looks as if this process had been started by it, which exec_remove() finds by
    // comparing addresses.
    const execsw *before = std::exchange(curproc()->p_execsw, &formats[1]);
    KCHECK_EQ(exec_remove(formats, 2), EBUSY);
    curproc()->p_execsw = before;
    KCHECK_EQ(exec_remove(formats, 2), 0);
    KCHECK(!exec_formats[2]);
    KCHECK_EQ(exec_maxhdrsz, header);
}

/* Programs that users start may fill all places but the last ones. */
KTEST(the_superuser_can_always_start_a_program)
{
    static volatile bool got;
    got = false;
    char *taken[maxexec - 1];
    uidinfo *superuser;
    // Afterwards only two areas are left, and users other than the superuser must wait.
    for (int i = 0; i < maxexec - 2; i++)
        KCHECK_EQ(exec_get_arguments(curlwp, &taken[i], &superuser), 0);
    test_threads threads;
    threads.start(
        [](void *) {
            kauth_cred *own = curlwp->l_cred, *user = kauth_cred_alloc();
            // Whether a thread is the superuser is decided by the effective id, so changing that
            // one is enough.
            kauth_cred_seteuid(user, 7);
            curlwp->l_cred = user;
            char *strings;
            uidinfo *real_user;
            KCHECK_EQ(exec_get_arguments(curlwp, &strings, &real_user), 0);
            got = true;
            exec_put_arguments(strings, real_user);
            // The old credentials must be back before the others are freed, since the thread still
            // uses l_cred to its end.
            curlwp->l_cred = own;
            kauth_cred_free(user);
            kthread_exit(0);
        },
        nullptr);
    // This gives the thread time to reach its wait; got would otherwise be false for no good
    // reason.
    kpause("test", false, 2, nullptr);
    KCHECK(!got);
    KCHECK_EQ(exec_get_arguments(curlwp, &taken[maxexec - 2], &superuser), 0);
    // The waiting thread can go on after the second return at the earliest, when maxexec - 3 areas
    // are in use.
    for (char *strings : taken)
        exec_put_arguments(strings, superuser);
    threads.join();
}
