/* From a name to a file that can be run, and to the format that knows it. */
#include "abi/errno.h"
#include "abi/stat.h"
#include "io/descriptor/filedesc.h"
#include "kern/alloc/kmem.h"
#include "kern/base/assert.h"
#include "kern/base/printf.h"
#include "kern/exec/exec.h"
#include "kern/exec/exec_image.h"
#include "kern/process/life/emul.h"
#include "kern/process/limits/limits.h"
#include "kern/process/proc.h"
#include "kern/thread/head.h"
#include "kern/time/timer/ratecheck.h"
#include "lib/libkern/string.h"
#include "machine/copy.h"
#include "uvm/uio.h"
#include "uvm/uvm.h"
#include "vfs/mount/mount.h"
#include "vfs/name/cwd.h"
#include "vfs/name/namei.h"
#include "vfs/veriexec/veriexec.h"
#include "vfs/vnode/vnode_lock.h"
#include <utility>

static constexpr std::uint64_t MAXTSIZ = 128 << 20;

static int copy_path(const char *path, uio_seg segment, char *to, std::size_t *length)
{
    if (segment == UIO_USERSPACE)
        return copyinstr(as_user_ptr(path), to, MAXPATHLEN, length);
    *length = strlcpy(to, path, MAXPATHLEN) + 1;
    return *length > MAXPATHLEN ? ENAMETOOLONG : 0;
}

/*
 * Put the current directory in front of a path. Where its name cannot be had, because it is too
 * long or somebody may not know it, the path stays as it is: it leads to the file all the same.
 */
static int prepend_directory(lwp *l, char *path, std::size_t length, std::size_t *offset)
{
    if (length + 1 >= MAXPATHLEN)
        return ENAMETOOLONG;
    char *end = path + MAXPATHLEN, *name = end - length, *at = name;
    memmove(name, path, length);
    *--at = '/';

    const directories_of own(proc_of(l));
    if (getcwd_common(own.current, own.root(), &at, path, MAXPATHLEN / 2, GETCWD_CHECK_ACCESS, l))
        at = name;
    else if (at[1] == '/') /* the root, which ends with a slash itself */
        at++;
    *offset = name - at;
    memmove(path, at, end - at);
    return 0;
}

int exec_makepathbuf(lwp *l, const char *path, uio_seg segment, pathbuf **result,
                     std::size_t *offset)
{
    pathbuf *pb = pathbuf_create("");
    std::size_t length;

    *offset = 0;
    int error = copy_path(path, segment, pb->pb_path, &length);
    if (error == 0 && pb->pb_path[0] != '/' && pb->pb_path[0] != '\0')
        error = prepend_directory(l, pb->pb_path, length, offset);
    if (error) {
        pathbuf_destroy(pb);
        return error;
    }
    *result = pb;
    return 0;
}

/* Both find the file, referenced and locked, and enter its whole name. */
static int find_by_path(exec_image *epp, pathbuf *path, vnode **vpp)
{
    pathbuf_copystring(path, epp->ep_resolvedname, MAXPATHLEN);
    nameidata nd(LOOKUP, FOLLOW | LOCKLEAF | TRYEMULROOT, path);
    int error = namei(&nd);
    *vpp = nd.ni_vp;
    return error;
}

static int find_by_descriptor(lwp *l, exec_image *epp, vnode **vpp)
{
    file *fp;

    if (int error = fd_getvnode(epp->ep_xfd, &fp))
        return error;
    vnode *vp = static_cast<vnode *>(fp->f_data);
    vref(vp);
    fd_putfile(epp->ep_xfd);
    /* Its name may have been forgotten, or taken away. */
    if (vnode_to_path(epp->ep_resolvedname, MAXPATHLEN, vp, l, proc_of(l)) == 0)
        epp->ep_kname = strrchr(epp->ep_resolvedname, '/') + 1;
    else
        epp->ep_resolvedname[0] = '\0';
    vn_lock(vp, LK_EXCLUSIVE | LK_RETRY);
    *vpp = vp;
    return 0;
}

/* With the vnode locked. */
static int open_program(lwp *l, vnode *vp)
{
    if (vp->v_type != VREG)
        return EACCES;
    if (int error = VOP_ACCESS(vp, VEXEC, cred_of(l)))
        return error;
    if (vp->v_mount->mnt_flag & MNT_NOEXEC)
        return EACCES;
    return VOP_OPEN(vp, FREAD, cred_of(l));
}

int exec_mark_program(lwp *l, exec_image *epp)
{
    vnode *vp = epp->ep_vp;

    if (int error = vn_marktext(vp))
        return error;
    if (int error = VOP_GETATTR(vp, epp->ep_vap, cred_of(l)))
        return error;
    constexpr mode_t readable = 0444; /* by everybody: then no server has to be asked */
    if ((epp->ep_vap->va_mode & readable) != readable && VOP_ACCESS(vp, VREAD, cred_of(l)) != 0)
        epp->ep_flags |= EXEC_UNREADABLE;
    if (vp->v_mount->mnt_flag & MNT_NOSUID)
        epp->ep_vap->va_mode &= ~(S_ISUID | S_ISGID);
    return 0;
}

bool exec_may_complain()
{
    static constexpr timeval interval = {10, 0};
    static constinit timeval last = {};
    return ratecheck(&last, &interval);
}

