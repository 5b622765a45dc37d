/* The open files of all processes, for programs to see: kern.file and kern.file2. */
#include "abi/errno.h"
#include "abi/fileinfo.h"
#include "io/descriptor/fd_impl.h"
#include "io/descriptor/file_listing.h"
#include "kern/alloc/kmem.h"
#include "kern/auth/kauth.h"
#include "kern/process/life/hold.h"
#include "kern/process/life/pidtable.h"
#include "kern/signal/in_sleep.h"
#include "kern/sysctl/records.h"
#include "kern/sysctl/sysctl.h"
#include "kern/thread/head.h"
#include "kern/time/clock/ticks.h"
#include "lib/libkern/string.h"
#include "vfs/vnode/vnode.h"
#include <bit>
#include <climits>

enum : int {
    KERN_FILE = 15,
    KERN_FILE2 = 77,

    KERN_FILE_BYFILE = 1, /* the first component of kern.file2: every file once */
    KERN_FILE_BYPID = 2,  /* every descriptor, of one process or all */
};

namespace
{

/*
 * The files that a listing has shown, for each to be in it once. It is a table of addresses, of
 * which half are free at least. A new file at the address of one that was closed meanwhile is not
 * shown, nor are those that come when the table has its share.
 */
class shown_files
{
public:
    explicit shown_files(unsigned most)
        : bits_(std::bit_width(2 * most)), places_(kmem_zalloc_array<const file *>(1u << bits_)),
          left_(most)
    {
    }
    ~shown_files() { kmem_free_array(places_, 1u << bits_); }
    shown_files(const shown_files &) = delete;
    shown_files &operator=(const shown_files &) = delete;

    /* Whether this is the first time. */
    bool add(const file *fp)
    {
        unsigned i = reinterpret_cast<std::uintptr_t>(fp) * 0x9e3779b1u >> (32 - bits_);
        while (places_[i] && places_[i] != fp)
            i = (i + 1) & ((1u << bits_) - 1);
        if (places_[i] || left_ == 0)
            return false;
        places_[i] = fp;
        left_--;
        return true;
    }

private:
    const unsigned bits_;
    const file **const places_;
    unsigned left_;
};

/* A listing on its way: nothing is copied out while a process is held. */
struct listing_walk {
    file_listing &ls;
    sysctl_records records;
    shown_files shown; /* when files are listed once */
    unsigned since = getticks();
};

} // namespace

static void describe_image(const file_listing &ls, const proc *, unsigned, const fdfile *,
                           const file *fp, void *record)
{
    auto image = static_cast<file *>(record);
    auto word = [&](std::size_t offset) -> std::uint32_t & {
        return *reinterpret_cast<std::uint32_t *>(static_cast<char *>(record) + offset);
    };

    memcpy(image, fp, sizeof(file));
    memset(static_cast<void *>(&image->f_lock), 0, sizeof(image->f_lock));
    image->f_heard = 0; /* a mark of listings has its place there */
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

static void list_open_file(listing_walk &walk, const proc *p, unsigned fd, const fdfile *ff,
                           file *fp) REQUIRES(p->p_fd->fd_lock)
{
    file_listing &ls = walk.ls;
    const bool wanted = ls.room >= ls.element && ls.count > 0;
    ls.needed += ls.element;
    if (ls.count > 0 && ls.count != INT_MAX)
        ls.count--;
    if (!wanted)
        return;

    ls.room -= ls.element;
    void *record = walk.records.add();
    mutex_guard guard(fp->f_lock);
    ls.describe(ls, p, fd, ff, fp, record);
}

/* From this descriptor on. The result is the next one, if the walk has to pause, or else -1. */
static int list_descriptors(listing_walk &walk, const proc *p, unsigned fd)
{
    const file_listing &ls = walk.ls;
    filedesc *fdp = p->p_fd;
    mutex_guard guard(fdp->fd_lock);

    for (; fd < fdp->fd_dt->dt_nfiles; fd++) {
        const fdfile *ff = fdp->fd_dt->dt_ff[fd];
        file *fp = ff ? ff->ff_file : nullptr;
        if (!fp || (ls.wants && !ls.wants(ls, fp)))
            continue;
        if (walk.records.is_full())
            return int(fd);
        if (!ls.once || walk.shown.add(fp))
            list_open_file(walk, p, fd, ff, fp);
    }
    return -1;
}

static bool may_see_files(proc *p)
{
    mutex_guard guard(*p->p_lock);
    return kauth_authorize_process(cred_of(curlwp), KAUTH_PROCESS_SEE, p,
                                   KAUTH_ARG(KAUTH_REQ_PROCESS_SEE_OPENFILES)) == 0;
}

/*
 * The process may end during a pause. One that then has both its number and its place in memory is
 * new, and nobody misses a part of its files.
 */
static int list_process(listing_walk &walk, proc *p) LETS_GO(proc_lock)
{
    const file_listing &ls = walk.ls;
    const pid_t pid = p->p_pid;
    int fd = 0;

    if (p->p_stat == SIDL || (ls.only > 0 && pid != ls.only))
        return 0;
    for (;;) {
        if (!ls.wants && !may_see_files(p))
            return 0;
        {
            const process_hold held(p);
            if (!held)
                return 0;
            mutex_exit(&proc_lock);
            fd = list_descriptors(walk, p, unsigned(fd));
            mutex_enter(&proc_lock);
        }
        mutex_exit(&proc_lock);
        int error = fd < 0 ? 0 : walk.records.copy_out();
        preempt_after_tick(&walk.since);
        if (is_killed(curlwp))
            error = EINTR;
        mutex_enter(&proc_lock);
        if (fd < 0 || error || proc_find(pid) != p)
            return error;
    }
}

int list_files(file_listing &ls)
{
    listing_walk walk = {
        ls, {ls.request->l, ls.size, ls.element, ls.to}, shown_files(ls.once ? nfiles + 10 : 0)};
    int error = proclist_foreach_call(
        &allproc,
        [](proc *p, void *argument) LETS_GO(proc_lock) {
            auto &walk = *static_cast<listing_walk *>(argument);
            return list_process(walk, p);
        },
        &walk);
    if (!error)
        error = walk.records.copy_out();
    ls.to = walk.records.end();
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
    const tree_unlocked open;
    return write_images(r);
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

    const tree_unlocked open;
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
