/* Arguments and the like, and where a process is, for other programs to see: kern.proc_args. */
#include "abi/errno.h"
#include "abi/procinfo.h"
#include "abi/ps_strings.h"
#include "kern/alloc/kmem.h"
#include "kern/auth/kauth.h"
#include "kern/exec/exec_image.h"
#include "kern/process/life/found.h"
#include "kern/process/life/hold.h"
#include "kern/process/life/pidtable.h"
#include "kern/sched/switch.h"
#include "kern/signal/in_sleep.h"
#include "kern/sysctl/functions.h"
#include "kern/sysctl/sysctl.h"
#include "kern/thread/head.h"
#include "lib/libkern/minmax.h"
#include "lib/libkern/string.h"
#include "uvm/map/map.h"
#include "uvm/uio.h"
#include "vfs/mount/mount.h"
#include "vfs/name/cwd.h"
#include "vfs/name/namei.h"
#include "vfs/vnode/vnode.h"
#include <utility>

/* The process's memory, and where in it the record of its arguments is. */
static int find_arguments(const sysctl_request *r, vmspace **vm, vaddr_t *strings)
{
    const int what = r->name[1];
    const int request = what == KERN_PROC_ARGV || what == KERN_PROC_NARGV
                            ? KAUTH_REQ_PROCESS_SEE_ARGS
                            : KAUTH_REQ_PROCESS_SEE_ENV;

    mutex_guard guard(proc_lock);
    proc *p = proc_find(r->name[0]);
    if (!p)
        return EINVAL;
    mutex_guard process_guard(*p->p_lock);
    if (int error =
            kauth_authorize_process(cred_of(curlwp), KAUTH_PROCESS_SEE, p, KAUTH_ARG(request)))
        return error;
    if (!r->oldp)
        return 0;
    if (p->p_flag & PK_SYSTEM)
        return EINVAL;
    process_hold held;
    if (!held.take(p))
        return EBUSY;
    *strings = p->p_psstrp;
    return proc_vmspace_getref(p, vm);
}

namespace
{

/*
 * A page of another process, which stays when the next thing wanted is on it, too. The addresses
 * that are asked for come from the memory with that number. Another program, which may have other
 * rights, has something else there: EBUSY.
 */
class foreign_page
{
public:
    foreign_page(const sysctl_request *r, std::uint64_t number) : request_(r), number_(number) {}
    ~foreign_page() { kmem_free_array(copy_, PAGE_SIZE); }
    foreign_page(const foreign_page &) = delete;
    foreign_page &operator=(const foreign_page &) = delete;

    /* What stands at the address, up to the end of the page. */
    int read(vaddr_t address, const char **what, std::size_t *length)
    {
        const vaddr_t page = trunc_page(address);
        if (page != page_ || !is_read_) {
            is_read_ = false;
            vmspace_guard vm; /* not while the caller's buffer is waited for */
            vaddr_t strings;
            if (int error = find_arguments(request_, vm.place(), &strings))
                return error;
            if (vm->vm_number != number_)
                return EBUSY;
            if (int error = copyin_vmspace(vm, user_ptr<void>(page), copy_, PAGE_SIZE))
                return error;
            page_ = page;
            is_read_ = true;
        }
        *what = copy_ + (address - page);
        *length = page + PAGE_SIZE - address;
        return 0;
    }

private:
    const sysctl_request *request_;
    const std::uint64_t number_;
    char *copy_ = kmem_alloc_array<char>(PAGE_SIZE);
    vaddr_t page_ = 0;
    bool is_read_ = false;
};

/* The strings of another process on their way to the caller's buffer. */
struct string_copier {
    const sysctl_request *request;
    foreign_page pointers;
    foreign_page text;
    std::size_t done;
    std::size_t room;

    int copy_string(vaddr_t from);
    int copy_strings(vaddr_t array, std::int32_t count);
};

int string_copier::copy_string(vaddr_t from)
{
    for (bool ends = false; !ends && done < room;) {
        const char *piece;
        std::size_t length;
        if (int error = text.read(from, &piece, &length))
            return error;
        const std::size_t string = strnlen(piece, length);
        ends = string < length;
        length = min(ends ? string + 1 : length, room - done);
        if (int error = sysctl_copyout(request->l, piece, request->oldp + done, length))
            return error;
        done += length;
        from += length;
        preempt_point();
        if (is_killed(curlwp))
            return EINTR;
    }
    return 0;
}

/* The array's length is the word of the process: what ends the walk is that the buffer is full. */
int string_copier::copy_strings(vaddr_t array, std::int32_t count)
{
    if (array % sizeof(vaddr_t) != 0)
        return EFAULT;
    for (; count > 0 && done < room; count--, array += sizeof(vaddr_t)) {
        const char *pointer;
        std::size_t length;
        vaddr_t string;
        if (int error = pointers.read(array, &pointer, &length))
            return error;
        memcpy(&string, pointer, sizeof(string));
        if (!string)
            break;
        if (int error = copy_string(string))
            return error;
    }
    return 0;
}

} // namespace

