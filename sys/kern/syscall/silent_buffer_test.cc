/*
 * Programs whose buffers are files of a server that does not answer: whatever they ask for,
 * everybody else goes on.
 */
#include "abi/event.h"
#include "abi/swap.h"
#include "abi/wdog.h"
#include "dev/sysmon/sysmon.h"
#include "io/descriptor/filedesc.h"
#include "io/event/queue.h"
#include "io/event/syscalls.h"
#include "kern/exec/exec.h"
#include "kern/exec/exec_image.h"
#include "kern/exec/syscalls.h"
#include "kern/sched/switch.h"
#include "kern/sysctl/base.h"
#include "kern/sysctl/syscalls.h"
#include "kern/sysctl/tree.h"
#include "kern/test/model_file.h"
#include "kern/test/processes.h"
#include "kern/thread/lwp.h"
#include "machine/copy.h"
#include "uvm/map/map.h"
#include "uvm/mman/mmap.h"
#include "uvm/swap/device.h"
#include "uvm/swap/syscalls.h"

static constexpr vaddr_t BUFFER = 4 * PAGE_SIZE;

/* Something that lies in the program's own memory. */
template <class T>
static user_ptr<T> own(const T &value)
{
    vaddr_t address = 0;
    KCHECK_EQ(uvm_mmap_anon(curproc(), &address, sizeof(T)), 0);
    KCHECK_EQ(copyout(value, user_ptr<T>(address)), 0);
    return user_ptr<T>(address);
}

static bool can_be_had(krwlock *lock)
{
    const bool is_free = rw_tryenter(lock, RW_WRITER);
    if (is_free)
        rw_exit(lock);
    return is_free;
}

static int ask_sysctl(bool sets)
{
    struct path {
        int numbers[2];
    };
    constexpr int KERN_MAXPROC = 6;
    const sys___sysctl_args args = {.name = own(path{CTL_KERN, KERN_MAXPROC}).as<const int>(),
                                    .namelen = 2,
                                    .oldv = user_ptr<void>(sets ? 0 : BUFFER),
                                    .oldlenp = own(std::uint32_t{sizeof(int)}),
                                    .newv = user_ptr<void>(sets ? BUFFER : 0),
                                    .newlen = sets ? std::uint32_t{sizeof(int)} : 0};
    return sys___sysctl(curlwp, &args, nullptr);
}

static int list_watchdogs(std::uint32_t names)
{
    wdog_conf list = {names, 1};
    return cdev_ioctl(makedev(74, SYSMON_MINOR_WDOG), WDOGIOC_GWDOGS, &list, FREAD, curlwp);
}

static int name_filter()
{
    kfilter_mapping mapping = {BUFFER, 100, 0};
    register_t fd;
    KCHECK_EQ(kqueue1(curlwp, 0, &fd), 0);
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
    const auto argv = own(vector{{user_ptr<const char>(BUFFER), argument, nullptr}});
    const sys_execve_args args = {path, argv.as<const user_ptr<const char>>(), nullptr};
    return sys_execve(curlwp, &args, nullptr);
}

/* All at once, but for those of who is just starting one. */
static bool programs_can_start()
{
    char *areas[maxexec];
    uidinfo *user;
    for (char *&area : areas)
        KCHECK_EQ(exec_get_arguments(curlwp, &area, &user), 0);
    for (char *area : areas)
        exec_put_arguments(area, user);
    return true;
}

static constexpr struct {
    int (*call)();
    bool (*others_go_on)();
} cases[] = {
    {[] { return ask_sysctl(false); }, [] { return can_be_had(&sysctl_treelock); }},
    {[] { return ask_sysctl(true); }, [] { return can_be_had(&sysctl_treelock); }},
    {[] {
         const sys_swapctl_args args = {SWAPCTL_GETDUMPDEV, user_ptr<void>(BUFFER), 0};
         return sys_swapctl(curlwp, &args, nullptr);
     },
     [] { return can_be_had(&swap_syscall_lock); }},
    {[] { return list_watchdogs(BUFFER); }, [] { return list_watchdogs(0) == 0; }},
    {name_filter, [] { return can_be_had(&kqueue_filter_lock); }},
    {start_program, programs_can_start},
};

/* Returns into the new program, if there is one. */
static void make_call(void *which)
{
    const auto &[number, object] = *static_cast<std::pair<int, uvm_object *> *>(which);
    constexpr vm_prot_t rw = VM_PROT_READ | VM_PROT_WRITE;
    vaddr_t buffer = BUFFER;
    KREQUIRE(uvm_map(&curproc()->p_vmspace->vm_map_, &buffer, PAGE_SIZE, object, 0, 0,
                     UVM_MAPFLAG(rw, rw, UVM_INHERIT_SHARE, UVM_ADVICE_NORMAL, UVM_FLAG_FIXED)) ==
             0);
    const int error = cases[number].call();
    if (error == EJUSTRETURN)
        return;
    KCHECK_EQ(error, 0);
    end_process(0);
}

KTEST(nobody_waits_for_a_programs_pages_with_what_others_need)
{
    run_process([] {
        const int most_processes = maxproc;
        bool was_set = false;
        for (int i = 0; i < int(std::size(cases)); i++) {
            model_file file(1);
            file.silent = true;
            std::pair which(i, file.reference());
            const pid_t pid = start_process(make_call, &which);
            while (file.gets == 0)
                kpause("test", false, 1, nullptr);
            KCHECK(cases[i].others_go_on());
            file.silent = false;
            KCHECK_EQ(wait_for(P_PID, pid).status, 0);
            was_set |= std::exchange(maxproc, most_processes) != most_processes;
        }
        KCHECK(was_set);
    });
}
