#include "vfs/calls/directory.h"

#include "abi/errno.h"
#include "kern/process/life/pidtable.h"
#include "kern/test/open_files.h"
#include "kern/test/processes.h"
#include "kern/test/threads.h"
#include "kern/thread/lwp.h"
#include "machine/copy.h"
#include "uvm/map/map.h"
#include "vfs/calls/syscalls.h"

/* Each call looks for another name: absence is remembered, too. */
static constexpr vaddr_t NAMES = 0x10000000;
static constexpr char names[][8] = {"tmp/a", "tmp/b", "tmp/c", "tmp/d", "tmp/e"};
static constexpr int CALLS = sizeof(names) / sizeof(names[0]);

static constinit int root_fd = -1;
static constinit volatile bool closed = false;

static int look(int which)
{
    const user_ptr<const char> path(NAMES + which * sizeof(names[0]));
    register_t result;
    const sys_openat_args open = {root_fd, path, O_RDONLY, 0};
    const sys_fstatat_args stat = {root_fd, path, nullptr, 0};
    const sys_fchmodat_args change = {root_fd, path, 0644, 0};
    const sys_unlinkat_args unlink = {root_fd, path, 0};
    const sys_renameat_args rename = {root_fd, path, root_fd, path};
    switch (which) {
    case 0:
        return sys_openat(curlwp, &open, &result);
    case 1:
        return sys_fstatat(curlwp, &stat, nullptr);
    case 2:
        return sys_fchmodat(curlwp, &change, nullptr);
    case 3:
        return sys_unlinkat(curlwp, &unlink, nullptr);
    default:
        return sys_renameat(curlwp, &rename, nullptr);
    }
}

static bool sleeps(pid_t pid)
{
    const mutex_guard guard(proc_lock);
    return proc_find_raw(pid)->p_lwps.first()->l_stat == LSSLEEP;
}

static void close_while_others_look()
{
    constexpr vm_prot_t rw = VM_PROT_READ | VM_PROT_WRITE;
    vaddr_t address = NAMES;
    vnode *folder;
    KREQUIRE(uvm_map(&curproc()->p_vmspace->vm_map_, &address, PAGE_SIZE, nullptr, 0, 0,
                     UVM_MAPFLAG(rw, rw, UVM_INHERIT_COPY, UVM_ADVICE_NORMAL,
                                 UVM_FLAG_FIXED | UVM_FLAG_COW)) == 0);
    KREQUIRE(copyout(names, user_ptr<void>(NAMES), sizeof(names)) == 0);
    KREQUIRE(namei_simple_kernel("/tmp", NSM_FOLLOW_NOEMULROOT, &folder) == 0);

    for (int i = 0; i < CALLS; i++) {
        const path_guard root(pathbuf_create("/"));
        KREQUIRE(do_open(curlwp, nullptr, root, O_RDONLY, 0, &root_fd) == 0);
        closed = false;
        vn_lock(folder, LK_EXCLUSIVE | LK_RETRY);
        const pid_t looking =
            start_process([](void *which) { end_process(look(*static_cast<int *>(which))); }, &i,
                          FORK_SHAREFILES);
        KCHECK(wait_until([=] { return sleeps(looking); }));
        const pid_t closing = start_process(
            [](void *) {
                KCHECK_EQ(close_fd(root_fd), 0);
                closed = true;
                end_process(0);
            },
            nullptr, FORK_SHAREFILES);
        KCHECK(wait_until([] { return closed; }));
        VOP_UNLOCK(folder);
        KCHECK_EQ(wait_for(P_PID, looking).status, ENOENT << 8);
        KCHECK_EQ(wait_for(P_PID, closing).status, 0);
    }
    vrele(folder);
}

/* The folder may be that of a server which is silent, and no signal ends a close. */
KTEST(a_directory_can_be_closed_while_names_are_looked_up_from_it)
{
    run_process(close_while_others_look);
}