/* Only a caller with a buffer gets it, and the number of the memory that it is about. */
static int read_strings_record(const sysctl_request *r, ps_strings *strings, std::uint64_t *number)
{
    vmspace_guard vm;
    vaddr_t where = 0;

    if (int error = find_arguments(r, vm.place(), &where))
        return error;
    if (!r->oldp)
        return 0;
    *number = vm->vm_number;
    return copyin_vmspace(vm, user_ptr<void>(where), strings, sizeof(*strings));
}

/* Nothing holds the process while its memory is read: it may end, or run another program. */
static int show_arguments(const sysctl_request *r)
{
    const int what = r->name[1];
    const bool counts = what == KERN_PROC_NARGV || what == KERN_PROC_NENV;
    const bool arguments = what == KERN_PROC_ARGV || what == KERN_PROC_NARGV;
    ps_strings strings;
    std::uint64_t number = 0;

    if (int error = read_strings_record(r, &strings, &number))
        return error;
    if (!r->oldp) {
        *r->oldlenp = counts ? sizeof(strings.ps_nargvstr) : ARG_MAX;
        return 0;
    }
    const std::int32_t count = arguments ? strings.ps_nargvstr : strings.ps_nenvstr;
    if (counts) {
        const std::size_t room = std::exchange(*r->oldlenp, sizeof(count));
        return sysctl_copyout(r->l, &count, r->oldp, min(room, sizeof(count)));
    }
    if (count < 0)
        return EIO;
    string_copier copier = {r, foreign_page(r, number), foreign_page(r, number), 0, *r->oldlenp};
    const int error =
        copier.copy_strings(arguments ? strings.ps_argvstr : strings.ps_envstr, count);
    *r->oldlenp = copier.done;
    return error;
}

/* A path, of which the caller gets as much as he has room for, and its whole length. */
static int show_path(const sysctl_request *r, const char *path)
{
    const std::size_t length = strlen(path) + 1;
    const std::size_t room = std::exchange(*r->oldlenp, length);

    if (!r->oldp)
        return 0;
    if (int error = sysctl_copyout(r->l, path, r->oldp, min(length, room)))
        return error;
    return room < length ? ENOSPC : 0;
}

static int copy_program_path(pid_t pid, char **path)
{
    found_process p;

    if (int error = p.find_visible(pid))
        return error;
    if (!p->p_path)
        return ENOENT;
    *path = kmem_strdupsize(p->p_path, nullptr, KM_NOSLEEP);
    return *path ? 0 : ENOMEM;
}

static int show_program(const sysctl_request *r)
{
    char *path;

    if (int error = copy_program_path(r->name[0], &path))
        return error;
    const int error = show_path(r, path);
    kmem_strfree(path);
    return error;
}

/* Where the process is, with a reference. */
static int find_directory(pid_t pid, vnode **directory)
{
    process_hold held;
    {
        found_process p;
        if (int error = p.find_visible(pid))
            return error;
        if (!held.take(p))
            return EBUSY;
    }
    cwdinfo *cwdi = held->p_cwdi;
    rw_read_guard guard(cwdi->cwdi_lock);
    *directory = cwdi->cwdi_cdir;
    vref(*directory);
    return 0;
}

static int show_directory(const sysctl_request *r)
{
    constexpr std::size_t size = 4 * MAXPATHLEN;
    vnode *directory;

    if (int error = find_directory(r->name[0], &directory))
        return error;
    char *path = kmem_alloc_array<char>(size), *at = path + size - 1;
    *at = '\0';
    int error = getcwd_common(directory, nullptr, &at, path, size / 2, 0, curlwp);
    vrele(directory);
    if (!error)
        error = show_path(r, at);
    kmem_free_array(path, size);
    return error;
}

static int sysctl_kern_proc_args(const sysctl_request *r, const sysctlnode *node)
{
    if (r->namelen == 1 && r->name[0] == CTL_QUERY)
        return sysctl_query(r, node);
    if (r->newp || r->namelen != 2)
        return EINVAL;
    const int what = r->name[1];
    if (what < KERN_PROC_ARGV || what > KERN_PROC_CWD)
        return EINVAL;

    const tree_unlocked open;
    return what == KERN_PROC_PATHNAME ? show_program(r)
           : what == KERN_PROC_CWD    ? show_directory(r)
                                      : show_arguments(r);
}

void sysctl_proc_args_setup(sysctllog **)
{
    sysctl_create_item({CTL_KERN, KERN_PROC_ARGS}, {.number = KERN_PROC_ARGS,
                                                    .name = "proc_args",
                                                    .type = CTLTYPE_NODE,
                                                    .handler = sysctl_kern_proc_args});
}
