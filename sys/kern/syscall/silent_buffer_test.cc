/* Who touches a program's page has nothing in hand that others need. */
#include "abi/event.h"
#include "abi/procinfo.h"
#include "abi/ps_strings.h"
#include "abi/swap.h"
#include "abi/wdog.h"
#include "dev/pty/ptm.h"
#include "dev/pty/pty.h"
#include "dev/sysmon/sysmon.h"
#include "io/descriptor/filedesc.h"
#include "io/event/queue.h"
#include "io/event/syscalls.h"
#include "kern/exec/exec.h"
#include "kern/exec/exec_image.h"
#include "kern/exec/syscalls.h"
#include "kern/sysctl/base.h"
#include "kern/sysctl/syscalls.h"
#include "kern/sysctl/tree.h"
#include "kern/test/silent_buffer.h"
#include "kern/thread/lwp.h"
#include "machine/copy.h"
#include "uvm/mman/mmap.h"
#include "uvm/swap/syscalls.h"
#include "vfs/calls/syscalls.h"
#include "vfs/mount/fstrans.h"
#include "vfs/mount/mount.h"
#include "vfs/name/namei.h"
#include "vfs/vnode/vnode.h"

/* Something that lies in the program's own memory. */
template <class T>
static user_ptr<T> own(const T &value)
{
    // Nothing here unmaps the memory again; it lasts as long as the address space, so a call may
    // still use it after own() has returned.
    vaddr_t address = 0;
    KCHECK_EQ(uvm_mmap_anon(curproc(), &address, sizeof(T)), 0);
    KCHECK_EQ(copyout(value, user_ptr<T>(address)), 0);
    return user_ptr<T>(address);
}

static bool can_be_had(krwlock *lock)
{
    // Asking for it as a writer fails while anybody else holds the lock, readers included, and
    // does not sleep. The lock is given back at once, so the question leaves nothing behind.
    const bool is_free = rw_tryenter(lock, RW_WRITER);
    if (is_free)
        rw_exit(lock);
    return is_free;
}

// `numbers` has to stay the first member: ask_sysctl() copies the whole structure out and passes
// its address as that of the name. `length` says how many of the six count.
struct sysctl_path {
    int numbers[6];
    unsigned length;
};

// The silent buffer takes the place of the old value, which the kernel writes, or with `sets` that
// of the new one, which it reads. The other address is null, so only one direction is tried at a
// time.
static int ask_sysctl(const sysctl_path &path, std::uint32_t size, bool sets = false)
{
    const sys___sysctl_args args = {.name = own(path).as<const int>(),
                                    .namelen = path.length,
                                    .oldv = user_ptr<void>(sets ? 0 : SILENT_BUFFER),
                                    .oldlenp = own(size),
                                    .newv = user_ptr<void>(sets ? SILENT_BUFFER : 0),
                                    .newlen = sets ? size : 0};
    return sys___sysctl(curlwp, &args, nullptr);
}

static constexpr sysctl_path most_processes_path = {{CTL_KERN, 6}, 2};

enum { EVERY_FILE_ONCE = 1, EVERY_DESCRIPTOR = 2 };

static constexpr sysctl_path files_path(int what)
{
    return {{CTL_KERN, 77, what, 0, 8, 100}, 6};
}

/* The caller has one itself. */
static int list_files(int what)
{
    register_t fd;
    KCHECK_EQ(kqueue1(curlwp, 0, &fd), 0);
    return ask_sysctl(files_path(what), PAGE_SIZE);
}

static bool files_can_be_listed()
{
    // With a null buffer this asks for the size alone: the same listing runs, but has no page of a
    // program to write to.
    const sysctl_path path = files_path(EVERY_FILE_ONCE);
    std::size_t size = 0;
    return old_sysctl(path.numbers, path.length, nullptr, &size, nullptr, 0, nullptr) == 0;
}

static bool processes_can_end()
{
    // The lock keeps the list steady during the walk. Markers are placeholders left by others who
    // walk the list, not processes, so their locks say nothing. One process whose lock is held is
    // enough for a no.
    mutex_guard guard(proc_lock);
    for (proc &p : allproc)
        if (!(p.p_flag & PK_MARKER) && !can_be_had(&p.p_reflock))
            return false;
    return true;
}

static bool swap_can_be_listed()
{
    // Room for no entries at all, so the null address is never written to.
    const sys_swapctl_args args = {SWAPCTL_STATS, nullptr, 0};
    register_t count;
    return sys_swapctl(curlwp, &args, &count) == 0;
}

static int list_mappings_of_parent()
{
    return ask_sysctl({{CTL_VM, 16, 1, curproc()->p_pptr->p_pid, 8}, 5}, PAGE_SIZE);
}

// A count of 1 means that nobody but the process itself refers to its address space. Whoever lists
// its mappings and keeps a reference meanwhile would raise the count.
static bool own_memory_can_be_given_back()
{
    return curproc()->p_vmspace->vm_refcnt == 1;
}

