/* Who may leave a core file, where, and how it gets there. */
#include "abi/errno.h"
#include "abi/statvfs.h"
#include "kern/alloc/kmem.h"
#include "kern/auth/cred.h"
#include "kern/base/printf.h"
#include "kern/exec/core/core.h"
#include "kern/exec/exec_image.h"
#include "kern/hook/module.h"
#include "kern/process/accounting.h"
#include "kern/process/identity/pgrp.h"
#include "kern/process/limits/limits.h"
#include "kern/process/limits/pstats.h"
#include "kern/process/proc.h"
#include "kern/sched/switch.h"
#include "kern/signal/sigexit.h"
#include "kern/signal/signal.h"
#include "kern/thread/lwp.h"
#include "kern/time/timer/ratecheck.h"
#include "lib/libkern/minmax.h"
#include "lib/libkern/string.h"
#include "uvm/map/map.h"
#include "uvm/uio.h"
#include "vfs/mount/mount.h"
#include "vfs/name/cwd.h"
#include "vfs/name/namei.h"
#include "vfs/vnode/vnode.h"
#include "vfs/vnode/vnode_lock.h"

namespace
{

struct core_io {
    lwp *io_lwp;
    kauth_cred *io_cred; /* of who writes the file and owns it: the process, or its debugger */
    bool io_setid;
    vnode *io_vp; /* open and unlocked; null until it is created */
    off_t io_offset;
    char io_name[MAXPATHLEN];
    char io_buffer[4 * PAGE_SIZE]; /* the program's memory on its way */
};

} // namespace

static int expand(const proc *p, char what, char *to, std::size_t room) REQUIRES(proc_lock)
{
    switch (what) {
    case 'n':
        return snprintf(to, room, "%s", p->p_comm);
    case 'p':
        return snprintf(to, room, "%d", p->p_pid);
    case 't':
        return snprintf(to, room, "%lld", start_time(p).tv_sec);
    case 'u':
        return snprintf(to, room, "%.16s", p->p_pgrp->pg_session->s_login);
    default:
        return snprintf(to, room, "%%%c", what);
    }
}

/* The name that a template means for the process. */
static int coredump_buildname(const proc *p, char *name, const char *pattern) REQUIRES(proc_lock)
{
    std::size_t used = 0;

    KASSERT(mutex_owned(&proc_lock));
    for (; *pattern != '\0'; pattern++) {
        if (pattern[0] == '%' && pattern[1] != '\0')
            used += expand(p, *++pattern, name + used, MAXPATHLEN - used);
        else
            name[used++] = *pattern;
        if (used >= MAXPATHLEN)
            return ENAMETOOLONG;
    }
    name[used] = '\0';
    return 0;
}

/* Its memory only, of which not all has to be written; see coredump_create(). */
static bool is_too_large(const proc *p)
{
    const vmspace *vm = p->p_vmspace;
    const std::uint64_t pages = 1 + std::uint64_t{vm->vm_datapages} + vm->vm_stackpages;
    return ptoa(pages) >= p->p_limit->pl_rlimit[RLIMIT_CORE].rlim_cur;
}

static int choose_name(core_io *io, const char *pattern)
{
    proc *p = io->io_lwp->l_proc;
    mutex_guard tree_guard(proc_lock);
    mutex_guard guard(*p->p_lock);

    if (is_too_large(p))
        return EFBIG;
    io->io_cred = curlwp->l_cred;
    kauth_cred_hold(io->io_cred);
    io->io_setid = p->p_flag & (PK_SUGID | PK_UNREADABLE);
    if (io->io_setid) {
        if (!security_setidcore_dump)
            return EPERM;
        pattern = security_setidcore_path;
    }
    mutex_guard limits_guard(p->p_limit->pl_lock);
    return coredump_buildname(p, io->io_name, pattern ? pattern : p->p_limit->pl_corename);
}

static int ask_file_system(const vnode *directory)
{
    const mount *mp = directory->v_mount;
    return mp && !(mp->mnt_flag & MNT_NOCOREDUMP) ? 0 : EPERM;
}

static int check_directory(char *name)
{
    char *end = strrchr(name, '/');
    if (!end) {
        cwdinfo *cwdi = curproc()->p_cwdi;
        rw_read_guard guard(cwdi->cwdi_lock);
        return ask_file_system(cwdi->cwdi_cdir);
    }
    if (end - name >= int(MAXPATHLEN) - 2)
        return EPERM;

    const char file[2] = {end[1], end[2]};
    end[1] = '.';
    end[2] = '\0';
    vnode *directory;
    int error = namei_simple_kernel(name, NSM_FOLLOW_NOEMULROOT, &directory);
    memcpy(end + 1, file, sizeof(file));
    if (error)
        return error;
    error = ask_file_system(directory);
    vrele(directory);
    return error;
}

/* With the vnode locked. */
static int empty_file(const core_io *io, vnode *vp)
{
    vattr va;
    vattr_null(&va);
    va.va_size = 0;
    return VOP_SETATTR(vp, &va, io->io_cred);
}

/* With the vnode locked: a file that others could have prepared is left alone. */
static int take_file(const core_io *io, vnode *vp)
{
    vattr va;
    if (VOP_GETATTR(vp, &va, io->io_cred) != 0 || va.va_nlink != 1 ||
        va.va_uid != kauth_cred_geteuid(io->io_cred))
        return EACCES;
    if (int error = empty_file(io, vp))
        return error;
    if (io->io_setid) {
        vattr_null(&va);
        va.va_uid = security_setidcore_owner;
        va.va_gid = security_setidcore_group;
        va.va_mode = security_setidcore_mode;
        /* The process may not give a file away. */
        return VOP_SETATTR(vp, &va, lwp0.l_cred);
    }
    return 0;
}

