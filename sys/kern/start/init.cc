/*
 * Carries process 1 from its creation in the kernel to its first user program. It sleeps until the
 * boot thread releases it, maps one page at the top of the user stack, and then tries one program
 * after another. For each try it writes path and arguments into that page and calls execve as a
 * program would; success means returning to user mode. When the built-in paths are used up, it
 * sets HOWTO_ASKNAME and asks at the console.
 */
#include "kern/start/init.h"
#include "abi/errno.h"
#include "dev/switch/cons.h"
#include "kern/base/debugger.h"
#include "kern/base/printf.h"
#include "kern/base/system.h"
#include "kern/exec/syscalls.h"
#include "kern/process/proc.h"
#include "kern/sched/switch.h"
#include "kern/thread/head.h"
#include "lib/libkern/string.h"
#include "machine/copy.h"
#include "uvm/map/map.h"
#include "vfs/name/namei.h"
#include "vfs/vnode/vnode.h"

// The null at the end is how ask_path() and default_path() notice that no default is left.
static constexpr const char *initpaths[] = {"/sbin/init", "/sbin/oinit", "/sbin/init.bak",
                                            "/rescue/init", nullptr};

static constexpr vaddr_t ARGUMENT_PAGE = USER_STACK_TOP - PAGE_SIZE;

// Flag and wakeup change under the lock that the waiter holds while it tests the flag, so no
// wakeup is lost, even if the release comes before the wait.
void release_init()
{
    mutex_guard guard(proc_lock);
    start_init_exec = true;
    cv_broadcast(&lbolt);
}

static void wait_for_release()
{
    mutex_guard guard(proc_lock);
    while (!start_init_exec)
        cv_wait(&lbolt, &proc_lock);
}

static void check_console()
{
    vnode *vp;
    int error = namei_simple_kernel("/dev/console", NSM_FOLLOW_NOEMULROOT, &vp);

    // Only the existence matters, so the reference from the lookup is given back at once.
    if (error == 0)
        vrele(vp);
    else if (error != ENOENT)
        printf("warning: lookup /dev/console: error %d\n", error);
    else if (boothowto & (HOWTO_VERBOSE | HOWTO_DEBUG))
        printf("warning: no /dev/console\n");
}

static void map_argument_page(vmspace *vm)
{
    constexpr vm_prot_t rw = VM_PROT_READ | VM_PROT_WRITE;
    vaddr_t address = ARGUMENT_PAGE;

    // Fixed, because execute_init() writes to addresses it computes from USER_STACK_TOP.
    if (uvm_map(&vm->vm_map_, &address, PAGE_SIZE, nullptr, 0, 0,
                UVM_MAPFLAG(rw, rw, UVM_INHERIT_COPY, UVM_ADVICE_NORMAL,
                            UVM_FLAG_FIXED | UVM_FLAG_AMAPNOW | UVM_FLAG_COW)) != 0)
        panic("init: couldn't allocate argument space");
    vm->vm_stacklimit = address;
}

/* One question on the console. Null when the answer named no program. */
static const char *ask_path(char *line, int size, int *next)
{
    printf("init path");
    if (initpaths[*next])
        printf(" (default %s)", initpaths[*next]);
    printf(": ");
    int length = cngetsn(line, size);

    // An empty answer takes the default and moves on, so the next question offers the following
    // path. After the fourth there is none, and an empty line gets the hint below.
    if (length == 0 && initpaths[*next])
        return initpaths[(*next)++];
    if (line[0] == '/')
        return line;
    if (strcmp(line, "halt") == 0)
        kern_reboot(HOWTO_HALT, nullptr);
    if (strcmp(line, "reboot") == 0)
        kern_reboot(0, nullptr);
    if (strcmp(line, "ddb") == 0) {
        console_debugger();
        return nullptr;
    }
    printf("use absolute path, \"ddb\", \"halt\", or \"reboot\"\n");
    return nullptr;
}

static const char *default_path(int *next)
{
    const char *path = initpaths[*next];
    if (path) {
        // Moved on before the try, so a program that fails is not tried again in this round.
        ++*next;
    } else {
        /* None of the programs runs: ask at the console. */
        *next = 0;
        boothowto |= HOWTO_ASKNAME;
    }
    return path;
}

static void put_arguments(const void *from, vaddr_t to, std::size_t length)
{
    if (int error = copyout(from, user_ptr<void>(to), length))
        panic("copyout %d", error);
}

/* Builds the argument vector at the top of the stack and starts the program. */
static int execute_init(const char *path)
{
    vaddr_t top = USER_STACK_TOP;
    vaddr_t flags = 0;

    if (boothowto & HOWTO_SINGLE) {
        flags = top -= sizeof("-s");
        put_arguments("-s", flags, sizeof("-s"));
    }
    std::size_t size = strlen(path) + 1;
    vaddr_t user_path = top - size;
    put_arguments(path, user_path, size);

    const char *slash = strrchr(path, '/');
    vaddr_t name = slash ? user_path + (slash + 1 - path) : user_path;
    const vaddr_t vector[] = {name, flags, 0};
    // Rounded down to 8 bytes for the pointers. With "/sbin/init" and "-s" the flag lies at top -
    // 3, the path of 11 bytes at top - 14, the name "init" inside it at top - 8, and the vector
    // ends at top - 16. Without "-s" the second entry is 0 and already ends the vector.
    vaddr_t user_vector = (user_path & ~vaddr_t{7}) - sizeof(vector);
    put_arguments(vector, user_vector, sizeof(vector));

    const sys_execve_args arguments{user_ptr<const char>(user_path),
                                    user_ptr<const user_ptr<const char>>(user_vector), nullptr};
    register_t result[2];
    return sys_execve(curlwp, &arguments, result);
}

void start_init(void *)
{
    proc *p = curproc();
    // Outlives each turn of the loop's body, as path may point into it.
    char line[128];
    int next = 0;

    strlcpy(p->p_comm, "init", sizeof(p->p_comm));
    wait_for_release();
    check_console();
    map_argument_page(p->p_vmspace);

    for (;;) {
        bool asked = boothowto & HOWTO_ASKNAME;
        const char *path = asked ? ask_path(line, sizeof(line), &next) : default_path(&next);
        if (!path)
            continue;
        if (asked || path != initpaths[0])
            printf("init: trying %s\n", path);
        int error = execute_init(path);
        if (error == 0 || error == EJUSTRETURN)
            return;
        printf("exec %s: error %d\n", path, error);
    }
}
