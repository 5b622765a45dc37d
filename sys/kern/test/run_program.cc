/*
 * Runs a user program from within the kernel: it forks a process, opens the console there and
 * calls execve1() as if the process had asked for it. Parent and child share a program_start on
 * the parent's stack, where the child leaves its error; the parent reads it only after the child
 * has ended. As execve1() takes user pointers, the strings first go into a request_page mapped in
 * the child.
 */
#include "abi/errno.h"
#include "kern/alloc/kmem.h"
#include "kern/base/assert.h"
#include "kern/base/printf.h"
#include "kern/exec/exec.h"
#include "kern/process/proc.h"
#include "kern/test/console_file.h"
#include "kern/test/processes.h"
#include "kern/test/programs.h"
#include "lib/libkern/string.h"
#include "machine/copy.h"
#include "uvm/map/map.h"

struct program_start {
    const program *what;
    const char *const *argv;
    const char *const *envp;
    int error;
};

/* What a program would have in its memory to start another one. */
struct request_page {
    static constexpr vaddr_t ADDRESS = 0x10000000;

    vaddr_t argv[16];
    vaddr_t envp[16];
    char text[1024];
    std::size_t used;

    // Returns the address that the string has once the page is copied out. strlcpy() returns the
    // full length even if it cuts the string, so one that is too long trips the assertion.
    vaddr_t add(const char *string)
    {
        const vaddr_t place = ADDRESS + offsetof(request_page, text) + used;
        used += strlcpy(text + used, string, sizeof(text) - used) + 1;
        KASSERT(used <= sizeof(text));
        return place;
    }
    // Takes 15 strings at most, as the last of the 16 entries belongs to the ending null.
    void add(const char *const *strings, vaddr_t (&array)[16])
    {
        for (unsigned i = 0; strings[i]; i++) {
            KASSERT(i < 15);
            array[i] = add(strings[i]);
        }
    }
};
static_assert(sizeof(request_page) <= PAGE_SIZE);

static int exec_program(const program_start *start)
{
    constexpr vm_prot_t rw = VM_PROT_READ | VM_PROT_WRITE;
    using array = user_ptr<const user_ptr<const char>>;
    vaddr_t address = request_page::ADDRESS;
    char path[64];

    if (int error = uvm_map(&curproc()->p_vmspace->vm_map_, &address, PAGE_SIZE, nullptr, 0, 0,
                            UVM_MAPFLAG(rw, rw, UVM_INHERIT_COPY, UVM_ADVICE_NORMAL,
                                        UVM_FLAG_FIXED | UVM_FLAG_COW)))
        return error;
    auto page = kmem_new<request_page>();
    snprintf(path, sizeof(path), "/bin/%s", start->what->name);
    page->add(start->argv, page->argv);
    page->add(start->envp, page->envp);
    const user_ptr<const char> user_path(page->add(path));
    const int error = copyout(*page, user_ptr<request_page>(address));
    kmem_delete(page);
    if (error)
        return error;
    return execve1(curlwp, {.path = user_path,
                            .argv = array(address + offsetof(request_page, argv)),
                            .envp = array(address + offsetof(request_page, envp))});
}

static void start_program(void *argument)
{
    auto start = static_cast<program_start *>(argument);

    start->error = open_console_files();
    if (start->error == 0)
        start->error = exec_program(start);
    // EJUSTRETURN is the success of execve1(): returning from here lets the process go on into the
    // program. Otherwise there is no program to enter, and the process must end here.
    if (start->error == EJUSTRETURN)
        start->error = 0;
    else
        end_process(127);
}

int run_program(const program *what, const char *const *argv, const char *const *envp)
{
    program_start start = {what, argv, envp, 0};

    const waited end = wait_for(P_PID, start_process(start_program, &start, FORK_CLEANFILES));
    // A failed start also ends with a status, made from 127, so the start's error is looked at
    // first; the caller would otherwise take it for the program's own exit.
    return end.error ? -end.error : start.error ? -start.error : end.status;
}
