/*
 * Two tests, run in processes of their own, that a lookup asleep on a locked folder holds nothing
 * that others need. Both lock a folder's vnode, start a process that shares their descriptors and
 * must pass that folder, and wait until it sleeps. Then they do what must not be held up: the
 * first has the starting descriptor closed, the second changes the working directory and root that
 * both processes share. Only after that is the folder unlocked and the exit status compared. The
 * paths for the system calls lie in a page mapped at NAMES.
 */
#include "vfs/calls/directory.h"

#include "abi/errno.h"
#include "abi/socket.h"
#include "io/mbuf/mbuf.h"
#include "io/socket/local/rights.h"
#include "io/socket/sockbuf.h"
#include "kern/exec/exec_image.h"
#include "kern/process/life/pidtable.h"
#include "kern/test/open_files.h"
#include "kern/test/processes.h"
#include "kern/test/threads.h"
#include "kern/thread/lwp.h"
#include "machine/copy.h"
#include "uvm/map/map.h"
#include "vfs/calls/statvfs_buffer.h"
#include "vfs/calls/syscalls.h"
#include "vfs/name/cwd.h"
#include "vfs/name/namecache.h"

/* Each call looks for another name: absence is remembered, too. */
static constexpr vaddr_t NAMES = 0x10000000;
// Relative on purpose: for a path that begins with a slash, start_directory would not use the
// descriptor at all. The fixed width makes the address of a name a multiplication: number 2,
// "tmp/c", is at NAMES + 16.
static constexpr char names[][8] = {"tmp/a", "tmp/b", "tmp/c", "tmp/d", "tmp/e"};
static constexpr int CALLS = sizeof(names) / sizeof(names[0]);

static constinit int root_fd = -1;
// Set by the closing process and polled by the test, so each poll has to read it anew.
static constinit volatile bool closed = false;

// Makes one of the calls from root_fd; its error becomes the exit status of the process. None of
// the names exists, so ENOENT shows that the lookup went through to its end.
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

// Maps one page at exactly NAMES, since the callers compute addresses from it, and copies the
// strings there. They must fit in that page. A process forked later inherits a copy at the same
// address.
static void give_names(const void *from, std::size_t size)
{
    constexpr vm_prot_t rw = VM_PROT_READ | VM_PROT_WRITE;
    vaddr_t address = NAMES;
    KREQUIRE(uvm_map(&curproc()->p_vmspace->vm_map_, &address, PAGE_SIZE, nullptr, 0, 0,
                     UVM_MAPFLAG(rw, rw, UVM_INHERIT_COPY, UVM_ADVICE_NORMAL,
                                 UVM_FLAG_FIXED | UVM_FLAG_COW)) == 0);
    KREQUIRE(copyout(from, user_ptr<void>(NAMES), size) == 0);
}

// proc_lock is held from finding the process until its first thread has been looked at, so that
// neither goes away in between.
static bool sleeps(pid_t pid)
{
    const mutex_guard guard(proc_lock);
    return proc_find_raw(pid)->p_lwps.first()->l_stat == LSSLEEP;
}

