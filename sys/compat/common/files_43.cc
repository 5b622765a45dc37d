/* Files and directories with numbers of 16 and 32 bits, as up to release 4.3. */
#include "abi/dirent.h"
#include "abi/fcntl.h"
#include "compat/common/modules.h"
#include "compat/common/records.h"
#include "kern/alloc/kmem.h"
#include "kern/base/printf.h"
#include "kern/process/proc.h"
#include "kern/sched/switch.h"
#include "kern/syscall/module_call.h"
#include "kern/thread/lwp.h"
#include "lib/libkern/minmax.h"
#include "lib/libkern/string.h"
#include "vfs/calls/directory.h"
#include "vfs/calls/syscalls.h"
#include "vfs/file/vnops.h"

static void complain_once(lwp *l)
{
    static constinit bool complained = false;

    // The exchange sets the flag while testing it, so the message comes once for the whole system,
    // not once for each program.
    if (!std::exchange(complained, true))
        printf("%s[%s:%d]: time_t does not fit\n", "cvttimespec", proc_of(l)->p_comm, l->l_lid);
}

// The common end of the three stat calls. It looks at their error first, because after a failure
// sb holds nothing to convert.
static int copy_out_status(lwp *l, int error, const struct stat &sb, user_ptr<stat43> to)
{
    if (error)
        return error;
    stat43 old = to_old<stat43>(sb);
    // A size of 4 GB or more does not fit in 32 bits; -2 takes its place, rather than low bits
    // that would look like a real size.
    if (sb.st_size > UINT32_MAX)
        old.st_size = -2;
    for (const timespec *time : {&sb.st_atim, &sb.st_mtim, &sb.st_ctim})
        if (time->tv_sec > INT32_MAX)
            complain_once(l);
    return copyout(old, to);
}

struct compat_43_stat_args {
    user_ptr<const char> path;
    user_ptr<stat43> to;
};

static int compat_43_sys_stat(lwp *l, const compat_43_stat_args *uap, register_t *)
{
    struct stat sb;
    const int error = do_sys_statat(AT_FDCWD, uap->path, FOLLOW, &sb);
    return copy_out_status(l, error, sb, uap->to);
}

static int compat_43_sys_lstat(lwp *l, const compat_43_stat_args *uap, register_t *)
{
    struct stat sb;
    const int error = do_sys_statat(AT_FDCWD, uap->path, NOFOLLOW, &sb);
    return copy_out_status(l, error, sb, uap->to);
}

struct compat_43_sys_fstat_args {
    std::int32_t fd;
    user_ptr<stat43> to;
};

static int compat_43_sys_fstat(lwp *l, const compat_43_sys_fstat_args *uap, register_t *)
{
    struct stat sb;
    const int error = do_sys_fstat(uap->fd, &sb);
    return copy_out_status(l, error, sb, uap->to);
}

struct compat_43_sys_truncate_args {
    user_ptr<const char> path;
    std::int32_t length;
};

static int compat_43_sys_truncate(lwp *l, const compat_43_sys_truncate_args *uap,
                                  register_t *retval)
{
    // The zero fills the slot before the 64-bit length, which has to start at an even register.
    // Widening keeps the sign, so a negative length stays negative.
    const sys_truncate_args now = {uap->path, 0, uap->length};
    return sys_truncate(l, &now, retval);
}

struct compat_43_sys_ftruncate_args {
    std::int32_t fd;
    std::int32_t length;
};

static int compat_43_sys_ftruncate(lwp *l, const compat_43_sys_ftruncate_args *uap,
                                   register_t *retval)
{
    const sys_ftruncate_args now = {uap->fd, 0, uap->length};
    return sys_ftruncate(l, &now, retval);
}

struct compat_43_sys_lseek_args {
    std::int32_t fd;
    std::int32_t offset;
    std::int32_t whence;
};

static int compat_43_sys_lseek(lwp *l, const compat_43_sys_lseek_args *uap, register_t *retval)
{
    const sys_lseek_args now = {uap->fd, 0, uap->offset, uap->whence};
    // The native call returns 64 bits in two registers, while the old program expects one and gets
    // the low word.
    register_t place[2] = {}; /* the high word first */
    const int error = sys_lseek(l, &now, place);

    *retval = place[1];
    return error;
}