/* There are more than the buffer has room for. */
static int list_vnodes()
{
    const int error = ask_sysctl({{CTL_KERN, 13}, 2}, PAGE_SIZE);
    return error == ENOMEM ? 0 : error;
}

static int list_mounts()
{
    const sys___getvfsstat90_args args = {user_ptr<statvfs>(SILENT_BUFFER), sizeof(statvfs),
                                          MNT_WAIT};
    register_t count;
    return sys___getvfsstat90(curlwp, &args, &count);
}

static bool root_can_be_suspended()
{
    mount *root = rootvnode->v_mount;
    // A suspension that succeeds has to be undone at once, or the root file system would stay
    // suspended for everybody.
    const bool is_free = vfs_suspend(root, 1) == 0;
    if (is_free)
        vfs_resume(root);
    return is_free;
}

// The case passes the silent buffer for the names, and its check passes 0, so that the check asks
// the same driver without touching that page.
static int list_watchdogs(std::uint32_t names)
{
    wdog_conf list = {names, 1};
    return cdev_ioctl(makedev(74, SYSMON_MINOR_WDOG), WDOGIOC_GWDOGS, &list, FREAD, curlwp);
}

static int name_filter()
{
    kfilter_mapping mapping = {SILENT_BUFFER, 100, 0};
    register_t fd;
    KCHECK_EQ(kqueue1(curlwp, 0, &fd), 0);
    // The file's operation is called directly, so `mapping` itself may lie in kernel memory and
    // only the name goes to the program's page. fd_putfile() returns what fd_getfile() took,
    // whether or not the request failed.
    file *fp = fd_getfile(unsigned(fd));
    const int error = fp->f_ops->fo_ioctl(fp, KFILTER_BYFILTER, &mapping);
    fd_putfile(unsigned(fd));
    return error;
}

static int start_program()
{
    struct text {
        char characters[16];
    };
    const auto path = own(text{"/bin/exec"}).as<const char>();
    const auto argument = own(text{"nothing"}).as<const char>();
    struct vector {
        user_ptr<const char> strings[3];
    };
    // Only the first string is the silent buffer. The path, the vector and the second string are
    // in ordinary memory, so nothing else holds up the collecting of arguments.
    const auto argv = own(vector{{user_ptr<const char>(SILENT_BUFFER), argument, nullptr}});
    const sys_execve_args args = {path, argv.as<const user_ptr<const char>>(), nullptr};
    return sys_execve(curlwp, &args, nullptr);
}

// These are at file scope because the functions given to check_silent_buffer() capture nothing and
// so cannot bring along variables of the test.
static constinit vnode *terminal = nullptr;
static constinit pid_t revoker = 0;

// One byte is written straight to the vnode, from the silent buffer in the address space that
// `uio` names. Only ERESTART counts as success: any other result, even 0, means that the write did
// not end because of the revocation.
static int write_to_terminal()
{
    iovec piece = {user_ptr<void>(SILENT_BUFFER), 1};
    uio uio = {.uio_iov = &piece,
               .uio_iovcnt = 1,
               .uio_resid = 1,
               .uio_rw = UIO_WRITE,
               .uio_vmspace = curproc()->p_vmspace};
    vn_lock(terminal, LK_EXCLUSIVE | LK_RETRY);
    const int error = VOP_WRITE(terminal, &uio, 0, curlwp->l_cred);
    VOP_UNLOCK(terminal);
    return error == ERESTART ? 0 : EIO; /* it has been closed */
}

/* All at once, but for those of who is just starting one. */
static bool programs_can_start()
{
    // All areas are collected before the first is returned. Taking and returning them one by one
    // would succeed with a single free area and prove nothing about the others.
    char *areas[maxexec];
    uidinfo *user;
    for (char *&area : areas)
        KCHECK_EQ(exec_get_arguments(curlwp, &area, &user), 0);
    for (char *area : areas)
        exec_put_arguments(area, user);
    return true;
}

// Each call meets the silent buffer on its way, and its partner tells whether something the call
// works with can be had by others meanwhile. A new row needs a partner that does not touch the
// silent buffer itself.
static constexpr struct {
    int (*call)();
    bool (*others_go_on)();
} cases[] = {
    {[] { return ask_sysctl(most_processes_path, sizeof(int)); },
     [] { return can_be_had(&sysctl_treelock); }},
    {[] { return ask_sysctl(most_processes_path, sizeof(int), true); },
     [] { return can_be_had(&sysctl_treelock); }},
    {[] { return list_files(EVERY_DESCRIPTOR); }, processes_can_end},
    {list_mappings_of_parent, own_memory_can_be_given_back},
    {list_mounts, root_can_be_suspended},
    {list_vnodes, root_can_be_suspended},
    {[] { return list_files(EVERY_FILE_ONCE); }, files_can_be_listed},
    {[] {
         const sys_swapctl_args args = {SWAPCTL_GETDUMPDEV, user_ptr<void>(SILENT_BUFFER), 0};
         return sys_swapctl(curlwp, &args, nullptr);
     },
     swap_can_be_listed},
    {[] { return list_watchdogs(SILENT_BUFFER); }, [] { return list_watchdogs(0) == 0; }},
    {name_filter, [] { return can_be_had(&kqueue_filter_lock); }},
    {start_program, programs_can_start},
};