static int check_size(const char *what, std::uint64_t size, std::uint64_t limit)
{
    if (size <= limit)
        return 0;
    if (exec_may_complain())
        printf("%s: rejecting due to %s limit (%ju > %ju)\n", "check_exec", what,
               std::uintmax_t(size), std::uintmax_t(limit));
    return ENOMEM;
}

/* What a format has accepted can still be out of bounds. */
static int check_image(const lwp *l, const exec_image *epp)
{
    auto pointer = [](vaddr_t address) { return reinterpret_cast<void *>(address); };

    if (epp->ep_entry >= epp->ep_vm_maxaddr) {
        if (exec_may_complain())
            printf("%s: rejecting %p due to too high entry address (>= %p)\n", "check_exec",
                   pointer(epp->ep_entry), pointer(epp->ep_vm_maxaddr));
        return ENOEXEC;
    }
    if (epp->ep_entry < epp->ep_vm_minaddr) {
        if (exec_may_complain())
            printf("%s: rejecting %p due to too low entry address (< %p)\n", "check_exec",
                   pointer(epp->ep_entry), pointer(epp->ep_vm_minaddr));
        return ENOEXEC;
    }
    if (int error = check_size("text", epp->ep_tsize, MAXTSIZ))
        return error;
    return check_size("data", epp->ep_dsize, proc_of(l)->p_limit->pl_rlimit[RLIMIT_DATA].rlim_cur);
}

static void release_lookups(exec_image *epp)
{
    for (vnode **vpp : {&epp->ep_emul_root, &epp->ep_interp})
        if (vnode *vp = std::exchange(*vpp, nullptr))
            vrele(vp);
}

/* The first answer that says more than that a format does not know the file is the result. */
static int try_formats(lwp *l, exec_image *epp) REQUIRES_SHARED(exec_lock)
{
    int result = ENOEXEC;

    for (const execsw **format = exec_formats; *format; format++) {
        epp->ep_esch = *format;
        int error = (*format)->es_makecmds(l, epp);
        const bool accepted = error == 0;
        if (accepted && (error = check_image(l, epp)) == 0)
            return 0;
        if (accepted)
            exec_free_emul_arg(epp);
        KASSERT(epp->ep_emul_arg == NULL);
        release_lookups(epp);
        if (accepted)
            return error;
        if (result == ENOEXEC)
            result = error;
        if (epp->ep_flags & EXEC_HEADER_CLOBBERED)
            break;
    }
    return result;
}

int exec_check_fingerprint(lwp *l, vnode *vp, const char *name, int access)
{
    if (veriexec_lookup(vp)) {
        /* From here on nobody can begin to write to it. Who does so already fails the check. */
        vnode_lock_guard guard(vp, LK_SHARED);
        vn_marktext(vp);
    }
    return veriexec_verify(l, vp, name, access, nullptr);
}

static int describe_program(lwp *l, exec_image *epp) REQUIRES_SHARED(exec_lock)
{
    epp->ep_vm_maxaddr = VM_MAXUSER_ADDRESS;
    epp->ep_vm_minaddr = user_va0_disable ? PAGE_SIZE : 0;
    return try_formats(l, epp);
}

static int find_and_open(lwp *l, exec_image *epp, pathbuf *path)
{
    vnode *vp;

    if (int error = path ? find_by_path(epp, path, &vp) : find_by_descriptor(l, epp, &vp))
        return error;
    if (int error = open_program(l, vp)) {
        vput(vp);
        return error;
    }
    VOP_UNLOCK(vp);
    epp->ep_vp = vp;
    return 0;
}

int exec_find_program(lwp *l, exec_image *epp, pathbuf *path)
{
    const int error = find_and_open(l, epp, path);

    if (error != ESTALE || !path)
        return error;
    /* Somebody else has put another file in the place of the one whose name was cached. */
    strlcpy(path->pb_path, epp->ep_resolvedname, MAXPATHLEN);
    return find_and_open(l, epp, path);
}

static int read_header(lwp *l, exec_image *epp)
{
    std::size_t rest = 0;
    const int error = vn_rdwr({.rw = UIO_READ,
                               .vp = epp->ep_vp,
                               .base = const_cast<void *>(epp->ep_hdr),
                               .length = epp->ep_hdrlen,
                               .offset = 0,
                               .segment = UIO_SYSSPACE,
                               .flags = 0,
                               .cred = cred_of(l)},
                              &rest, nullptr);
    epp->ep_hdrvalid = epp->ep_hdrlen - rest;
    return error;
}

int exec_describe_program(lwp *l, exec_image *epp)
{
    int error =
        exec_check_fingerprint(l, epp->ep_vp, epp->ep_resolvedname,
                               epp->ep_flags & EXEC_INDIRECT ? VERIEXEC_INDIRECT : VERIEXEC_DIRECT);
    if (error == 0)
        error = read_header(l, epp);
    if (error == 0)
        error = describe_program(l, epp);
    if (error == 0)
        return 0;

    kill_vmcmds(&epp->ep_vmcmds);
    if (vnode *program = std::exchange(epp->ep_vp, nullptr))
        vn_close(program, FREAD, cred_of(l));
    return error;
}