struct compat_43_sys_creat_args {
    user_ptr<const char> path;
    std::int32_t mode;
};

static int compat_43_sys_creat(lwp *l, const compat_43_sys_creat_args *uap, register_t *retval)
{
    // creat() has no native call of its own to go to: it is open() with these three flags.
    const sys_open_args now = {uap->path, O_WRONLY | O_CREAT | O_TRUNC, uap->mode};
    return sys_open(l, &now, retval);
}

namespace
{

/* A part of a directory, in today's entries. */
class directory_part
{
public:
    explicit directory_part(std::size_t room) : room_(room), text_(kmem_alloc_array<char>(room)) {}
    ~directory_part()
    {
        forget_cookies();
        kmem_free_array(text_, room_);
    }
    // The destructor frees the text and the cookies, so a copy would free them twice.
    directory_part(const directory_part &) = delete;
    directory_part &operator=(const directory_part &) = delete;

    /* What comes next; the file's offset moves behind all of it. */
    int read(file *fp, lwp *l)
    {
        // The last part's cookies go first, since vn_readdir() puts a new array in the same
        // pointer.
        forget_cookies();
        at_ = size_ = entry_ = 0;
        return vn_readdir(fp, text_, UIO_SYSSPACE, room_, &size_, l, &cookies_, &cookie_count_);
    }

    bool is_empty() const { return size_ == 0; }
    // True of an empty part too, so the end of the directory has to be recognised by is_empty().
    bool is_done() const { return at_ >= size_; }

    /* The entry that is next; null: there is no whole one. EIO: it makes no sense. */
    int look(const dirent **entry) const
    {
        const auto *next = reinterpret_cast<const dirent *>(text_ + at_);
        *entry = nullptr;
        // Enough must be left for the fixed fields before the lengths in them can be relied on.
        if (size_ - at_ < int(DIRENT_SIZE(0)))
            return 0;
        // A length of zero would keep the walk in one place for ever; it fails here, being shorter
        // than the smallest entry.
        if (next->d_reclen % 4 != 0 || next->d_reclen < DIRENT_SIZE(next->d_namlen))
            return EIO;
        // An entry cut off by the end of the part is no error: the pointer just stays null.
        if (next->d_reclen <= size_ - at_)
            *entry = next;
        return 0;
    }

    /* Go on to the next one. The offset becomes its place in the directory. */
    void pass(const dirent *entry, off_t *offset)
    {
        *offset = entry_ < cookie_count_ ? cookies_[entry_] : *offset + entry->d_reclen;
        entry_++;
        at_ += entry->d_reclen;
    }

private:
    void forget_cookies()
    {
        // The array is freed by its count, which is therefore cleared only afterwards.
        if (cookies_)
            kmem_free_array(std::exchange(cookies_, nullptr), cookie_count_);
        cookie_count_ = 0;
    }

    std::size_t room_;
    char *text_;
    // at_ counts bytes in text_ and entry_ counts entries in cookies_; pass() must move both
    // together.
    int size_ = 0, at_ = 0;
    off_t *cookies_ = nullptr; /* the place behind each entry */
    int cookie_count_ = 0, entry_ = 0;
};

struct old_directory_buffer {
    user_ptr<char> to;
    std::uint32_t left;
};

} // namespace

/* False: there is no room for it. A frame of its own: reading a directory goes deep. */
[[gnu::noinline]] static bool put_entry(const dirent &entry, old_directory_buffer *buffer,
                                        int *error)
{
    const std::size_t length = min(entry.d_namlen, std::uint16_t{KERNEL_NAME_MAX});
    // Members not named here start as zeroes, which gives the name its end and its padding. A name
    // of 5 letters takes 17 & ~3 = 16 bytes: 8 of fixed fields, 5 of name, one zero and 2 of
    // padding.
    dirent43 old = {
        .d_fileno = std::uint32_t(entry.d_fileno),
        .d_reclen = std::uint16_t((length + 12) & ~std::size_t{3}),
        .d_namlen = std::uint16_t(length),
    };

    // Nothing has been copied or counted yet, so the entry can wait whole for the next call.
    if (old.d_reclen > buffer->left)
        return false;
    memcpy(old.d_name, entry.d_name, length);
    *error = copyout(&old, buffer->to, old.d_reclen);
    buffer->to += old.d_reclen;
    buffer->left -= old.d_reclen;
    return true;
}

