/*
 * What is told of files, with times of 32 bits, as up to release 5.0; of file systems, as up to
 * 9.0.
 */
#include "abi/fcntl.h"
#include "compat/common/modules.h"
#include "compat/common/records.h"
#include "kern/alloc/kmem.h"
#include "kern/syscall/module_call.h"
#include "vfs/calls/statvfs_buffer.h"
#include "vfs/calls/syscalls.h"
#include "vfs/name/namei.h"

struct compat_50_stat_args {
    user_ptr<const char> path;
    user_ptr<stat50> to;
};

// Fetches the status in today's form and converts it on the way out. If the lookup fails, nothing
// is written to the program.
static int tell_status(user_ptr<const char> path, std::uint32_t follow, user_ptr<stat50> to)
{
    struct stat sb;
    const int error = do_sys_statat(AT_FDCWD, path, follow, &sb);
    return error ? error : copyout_old(sb, to);
}

static int compat_50_sys___stat30(lwp *, const compat_50_stat_args *uap, register_t *)
{
    // FOLLOW reports on what a symbolic link points to; the lstat call below reports on the link
    // itself.
    return tell_status(uap->path, FOLLOW, uap->to);
}

static int compat_50_sys___lstat30(lwp *, const compat_50_stat_args *uap, register_t *)
{
    return tell_status(uap->path, NOFOLLOW, uap->to);
}

struct compat_50_sys___fstat30_args {
    std::int32_t fd;
    user_ptr<stat50> to;
};

static int compat_50_sys___fstat30(lwp *, const compat_50_sys___fstat30_args *uap, register_t *)
{
    struct stat sb;
    const int error = do_sys_fstat(uap->fd, &sb);
    return error ? error : copyout_old(sb, uap->to);
}

struct compat_50_sys___fhstat40_args {
    user_ptr<const void> handle;
    std::uint32_t size;
    user_ptr<stat50> to;
};

// The file is named by a handle instead of a path. Its size comes from the program and goes on to
// do_fhstat() together with it.
static int compat_50_sys___fhstat40(lwp *l, const compat_50_sys___fhstat40_args *uap, register_t *)
{
    struct stat sb;
    const int error = do_fhstat(l, uap->handle, uap->size, &sb);
    return error ? error : copyout_old(sb, uap->to);
}

/* Of the last access and the last modification. */
template <class Set>
static int with_times(user_ptr<const timeval50> from, Set set)
{
    timeval50 old[2];
    timeval times[2];

    // No times were given: the null pointer goes on to the native call, for which it means the
    // present time.
    if (!from)
        return set(nullptr);
    // Both times are fetched in one copy before set runs, so a bad address changes no file.
    if (int error = copyin(from, old, sizeof(old)))
        return error;
    for (int i = 0; i < 2; i++)
        times[i] = from_old(old[i]);
    // The array lives on this stack frame, so set must be done with it when it returns.
    return set(times);
}

struct compat_50_utimes_args {
    user_ptr<const char> path;
    user_ptr<const timeval50> times;
};

static int compat_50_sys_utimes(lwp *, const compat_50_utimes_args *uap, register_t *)
{
    // True follows a symbolic link at the end of the path; lutimes below passes false and changes
    // the link itself.
    return with_times(uap->times,
                      [=](const timeval *times) { return do_sys_utimes(uap->path, true, times); });
}

static int compat_50_sys_lutimes(lwp *, const compat_50_utimes_args *uap, register_t *)
{
    return with_times(uap->times,
                      [=](const timeval *times) { return do_sys_utimes(uap->path, false, times); });
}

struct compat_50_sys_futimes_args {
    std::int32_t fd;
    user_ptr<const timeval50> times;
};

static int compat_50_sys_futimes(lwp *, const compat_50_sys_futimes_args *uap, register_t *)
{
    return with_times(uap->times,
                      [=](const timeval *times) { return do_sys_futimes(uap->fd, times); });
}

struct compat_50_sys_mknod_args {
    user_ptr<const char> path;
    mode_t mode;
    std::uint32_t dev;
};

static int compat_50_sys_mknod(lwp *l, const compat_50_sys_mknod_args *uap, register_t *retval)
{
    // The device number comes in 32 bits and is widened to what today's call takes; being
    // unsigned, it keeps its value.
    const sys___mknod50_args now = {uap->path, uap->mode, uap->dev};
    return sys___mknod50(l, &now, retval);
}