static void close_while_others_look()
{
    vnode *folder;
    give_names(names, sizeof(names));
    KREQUIRE(namei_simple_kernel("/tmp", NSM_FOLLOW_NOEMULROOT, &folder) == 0);

    for (int i = 0; i < CALLS; i++) {
        // A new descriptor in each round, as the round before had its own closed.
        const path_guard root(pathbuf_create("/"));
        KREQUIRE(do_open(curlwp, nullptr, root, O_RDONLY, 0, &root_fd) == 0);
        closed = false;
        // Locked before the other process starts; otherwise its lookup could get past /tmp and end
        // before anything was tested.
        vn_lock(folder, LK_EXCLUSIVE | LK_RETRY);
        // The address of i can be handed over because this round waits for the process before i
        // changes. Sharing the files makes root_fd the same descriptor in all three processes.
        const pid_t looking =
            start_process([](void *which) { end_process(look(*static_cast<int *>(which))); }, &i,
                          FORK_SHAREFILES);
        KCHECK(wait_until([=] { return sleeps(looking); }));
        // The close has a process of its own: if it did have to wait, the test could still report
        // that and unlock the folder.
        const pid_t closing = start_process(
            [](void *) {
                KCHECK_EQ(close_fd(root_fd), 0);
                closed = true;
                end_process(0);
            },
            nullptr, FORK_SHAREFILES);
        // Checked while /tmp is still locked, so the close has ended with the lookup still under
        // way.
        KCHECK(wait_until([] { return closed; }));
        VOP_UNLOCK(folder);
        // An exit status is in the second byte of what wait gives: ENOENT, 2, comes back as 512.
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

// Indexes for paths, places and fds alike, so the order of the three must agree with this one.
enum place { TOP, DEV, TMP, WAY, DEEP };
static constexpr char paths[][16] = {"/", "/dev", "/tmp", "/tmp/way", "/tmp/way/deep"};
static constinit vnode *places[5] = {};
static constinit register_t fds[5] = {};

// Passes the descriptor to the process itself: internalizing turns its number in the message into
// a reference to the file, externalizing turns that into a descriptor again.
static int receive_folder()
{
    mbuf *m = sbcreatecontrol(&fds[DEEP], sizeof(fds[DEEP]), SCM_RIGHTS, SOL_SOCKET);
    KCHECK_EQ(unp_internalize(m), 0);
    const int error = unp_externalize(m, curlwp, 0);
    m_freem(m);
    return error;
}

/* Calls that look for the way up from the deep folder. */
static constexpr struct {
    int (*call)();
    place root;
    int error;
    place end; /* if another thread goes to the top meanwhile, and makes /dev the root */
} ways_up[] = {
    {[] {
         const sys___getcwd_args args = {user_ptr<char>(NAMES), 64};
         register_t length = 0;
         const int error = sys___getcwd(curlwp, &args, &length);
         // Ten, with the final null: the path is counted from /tmp, the root when the call began,
         // although the root is /dev by the time it ends.
         KCHECK_EQ(length, int(sizeof("/way/deep")));
         return error;
     },
     TMP, 0, TOP},
    {[] {
         pathbuf *path;
         std::size_t offset;
         KCHECK_EQ(exec_makepathbuf(curlwp, "a", UIO_SYSSPACE, &path, &offset), 0);
         KCHECK(strcmp(path->pb_path, "/way/deep/a") == 0);
         pathbuf_destroy(path);
         return 0;
     },
     TMP, 0, TOP},
    {[] {
         // Here the deep folder is itself the root, as this call looks for the way up from the
         // root and not from the working directory.
         const statvfs_buffer info;
         return do_vnode_statvfs(rootvnode, info, curlwp, MNT_NOWAIT);
     },
     DEEP, 0, TOP},
    {receive_folder, TMP, 0, TOP},
    {[] {
         // The deep folder is beneath /tmp but not beneath /dev, which is the root by the time the
         // way is found; hence EPERM, and the process stays at the top.
         const sys_fsync_args args = {fds[DEEP]};
         return sys_fchdir(curlwp, &args, nullptr);
     },
     TMP, EPERM, TOP},
    {[] {
         // The one call here that moves the process itself: it ends in /tmp, its new root,
         // although it was sent to the top meanwhile.
         const sys_fsync_args args = {fds[TMP]};
         return sys_fchroot(curlwp, &args, nullptr);
     },
     TMP, 0, TMP},
};

// Changes where this process is, and with it each process that shares its cwdinfo. A null root
// means none of its own.
static void go_to(vnode *directory, vnode *root)
{
    cwdinfo *cwdi = curproc()->p_cwdi;
    vref(directory);
    if (root)
        vref(root);
    {
        // Tried, not waited for: if a sleeping lookup held this lock, the test fails here at once
        // and does not hang.
        KREQUIRE(rw_tryenter(&cwdi->cwdi_lock, RW_WRITER));
        std::swap(cwdi->cwdi_cdir, directory);
        std::swap(cwdi->cwdi_rdir, root);
        rw_exit(&cwdi->cwdi_lock);
    }
    // After the swap these are the old directory and root. They are released with the lock given
    // back, since a last release can take long.
    vrele(directory);
    if (root)
        vrele(root);
}

static void look_for_ways_up()
{
    give_names(paths, sizeof(paths));
    const auto name = [](place which) {
        return user_ptr<const char>(NAMES + which * sizeof(paths[0]));
    };
    for (const place made : {WAY, DEEP}) {
        const sys_mkdir_args args = {name(made), 0755};
        KREQUIRE(sys_mkdir(curlwp, &args, nullptr) == 0);
    }
    for (const place p : {TOP, DEV, TMP, WAY, DEEP}) {
        KREQUIRE(namei_simple_kernel(paths[p], NSM_FOLLOW_NOEMULROOT, &places[p]) == 0);
        const sys_open_args args = {name(p), O_RDONLY};
        KREQUIRE(sys_open(curlwp, &args, &fds[p]) == 0);
    }

    for (const auto &way : ways_up) {
        go_to(places[DEEP], places[way.root]);
        // A remembered parent could lead past the folder without its lock, and the call would
        // never sleep.
        cache_purge1(places[WAY], nullptr, 0, PURGE_PARENTS);
        vn_lock(places[WAY], LK_EXCLUSIVE | LK_RETRY);
        // Sharing the cwdinfo is what lets go_to, called here, move the process that sleeps in its
        // call.
        const pid_t pid =
            start_process([](void *call) { end_process(reinterpret_cast<int (*)()>(call)()); },
                          reinterpret_cast<void *>(way.call), FORK_SHAREFILES | FORK_SHARECWD);
        KCHECK(wait_until([=] { return sleeps(pid); }));
        go_to(places[TOP], places[DEV]);
        VOP_UNLOCK(places[WAY]);
        KCHECK_EQ(wait_for(P_PID, pid).status, way.error << 8);
        KCHECK_EQ(read_unlocked(curproc()->p_cwdi->cwdi_cdir), places[way.end]);
    }

    // Back to no root of its own, so that the absolute names below lead from the top again. The
    // deep folder goes first, as a folder must be empty to be removed.
    go_to(places[TOP], nullptr);
    for (const place made : {DEEP, WAY}) {
        const sys_unlink_args args = {name(made)};
        KCHECK_EQ(sys_rmdir(curlwp, &args, nullptr), 0);
    }
    for (vnode *vp : places)
        vrele(vp);
}

/* A folder on the way may be that of a silent server, and others need to know where one is. */
KTEST(a_process_can_go_elsewhere_while_the_way_up_is_looked_for)
{
    run_process(look_for_ways_up);
}
