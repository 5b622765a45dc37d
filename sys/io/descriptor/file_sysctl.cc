/* The open files of all processes, for programs to see: kern.file and kern.file2. */
#include "abi/errno.h"
#include "abi/fileinfo.h"
#include "io/descriptor/fd_impl.h"
#include "io/descriptor/file_listing.h"
#include "kern/alloc/kmem.h"
#include "kern/auth/kauth.h"
#include "kern/process/life/hold.h"
#include "kern/sysctl/sysctl.h"
#include "kern/thread/head.h"
#include "lib/libkern/minmax.h"
#include "lib/libkern/string.h"
#include "vfs/vnode/vnode.h"
#include <climits>

enum : int {
    KERN_FILE = 15,
    KERN_FILE2 = 77,

    KERN_FILE_BYFILE = 1, /* the first component of kern.file2: every file once */
    KERN_FILE_BYPID = 2,  /* every descriptor, of one process or all */
};

/* A listing marks the files that it has shown. Under sysctl_file_marker_lock. */
static constinit unsigned sysctl_file_marker = 1;

static void describe_image(const file_listing &ls, const proc *, unsigned, const fdfile *,
                           const file *fp, void *record)
{
    auto image = static_cast<file *>(record);
    auto word = [&](std::size_t offset) -> std::uint32_t & {
        return *reinterpret_cast<std::uint32_t *>(static_cast<char *>(record) + offset);
    };

    memcpy(image, fp, sizeof(file));
    memset(static_cast<void *>(&image->f_lock), 0, sizeof(image->f_lock));
    if (ls.expose)
        return;
    show_address(ls, word(offsetof(file, f_cred)), fp->f_cred);
    show_address(ls, word(offsetof(file, f_ops)), fp->f_ops);
    show_address(ls, word(offsetof(file, f_data)), fp->f_data);
    show_address(ls, word(offsetof(file, f_unplist)), read_unlocked(fp->f_unplist));
    hash_value(&image->f_list, sizeof(image->f_list), &fp->f_list, sizeof(fp->f_list));
}

static void describe_info(const file_listing &ls, const proc *p, unsigned fd, const fdfile *ff,
                          const file *fp, void *record)
{
    auto info = static_cast<kinfo_file *>(record);

    show_address(ls, info->ki_fileaddr, fp);
    info->ki_flag = fp->f_flag;
    info->ki_ftype = fp->f_type;
    info->ki_count = fp->f_count;
    info->ki_msgcount = fp->f_msgcount;
    info->ki_usecount = ff->ff_refcnt;
    show_address(ls, info->ki_fucred, fp->f_cred);
    info->ki_fuid = kauth_cred_geteuid(fp->f_cred);
    info->ki_fgid = kauth_cred_getegid(fp->f_cred);
    show_address(ls, info->ki_fops, fp->f_ops);
    info->ki_foffset = fp->f_offset;
    show_address(ls, info->ki_fdata, fp->f_data);
    if (fp->f_type == DTYPE_VNODE)
        vn_describe(static_cast<const vnode *>(fp->f_data), ls.expose, info);
    info->ki_pid = p->p_pid;
    info->ki_fd = fd;
    info->ki_ofileflags = ff->ff_exclose;
}

/* With the table locked, which is given up to copy the record out. */
static int list_open_file(file_listing &ls, const proc *p, unsigned fd, const fdfile *ff, file *fp)
    REQUIRES(p->p_fd->fd_lock)
{
    const bool wanted = ls.room >= ls.element && ls.count > 0;
    ls.needed += ls.element;
    if (ls.count > 0 && ls.count != INT_MAX)
        ls.count--;

    {
        mutex_guard guard(fp->f_lock);
        if (ls.once)
            fp->f_marker = sysctl_file_marker; /* now: it may be closed when we come back */
        if (wanted) {
            memset(ls.record, 0, ls.size);
            ls.describe(ls, p, fd, ff, fp, ls.record);
        }
    }
    if (!wanted)
        return 0;

    mutex_exit(&p->p_fd->fd_lock);
    const int error = sysctl_copyout(ls.request->l, ls.record, ls.to, min(ls.element, ls.size));
    mutex_enter(&p->p_fd->fd_lock);
    if (!error) {
        ls.to += ls.element;
        ls.room -= ls.element;
    }
    return error;
}

static int list_process(file_listing &ls, const proc *p)
{
    filedesc *fdp = p->p_fd;
    mutex_guard guard(fdp->fd_lock);

    for (unsigned fd = 0; fd < fdp->fd_dt->dt_nfiles; fd++) {
        const fdfile *ff = fdp->fd_dt->dt_ff[fd];
        file *fp = ff ? ff->ff_file : nullptr;
        if (!fp || (ls.once && fp->f_marker == sysctl_file_marker) ||
            (ls.wants && !ls.wants(ls, fp)))
            continue;
        if (int error = list_open_file(ls, p, fd, ff, fp))
            return error;
    }
    return 0;
}