/*
 * The core file of a program that has changed its identity, or that its user may only run, is not
 * for him to read. Somebody may have made one beforehand that is still open, unless it belongs to
 * who gets it anyway.
 */
static bool has_to_be_new(const core_io *io)
{
    return io->io_setid && kauth_cred_geteuid(io->io_cred) != uid_t(security_setidcore_owner);
}

int coredump_create(void *cookie, std::uint64_t size)
{
    auto io = static_cast<core_io *>(cookie);
    proc *p = io->io_lwp->l_proc;

    if (size > p->p_limit->pl_rlimit[RLIMIT_CORE].rlim_cur)
        return EFBIG;
    path_guard path(pathbuf_create(io->io_name));
    const int flags = O_CREAT | O_NOFOLLOW | O_REGULAR | FWRITE | (has_to_be_new(io) ? O_EXCL : 0);
    vnode *vp;
    if (int error = vn_open(nullptr, path, 0, flags, 0600, &vp, nullptr, nullptr))
        return error == EFTYPE || error == EEXIST ? EACCES : error;
    const int error = take_file(io, vp);
    VOP_UNLOCK(vp);
    if (error) {
        vn_close(vp, FWRITE, io->io_cred);
        return error;
    }
    io->io_vp = vp;
    mutex_guard guard(*p->p_lock);
    p->p_acflag |= ACORE;
    return 0;
}

static int append_to_core(core_io *io, const void *data, std::size_t length)
{
    const int error = vn_rdwr({.rw = UIO_WRITE,
                               .vp = io->io_vp,
                               .base = const_cast<void *>(data),
                               .length = length,
                               .offset = io->io_offset,
                               .segment = UIO_SYSSPACE,
                               .flags = IO_UNIT,
                               .cred = io->io_cred},
                              nullptr, curlwp);
    if (error == 0)
        io->io_offset += length;
    return error;
}

/*
 * The vnode is not locked while the program's pages, which may be those of a file, are brought. A
 * thread that has slept is urgent until it returns to its program, which this one never does: it
 * gives that up each time, or others would wait for the whole file.
 */
static int append_program(core_io *io, user_ptr<const char> from, std::size_t length)
{
    while (length > 0) {
        const std::size_t part = min(length, sizeof(io->io_buffer));
        if (sigispending(curlwp, SIGKILL))
            return EINTR;
        end_part_of_call();
        if (int error = copyin_proc(io->io_lwp->l_proc, from, io->io_buffer, part))
            return error;
        if (int error = append_to_core(io, io->io_buffer, part))
            return error;
        from += part;
        length -= part;
    }
    return 0;
}

int coredump_write(void *cookie, uio_seg segment, const void *data, std::size_t length)
{
    auto io = static_cast<core_io *>(cookie);
    const proc *p = io->io_lwp->l_proc;
    const bool user = segment == UIO_USERSPACE;

    static constinit message_limit limit = {};
    const int error = user
                          ? append_program(io, as_user_ptr(static_cast<const char *>(data)), length)
                          : append_to_core(io, data, length);
    if (error && limit.allows())
        printf("pid %d (%s): %s write of %zu@%p at %lld failed: %d\n", p->p_pid, p->p_comm,
               user ? "user" : "system", length, data, io->io_offset, error);
    return error;
}

off_t coredump_offset(const void *cookie)
{
    return static_cast<const core_io *>(cookie)->io_offset;
}

static int dump_process(core_io *io, const char *pattern)
{
    const execsw *format = io->io_lwp->l_proc->p_execsw;

    if (!format) /* it has never had a program */
        return ENOSYS;
    if (int error = choose_name(io, pattern))
        return error;
    if (int error = check_directory(io->io_name))
        return error;
    return format->es_coredump(io->io_lwp, io);
}

int coredump(lwp *l, const char *pattern)
{
    auto io = kmem_new<core_io>();
    io->io_lwp = l;
    int error = dump_process(io, pattern);
    if (vnode *vp = io->io_vp) {
        vref(vp);
        const int close_error = vn_close(vp, FWRITE, io->io_cred); /* a full server says so now */
        if (error == 0)
            error = close_error;
        if (error == ENOSPC) { /* a part is of no use, and others need the room */
            vnode_lock_guard guard(vp);
            empty_file(io, vp);
        }
        vrele(vp);
    }
    if (io->io_cred)
        kauth_cred_free(io->io_cred);
    kmem_delete(io);
    return error;
}

static int coredump_modcmd(modcmd_t command, void *) REQUIRES(kernconfig)
{
    switch (command) {
    case MODULE_CMD_INIT:
        coredump_write_hook.set(coredump_write);
        coredump_hook = coredump;
        return 0;
    case MODULE_CMD_FINI:
        coredump_hook = nullptr;
        coredump_write_hook.unset();
        return 0;
    default:
        return ENOTTY;
    }
}

constinit const modinfo coredump_modinfo = {
    .mi_version = MODULE_VERSION,
    .mi_class = MODULE_CLASS_MISC,
    .mi_modcmd = coredump_modcmd,
    .mi_name = "coredump",
};