/* As many entries as there is room for. The offset ends behind the last of them. */
static int put_entries(directory_part *part, old_directory_buffer *buffer, off_t *offset)
{
    while (!part->is_done()) {
        const dirent *entry;
        int error = part->look(&entry);
        if (error || !entry)
            return error;
        // Entries with file number 0 are free slots: they are not shown, but still move the
        // offset. put_entry() also returns true when the copy failed, so the error has to be
        // looked at next.
        if (entry->d_fileno != 0 && !put_entry(*entry, buffer, &error))
            return 0;
        if (error)
            return error;
        part->pass(entry, offset);
    }
    return 0;
}

struct compat_43_sys_getdirentries_args {
    std::int32_t fd;
    user_ptr<char> buffer;
    std::uint32_t count;
    user_ptr<std::int32_t> base;
};

static int compat_43_sys_getdirentries(lwp *l, const compat_43_sys_getdirentries_args *uap,
                                       register_t *retval)
{
    // The limit for one call, whatever the program asks for; it also bounds what the kernel
    // allocates.
    constexpr std::uint32_t most = 65536;
    struct stat sb;
    vnode_of_fd vp(uap->fd);

    if (vp.error())
        return vp.error();
    file *fp = vp.file();
    if (!(fp->f_flag & FREAD))
        return EBADF;
    if (int error = do_sys_fstat(uap->fd, &sb))
        return error;
    if ((sb.st_mode & S_IFMT) != S_IFDIR)
        return ENOTDIR;

    /* Nothing is locked while the program's memory is written: it may not be there at once. */
    mutex_enter(&fp->f_lock);
    const off_t start = fp->f_offset;
    mutex_exit(&fp->f_lock);
    off_t offset = start;
    old_directory_buffer buffer = {uap->buffer, min(uap->count, most)};
    // At least a block, up to the limit, however small the program's buffer is, so that there is
    // room to read whole entries.
    directory_part part(max(buffer.left, min(std::uint32_t(sb.st_blksize), most)));
    const std::uint32_t room = buffer.left;
    int error = 0;
    // Goes round again only if a whole part gave the program nothing, its entries being free
    // slots. To return 0 bytes then would tell the program that the directory has ended.
    do {
        preempt_point();
        error = part.read(fp, l);
        if (error || part.is_empty())
            break;
        error = put_entries(&part, &buffer, &offset);
    } while (!error && buffer.left == room && part.is_done());
    mutex_enter(&fp->f_lock);
    // read() moved the offset behind all it fetched. It is set back to the end of the last entry
    // passed, or on error to where the call began, so that the next call misses nothing.
    fp->f_offset = error ? start : offset;
    mutex_exit(&fp->f_lock);
    if (error)
        return error;
    *retval = int(room - buffer.left);
    // The program learns where this call began, not where the next one will.
    return copyout(std::int32_t(start), uap->base);
}

// The quota call goes to compat_missing_call, and the empty row ends the table.
constinit const syscall_patch vfs_syscalls_43_syscalls[] = {
    {SYS_compat_43_quota, 0, compat_missing_call},
    module_call<SYS_compat_43_stat, compat_43_sys_stat>,
    module_call<SYS_compat_43_lstat, compat_43_sys_lstat>,
    module_call<SYS_compat_43_fstat, compat_43_sys_fstat>,
    module_call<SYS_compat_43_truncate, compat_43_sys_truncate>,
    module_call<SYS_compat_43_ftruncate, compat_43_sys_ftruncate>,
    module_call<SYS_compat_43_lseek, compat_43_sys_lseek>,
    module_call<SYS_compat_43_creat, compat_43_sys_creat>,
    module_call<SYS_compat_43_getdirentries, compat_43_sys_getdirentries>,
    {},
};
