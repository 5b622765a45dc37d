#include "abi/errno.h"
#include "kern/alloc/kmem.h"
#include "kern/exec/exec_image.h"
#include "kern/process/emul.h"
#include "kern/process/proc.h"
#include "kern/test/console_file.h"
#include "kern/test/memfs.h"
#include "kern/test/processes.h"
#include "kern/test/programs.h"
#include "kern/thread/head.h"
#include "lib/libkern/string.h"

struct program_start {
    const program *what;
    const char *const *argv;
    const char *const *envp;
    int error;
};

static std::int32_t collect(const char *const *strings, char *area, std::size_t *used)
{
    std::int32_t count = 0;
    for (; strings[count]; count++)
        *used += strlcpy(area + *used, strings[count], ARG_MAX - *used) + 1;
    return count;
}

/* From a file to a process that only has to return to user mode. */
static int load_program(lwp *l, execve_data *data, const program_start *start)
{
    exec_image *epp = &data->ed_image;
    auto area = kmem_alloc_array<char>(PAGE_SIZE);
    proc *p = proc_of(l);
    vaddr_t stack;

    vnode *vp = memfs_file(start->what->contents, start->what->size);

    *epp = {.ep_kname = start->what->name,
            .ep_hdr = start->what->contents,
            .ep_hdrvalid = start->what->size,
            .ep_vp = vp,
            .ep_vm_minaddr = PAGE_SIZE,
            .ep_vm_maxaddr = VM_MAXUSER_ADDRESS,
            .ep_flags = EXEC_TOPDOWN,
            .ep_esch = &exec_elf32_execsw};
    data->ed_argp = area;
    data->ed_arginfo = {.ps_nargvstr = collect(start->argv, area, &data->ed_strings)};
    data->ed_arginfo.ps_nenvstr = collect(start->envp, area, &data->ed_strings);

    int error = epp->ep_esch->es_makecmds(l, epp);
    if (error == 0)
        error = exec_size_stack(data);
    if (error == 0) {
        exec_replace_space(l, epp, false);
        error = exec_run_vmcmds(l, epp);
    }
    if (error == 0)
        error = exec_copy_arguments(l, data, &stack);
    kmem_free_array(area, PAGE_SIZE);
    vrele(vp);
    if (error != 0)
        return error;

    strlcpy(p->p_comm, start->what->name, sizeof(p->p_comm));
    p->p_execsw = epp->ep_esch;
    p->p_emul = epp->ep_esch->es_emul;
    p->p_emul->e_setregs(l, epp, stack);
    p->p_emul->e_syscall_intern(p);
    return 0;
}

static void start_program(void *argument)
{
    auto start = static_cast<program_start *>(argument);
    auto data = kmem_new<execve_data>();

    start->error = open_console_files();
    if (start->error == 0)
        start->error = load_program(curlwp, data, start);
    kmem_delete(data);
    if (start->error != 0)
        end_process(127);
}

int run_program(const program *what, const char *const *argv, const char *const *envp)
{
    program_start start = {what, argv, envp, 0};

    const waited end = wait_for(P_PID, start_process(start_program, &start, FORK_CLEANFILES));
    return end.error ? -end.error : start.error ? -start.error : end.status;
}