// Each row ties the number of a system call to its handler, and the empty row ends the table. The
// segwait call has no handler above and goes to compat_missing_call.
constinit const syscall_patch vfs_syscalls_50_syscalls[] = {
    module_call<SYS_compat_50___stat30, compat_50_sys___stat30>,
    module_call<SYS_compat_50___fstat30, compat_50_sys___fstat30>,
    module_call<SYS_compat_50___lstat30, compat_50_sys___lstat30>,
    module_call<SYS_compat_50___fhstat40, compat_50_sys___fhstat40>,
    module_call<SYS_compat_50_utimes, compat_50_sys_utimes>,
    {SYS_compat_50_lfs_segwait, 0, compat_missing_call},
    module_call<SYS_compat_50_futimes, compat_50_sys_futimes>,
    module_call<SYS_compat_50_lutimes, compat_50_sys_lutimes>,
    module_call<SYS_compat_50_mknod, compat_50_sys_mknod>,
    {},
};

// Converts one record and writes it to the program. All four calls for file systems below end
// here, so the old layout is dealt with in one place.
static int copyout_statvfs90(const statvfs &sb, user_ptr<char> to)
{
    // The record holds the names of the mount and is large for a kernel stack, so it is built on
    // the heap.
    auto *old = kmem_new<statvfs90>();
    write_old_record(old_record<statvfs90>::rules, &sb, old);
    const int error = copyout(*old, to.as<statvfs90>());
    // Freed before the result is looked at, so a failed copy leaks nothing.
    kmem_delete(old);
    return error;
}

struct compat_90_sys_getvfsstat_args {
    user_ptr<char> buffer;
    std::uint32_t size;
    std::int32_t flags;
};

static int compat_90_sys_getvfsstat(lwp *l, const compat_90_sys_getvfsstat_args *uap,
                                    register_t *count)
{
    // The native call goes through the mounts and uses copyout for each record it hands over.
    // entry_size must be the size of what copyout writes, or the records in the program's buffer
    // would overlap or leave gaps.
    return do_sys_getvfsstat(l,
                             {.buffer = uap->buffer,
                              .size = uap->size,
                              .entry_size = sizeof(statvfs90),
                              .copyout = copyout_statvfs90,
                              .flags = uap->flags},
                             count);
}

struct compat_90_sys_statvfs1_args {
    user_ptr<const char> path;
    user_ptr<char> to;
    std::int32_t flags;
};

static int compat_90_sys_statvfs1(lwp *l, const compat_90_sys_statvfs1_args *uap, register_t *)
{
    // The handle is constant, but not the record behind it, which the native call fills and *sb
    // then reads.
    const statvfs_buffer sb;
    const int error = do_sys_pstatvfs(l, uap->path, uap->flags, sb);
    return error ? error : copyout_statvfs90(*sb, uap->to);
}

struct compat_90_sys_fstatvfs1_args {
    std::int32_t fd;
    user_ptr<char> to;
    std::int32_t flags;
};

static int compat_90_sys_fstatvfs1(lwp *l, const compat_90_sys_fstatvfs1_args *uap, register_t *)
{
    const statvfs_buffer sb;
    const int error = do_sys_fstatvfs(l, uap->fd, uap->flags, sb);
    // The program's buffer is written only after success.
    return error ? error : copyout_statvfs90(*sb, uap->to);
}

struct compat_90_sys_fhstatvfs1_args {
    user_ptr<const void> handle;
    // This is the size of the handle, not of the buffer behind to, which must have room for a
    // whole statvfs90.
    std::uint32_t size;
    user_ptr<char> to;
    std::int32_t flags;
};

static int compat_90_sys_fhstatvfs1(lwp *l, const compat_90_sys_fhstatvfs1_args *uap, register_t *)
{
    const statvfs_buffer sb;
    const int error = do_fhstatvfs(l, uap->handle, uap->size, uap->flags, sb);
    return error ? error : copyout_statvfs90(*sb, uap->to);
}

// These calls differ from the native ones only in the layout of the record they write. As above,
// the empty row ends the table.
constinit const syscall_patch vfs_syscalls_90_syscalls[] = {
    module_call<SYS_compat_90_getvfsstat, compat_90_sys_getvfsstat>,
    module_call<SYS_compat_90_statvfs1, compat_90_sys_statvfs1>,
    module_call<SYS_compat_90_fstatvfs1, compat_90_sys_fstatvfs1>,
    module_call<SYS_compat_90_fhstatvfs1, compat_90_sys_fhstatvfs1>,
    {},
};