/* Its argument begins at the end of the first page. */
static void load_program()
{
    constexpr vm_prot_t rw = VM_PROT_READ | VM_PROT_WRITE;
    constexpr vaddr_t start = 0x10000000, vector = start + sizeof(ps_strings);
    // Two bytes are stored here, the last of the first page and the first of the second. With
    // pages of 4096 bytes these are 0x10000fff and 0x10001000. The byte behind them is zero, as
    // fresh memory is, and ends the string.
    constexpr vaddr_t argument = start + PAGE_SIZE - 1;
    vaddr_t address = start;

    KCHECK_EQ(uvm_map(&curproc()->p_vmspace->vm_map_, &address, 2 * PAGE_SIZE, nullptr, 0, 0,
                      UVM_MAPFLAG(rw, rw, UVM_INHERIT_COPY, UVM_ADVICE_NORMAL,
                                  UVM_FLAG_FIXED | UVM_FLAG_COW)),
              0);
    // One argument, whose address is stored directly behind this structure, at `vector`.
    KCHECK_EQ(copyout(ps_strings{vector, 1, 0, 0}, user_ptr<ps_strings>(start)), 0);
    KCHECK_EQ(copyout(argument, user_ptr<vaddr_t>(vector)), 0);
    KCHECK_EQ(copyout(std::uint16_t{0x6162}, user_ptr<std::uint16_t>(argument)), 0);
    curproc()->p_psstrp = start;
}

// The call reads its parent's arguments while the check gives the process a new address space with
// the same layout at the same addresses. A reader that simply went on would thus find a believable
// string of the next program, so nothing but EBUSY passes.
KTEST(who_asks_for_arguments_sees_nothing_of_the_next_program)
{
    run_process([] {
        load_program();
        check_silent_buffer(
            [] {
                const int pid = curproc()->p_pptr->p_pid;
                const int error =
                    ask_sysctl({{CTL_KERN, KERN_PROC_ARGS, pid, KERN_PROC_ARGV}, 4}, PAGE_SIZE);
                return error == EBUSY ? 0 : EIO;
            },
            [] {
                uvmspace_exec(curlwp, PAGE_SIZE, VM_MAXUSER_ADDRESS, true);
                load_program();
                return true;
            });
    });
}

KTEST(nobody_waits_for_a_programs_pages_with_what_others_need)
{
    run_process([] {
        const int most_processes = maxproc;
        bool was_set = false;
        own(most_processes); /* for this process to have a mapping */
        for (const auto &[call, others_go_on] : cases) {
            check_silent_buffer(call, others_go_on);
            // One of the cases stores into `maxproc`. The old value is put back after each case,
            // and `was_set` remembers whether there was a difference; without that, a setting call
            // that never stored anything would go unnoticed.
            was_set |= std::exchange(maxproc, most_processes) != most_processes;
        }
        KCHECK(was_set);
    });
}

/* Nobody gets to the file that the page belongs to while its file system is suspended. */
KTEST(no_file_system_is_suspended_until_a_revoked_terminal_is_left)
{
    run_process([] {
        const dev_t master = pty_makedev('p', 0);
        constexpr int flags = FREAD | FWRITE | FNONBLOCK;
        KREQUIRE(namei_simple_kernel("/dev/ttyp0", NSM_FOLLOW_NOEMULROOT, &terminal) == 0);
        KREQUIRE(cdev_open(master, flags, 0, curlwp) == 0);
        vn_lock(terminal, LK_EXCLUSIVE | LK_RETRY);
        KCHECK_EQ(VOP_OPEN(terminal, flags, curlwp->l_cred), 0);
        VOP_UNLOCK(terminal);
        check_silent_buffer(write_to_terminal, [] {
            // The revocation runs in a process of its own, since it may have to wait for the
            // writer to leave the terminal, and the check must go on to its questions.
            revoker = start_process([](void *) {
                KCHECK_EQ(VOP_REVOKE(terminal, REVOKEALL), 0);
                end_process(0);
            });
            // Two ticks for the revoker to get as far as it can. Then the terminal must count as
            // revoked, and the root must still allow a suspension.
            kpause("test", false, 2, nullptr);
            return vn_is_revoked(terminal) && root_can_be_suspended();
        });
        // The revoker uses `terminal`, so its end is awaited before the reference is dropped.
        KCHECK_EQ(wait_for(P_PID, revoker).status, 0);
        vrele(terminal);
        KCHECK_EQ(cdev_close(master, flags, 0, curlwp), 0);
    });
}