static bool may_see_files(proc *p)
{
    mutex_guard guard(*p->p_lock);
    return kauth_authorize_process(cred_of(curlwp), KAUTH_PROCESS_SEE, p,
                                   KAUTH_ARG(KAUTH_REQ_PROCESS_SEE_OPENFILES)) == 0;
}

/* A process that is held cannot exit, so its place in the list stays good. */
static int list_all(file_listing &ls)
{
    int error = 0;
    mutex_guard guard(proc_lock);

    for (proc *p = allproc.first(); p && !error; p = allproc.next(p)) {
        if ((p->p_flag & PK_MARKER) || p->p_stat == SIDL || (ls.only > 0 && p->p_pid != ls.only))
            continue;
        if (!ls.wants && !may_see_files(p))
            continue;
        const process_hold held(p);
        if (!held)
            continue;
        mutex_exit(&proc_lock);
        error = list_process(ls, p);
        mutex_enter(&proc_lock);
    }
    return error;
}

static void next_marker()
{
    if (++sysctl_file_marker != 0)
        return;
    mutex_guard guard(filelist_lock);
    for (file &fp : filehead)
        fp.f_marker = 0;
    sysctl_file_marker = 1;
}

int list_files(file_listing &ls)
{
    ls.record = kmem_alloc(ls.size, KM_SLEEP);
    int error;
    if (ls.once) {
        mutex_guard guard(sysctl_file_marker_lock);
        error = list_all(ls);
        next_marker();
    } else {
        error = list_all(ls);
    }
    kmem_free(ls.record, ls.size);
    return error;
}

/* The head of the list of files, then their records as they are. */
static int write_images(const sysctl_request *r)
{
    const std::size_t size = *r->oldlenp;
    *r->oldlenp = 0;
    if (size < sizeof(std::uint32_t))
        return 0;

    const bool expose = get_expose_address(curproc());
    std::uint32_t head = 0;
    if (expose) {
        const mutex_guard guard(filelist_lock);
        head = reinterpret_cast<std::uintptr_t>(filehead.first());
    }
    if (int error = sysctl_copyout(r->l, &head, r->oldp, sizeof(head)))
        return error;

    file_listing ls = {
        .request = r,
        .describe = describe_image,
        .size = sizeof(file),
        .element = sizeof(file),
        .expose = expose,
        .once = true,
        .to = r->oldp + sizeof(head),
        .room = size - sizeof(head),
        .count = INT_MAX,
    };
    const int error = list_files(ls);
    *r->oldlenp = ls.to.address() - r->oldp.address();
    return !error && ls.needed > size - sizeof(head) ? ENOMEM : error;
}

static int sysctl_kern_file(const sysctl_request *r, const sysctlnode *)
{
    if (!r->oldp) {
        *r->oldlenp = (nfiles + 10) * sizeof(file) + sizeof(std::uint32_t);
        return 0;
    }
    sysctl_unlock();
    const int error = write_images(r);
    sysctl_relock();
    return error;
}

static int sysctl_kern_file2(const sysctl_request *r, const sysctlnode *node)
{
    if (r->namelen == 1 && r->name[0] == CTL_QUERY)
        return sysctl_query(r, node);
    if (r->namelen != 4)
        return EINVAL;

    const int operation = r->name[0], argument = r->name[1], count = r->name[3];
    const unsigned element = r->name[2];
    const bool good = operation == KERN_FILE_BYFILE  ? argument == 0
                      : operation == KERN_FILE_BYPID ? argument >= -1
                                                     : false;
    if (!good || element == 0 || count < 0)
        return EINVAL;

    sysctl_unlock();
    file_listing ls = {
        .request = r,
        .describe = describe_info,
        .size = sizeof(kinfo_file),
        .element = element,
        .expose = get_expose_address(curproc()) != 0,
        .once = operation == KERN_FILE_BYFILE,
        .only = argument,
        .to = r->oldp,
        .room = r->oldp ? *r->oldlenp : 0,
        .count = count,
    };
    const int error = list_files(ls);
    *r->oldlenp = r->oldp ? ls.needed : ls.needed + 10 * element;
    sysctl_relock();
    return error;
}

void sysctl_file_init()
{
    static constexpr sysctl_item items[] = {
        {.number = KERN_FILE, .name = "file", .type = CTLTYPE_STRUCT, .handler = sysctl_kern_file},
        {.number = KERN_FILE2,
         .name = "file2",
         .type = CTLTYPE_STRUCT,
         .handler = sysctl_kern_file2},
    };
    sysctl_create_items(CTL_KERN, items);
}
