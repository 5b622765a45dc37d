/*
 * System calls for files by name and for the names themselves. A call whose arguments are those of
 * another one shares its record.
 */
#pragma once

#include "abi/stat.h"
#include "abi/statvfs.h"
#include "io/descriptor/syscalls.h"
#include "kern/base/user_ptr.h"
#include "uvm/uio.h"
#include <array>

struct file;
struct kauth_cred;
struct lwp;
struct mount;
struct pathbuf;
struct vnode;

/* The fields of a record stand in the order of the call's arguments, and programs already built
   rely on that order and on the widths; adding, reordering or widening a field breaks them. A
   user_ptr is still an address in the program: what it points at has to be brought in with copyin
   or copyinstr, or filled with copyout. */
struct sys_open_args {
    user_ptr<const char> path;
    std::int32_t flags;
    std::int32_t mode;
};

/* The descriptor names the directory where a relative path begins; AT_FDCWD stands for the current
   directory, and an absolute path makes the descriptor irrelevant. The same holds for the other
   calls with "at" in their names. */
struct sys_openat_args {
    std::int32_t fd;
    user_ptr<const char> path;
    std::int32_t oflags;
    std::int32_t mode;
};

struct sys___getcwd_args {
    user_ptr<char> bufp;
    std::uint32_t length;
};

/* With 32-bit pointers, path and mode take eight bytes, so the 64-bit dev starts on a multiple of
   eight without padding. */
struct sys___mknod50_args {
    user_ptr<const char> path;
    mode_t mode;
    dev_t dev;
};

struct sys_mknodat_args {
    std::int32_t fd;
    user_ptr<const char> path;
    mode_t mode;
    /* Three fields of four bytes come before, twelve in all, so pad brings dev to byte 16. It
       carries nothing for the call, but taking it out would move dev away from where the program
       has put it. */
    std::int32_t pad;
    dev_t dev;
};

/* mkfifo, mkdir, chmod and lchmod all take a name and a mode from here, so a change reaches all
   four handlers. */
struct sys_mkfifo_args {
    user_ptr<const char> path;
    mode_t mode;
};
using sys_mkdir_args = sys_mkfifo_args;
using sys_chmod_args = sys_mkfifo_args;

struct sys_mkfifoat_args {
    std::int32_t fd;
    user_ptr<const char> path;
    mode_t mode;
};

/* For link, path is an existing file and link the new name. For symlink, path is the text to store
   in the new link, and nothing by that name has to exist. */
struct sys_link_args {
    user_ptr<const char> path;
    user_ptr<const char> link;
};
using sys_symlink_args = sys_link_args;

struct sys_linkat_args {
    std::int32_t fd1;
    user_ptr<const char> name1;
    std::int32_t fd2;
    user_ptr<const char> name2;
    std::int32_t flags;
};

/* The descriptor stands between the paths because it belongs to path2, the link to be made; path1
   is text to store and is not looked up. */
struct sys_symlinkat_args {
    user_ptr<const char> path1;
    std::int32_t fd;
    user_ptr<const char> path2;
};

/* Only a path. */
struct sys_unlink_args {
    /* rmdir, undelete, revoke, chdir and chroot take this record too, so a field added for unlink
       alone would change them all. */
    user_ptr<const char> path;
};

struct sys_unlinkat_args {
    std::int32_t fd;
    user_ptr<const char> path;
    std::int32_t flag;
};

/* Shared by rename and __posix_rename: a difference between the two has to lie in their handlers,
   since the record cannot tell which one was called. */
struct sys_rename_args {
    user_ptr<const char> from;
    user_ptr<const char> to;
};

struct sys_renameat_args {
    std::int32_t fromfd;
    user_ptr<const char> from;
    std::int32_t tofd;
    user_ptr<const char> to;
};

/* stat and lstat both use it, so whether a symbolic link at the end of the path is followed
   depends on the call and not on a field. fstatat has its flag for that. */
struct sys___stat50_args {
    user_ptr<const char> path;
    user_ptr<struct stat> ub;
};

struct sys_fstatat_args {
    std::int32_t fd;
    user_ptr<const char> path;
    user_ptr<struct stat> buf;
    std::int32_t flag;
};

/* Here flags holds the rights to be tested, which faccessat calls amode; the flag of faccessat has
   no counterpart. */
struct sys_access_args {
    user_ptr<const char> path;
    std::int32_t flags;
};

struct sys_faccessat_args {
    std::int32_t fd;
    user_ptr<const char> path;
    std::int32_t amode;
    std::int32_t flag;
};

struct sys_fchmod_args {
    std::int32_t fd;
    mode_t mode;
};

struct sys_fchmodat_args {
    std::int32_t fd;
    user_ptr<const char> path;
    mode_t mode;
    std::int32_t flag;
};

/* Used by chown, lchown and the __posix_ forms of both. An id of -1, which in these unsigned types
   is the largest value, leaves that id as it is. */
struct sys_chown_args {
    user_ptr<const char> path;
    uid_t uid;
    gid_t gid;
};

struct sys_fchown_args {
    std::int32_t fd;
    uid_t uid;
    gid_t gid;
};

struct sys_fchownat_args {
    std::int32_t fd;
    user_ptr<const char> path;
    uid_t owner;
    gid_t group;
    std::int32_t flag;
};

struct sys_chflags_args {
    user_ptr<const char> path;
    std::uint32_t flags;
};

struct sys_fchflags_args {
    std::int32_t fd;
    std::uint32_t flags;
};

struct sys___utimes50_args {
    user_ptr<const char> path;
    user_ptr<const timeval> tptr; /* two of them, as below */
};

struct sys___futimes50_args {
    std::int32_t fd;
    /* Points at two entries, the access time first and then the modification time; null asks for
       the current time. */
    user_ptr<const timeval> tptr;
};

/* Finer than the utimes calls, in nanoseconds. Each of the two times may also say for itself, with
   UTIME_NOW or UTIME_OMIT in tv_nsec, that it is to be now or to be left alone. */
struct sys_utimensat_args {
    std::int32_t fd;
    user_ptr<const char> path;
    user_ptr<const timespec> tptr;
    std::int32_t flag;
};

struct sys_futimens_args {
    std::int32_t fd;
    user_ptr<const timespec> tptr;
};

/* count is the room in buf. The text of the link is given back without a terminating null, so the
   program has to go by the returned length. */
struct sys_readlink_args {
    user_ptr<const char> path;
    user_ptr<char> buf;
    std::uint32_t count;
};

struct sys_readlinkat_args {
    std::int32_t fd;
    user_ptr<const char> path;
    user_ptr<char> buf;
    std::uint32_t bufsize;
};

struct sys_pathconf_args {
    user_ptr<const char> path;
    std::int32_t name;
};

struct sys_umask_args {
    mode_t newmask;
};

struct sys_lseek_args {
    std::int32_t fd;
    std::int32_t pad;
    off_t offset;
    std::int32_t whence;
};

/* Inheriting puts the arguments of read first, in their own order, with pad and offset after them.
   A field added to sys_read_args would therefore move the offset here as well. */
struct sys_pread_args : sys_read_args {
    std::int32_t pad;
    off_t offset;
};

struct sys_pwrite_args : sys_write_args {
    std::int32_t pad;
    off_t offset;
};

/* pwritev shares it. iovcnt counts the iovec entries at iovp, not bytes; the entries lie in the
   program and hold addresses there, so they must be copied in before use. */
struct sys_preadv_args {
    std::int32_t fd;
    user_ptr<const iovec> iovp;
    std::int32_t iovcnt;
    std::int32_t pad;
    off_t offset;
};

struct sys_truncate_args {
    user_ptr<const char> path;
    std::int32_t pad;
    off_t length;
};

struct sys_ftruncate_args {
    std::int32_t fd;
    std::int32_t pad;
    off_t length;
};

/* Only a descriptor. */
struct sys_fsync_args {
    /* Also for fdatasync, fchdir and fchroot; for the last two it has to be the descriptor of a
       directory. */
    std::int32_t fd;
};

/* No pad is needed, since fd and flags already fill the eight bytes before start. */
struct sys_fsync_range_args {
    std::int32_t fd;
    std::int32_t flags;
    off_t start;
    off_t length;
};

struct sys_fdiscard_args {
    std::int32_t fd;
    std::int32_t pad;
    off_t pos;
    off_t len;
};

struct sys___getdents30_args {
    std::int32_t fd;
    user_ptr<char> buf;
    std::uint32_t count;
};

struct sys___statvfs190_args {
    user_ptr<const char> path;
    user_ptr<statvfs> buf;
    std::int32_t flags;
};

struct sys___fstatvfs190_args {
    std::int32_t fd;
    user_ptr<statvfs> buf;
    std::int32_t flags;
};

/* bufsize is in bytes, not entries. With a null buf the call just answers with the number of
   mounts, so a program can ask for that first. */
struct sys___getvfsstat90_args {
    user_ptr<statvfs> buf;
    std::uint32_t bufsize;
    std::int32_t flags;
};

struct sys___mount50_args {
    user_ptr<const char> type;
    user_ptr<const char> path;
    std::int32_t flags;
    user_ptr<void> data;
    std::uint32_t data_len;
};

struct sys_unmount_args {
    user_ptr<const char> path;
    std::int32_t flags;
};

/* The types of file systems by the numbers that they once had; null: there is none. */
extern const std::array<const char *, 10> mountcompatnames;

/* All mounts: so many bytes for entries of a size, and how one is copied out. */
struct vfsstat_request {
    user_ptr<char> buffer;
    std::size_t size;
    /* The step from one entry to the next, which need not be sizeof(statvfs) when the program
       expects another layout. With a size of 1000 and an entry_size of 300, three whole entries
       fit. */
    std::size_t entry_size;
    /* Turns the kernel's record into the layout that the program expects and stores it at "to";
       the result is an error number, 0 for success. */
    int (*copyout)(const statvfs &, user_ptr<char> to);
    int flags;
};

extern "C" {
/* The handlers have one shape: the calling thread, the record, and a place for the value that the
   program gets. What the function itself returns is an error number, or 0. With C linkage, two of
   them cannot share a name and differ in their arguments alone. */
int sys_open(lwp *, const sys_open_args *, register_t *);
int sys_openat(lwp *, const sys_openat_args *, register_t *);
int sys_sync(lwp *, const void *, register_t *);
int sys___getcwd(lwp *, const sys___getcwd_args *, register_t *);

int sys___mknod50(lwp *, const sys___mknod50_args *, register_t *);
int sys_mknodat(lwp *, const sys_mknodat_args *, register_t *);
int sys_mkfifo(lwp *, const sys_mkfifo_args *, register_t *);
int sys_mkfifoat(lwp *, const sys_mkfifoat_args *, register_t *);
int sys_link(lwp *, const sys_link_args *, register_t *);
int sys_linkat(lwp *, const sys_linkat_args *, register_t *);
int sys_symlink(lwp *, const sys_symlink_args *, register_t *);
int sys_symlinkat(lwp *, const sys_symlinkat_args *, register_t *);
int sys_unlink(lwp *, const sys_unlink_args *, register_t *);
int sys_unlinkat(lwp *, const sys_unlinkat_args *, register_t *);
int sys_rmdir(lwp *, const sys_unlink_args *, register_t *);
int sys_mkdir(lwp *, const sys_mkdir_args *, register_t *);
int sys_mkdirat(lwp *, const sys_mkfifoat_args *, register_t *);
int sys_undelete(lwp *, const sys_unlink_args *, register_t *);
int sys_rename(lwp *, const sys_rename_args *, register_t *);
int sys___posix_rename(lwp *, const sys_rename_args *, register_t *);
int sys_renameat(lwp *, const sys_renameat_args *, register_t *);

int sys___stat50(lwp *, const sys___stat50_args *, register_t *);
int sys___lstat50(lwp *, const sys___stat50_args *, register_t *);
int sys_fstatat(lwp *, const sys_fstatat_args *, register_t *);
int sys_access(lwp *, const sys_access_args *, register_t *);
int sys_faccessat(lwp *, const sys_faccessat_args *, register_t *);
int sys_chmod(lwp *, const sys_chmod_args *, register_t *);
int sys_lchmod(lwp *, const sys_chmod_args *, register_t *);
int sys_fchmod(lwp *, const sys_fchmod_args *, register_t *);
int sys_fchmodat(lwp *, const sys_fchmodat_args *, register_t *);
int sys_chown(lwp *, const sys_chown_args *, register_t *);
int sys_lchown(lwp *, const sys_chown_args *, register_t *);
int sys_fchown(lwp *, const sys_fchown_args *, register_t *);
int sys_fchownat(lwp *, const sys_fchownat_args *, register_t *);
int sys___posix_chown(lwp *, const sys_chown_args *, register_t *);
int sys___posix_lchown(lwp *, const sys_chown_args *, register_t *);
int sys___posix_fchown(lwp *, const sys_fchown_args *, register_t *);
int sys_chflags(lwp *, const sys_chflags_args *, register_t *);
int sys_lchflags(lwp *, const sys_chflags_args *, register_t *);
int sys_fchflags(lwp *, const sys_fchflags_args *, register_t *);
int sys___utimes50(lwp *, const sys___utimes50_args *, register_t *);
int sys___lutimes50(lwp *, const sys___utimes50_args *, register_t *);
int sys___futimes50(lwp *, const sys___futimes50_args *, register_t *);
int sys_utimensat(lwp *, const sys_utimensat_args *, register_t *);
int sys_futimens(lwp *, const sys_futimens_args *, register_t *);
int sys_readlink(lwp *, const sys_readlink_args *, register_t *);
int sys_readlinkat(lwp *, const sys_readlinkat_args *, register_t *);
int sys_pathconf(lwp *, const sys_pathconf_args *, register_t *);
int sys_lpathconf(lwp *, const sys_pathconf_args *, register_t *);
int sys_umask(lwp *, const sys_umask_args *, register_t *);

int sys_lseek(lwp *, const sys_lseek_args *, register_t *);
int sys_pread(lwp *, const sys_pread_args *, register_t *);
int sys_pwrite(lwp *, const sys_pwrite_args *, register_t *);
int sys_preadv(lwp *, const sys_preadv_args *, register_t *);
int sys_pwritev(lwp *, const sys_preadv_args *, register_t *);
int sys_truncate(lwp *, const sys_truncate_args *, register_t *);
int sys_ftruncate(lwp *, const sys_ftruncate_args *, register_t *);
int sys_fsync(lwp *, const sys_fsync_args *, register_t *);
int sys_fdatasync(lwp *, const sys_fsync_args *, register_t *);
int sys_fsync_range(lwp *, const sys_fsync_range_args *, register_t *);
int sys_posix_fallocate(lwp *, const sys_fdiscard_args *, register_t *);
int sys_fdiscard(lwp *, const sys_fdiscard_args *, register_t *);
int sys_revoke(lwp *, const sys_unlink_args *, register_t *);
int sys___getdents30(lwp *, const sys___getdents30_args *, register_t *);

int sys_chdir(lwp *, const sys_unlink_args *, register_t *);
int sys_fchdir(lwp *, const sys_fsync_args *, register_t *);
int sys_chroot(lwp *, const sys_unlink_args *, register_t *);
int sys_fchroot(lwp *, const sys_fsync_args *, register_t *);
int sys___statvfs190(lwp *, const sys___statvfs190_args *, register_t *);
int sys___fstatvfs190(lwp *, const sys___fstatvfs190_args *, register_t *);
int sys___getvfsstat90(lwp *, const sys___getvfsstat90_args *, register_t *);
int sys___mount50(lwp *, const sys___mount50_args *, register_t *);
int sys_unmount(lwp *, const sys_unmount_args *, register_t *);

/* Open a file as a new descriptor of the current process. The directory may be null. */
int do_open(lwp *, vnode *directory, pathbuf *, int flags, int mode, int *fd);
/* Put an opened and locked vnode into a new file; on an error, everything is given back. */
int open_setfp(lwp *, file *, vnode *, int fd, int flags);

int dorevoke(vnode *, kauth_cred *); /* EPERM: neither the owner nor allowed to */
/* A mount as the thread sees it. EPERM: outside its root, unless it may be shown as "/". */
int dostatvfs(mount *, statvfs *, lwp *, int mode, bool show_outside);
int do_vnode_statvfs(vnode *, statvfs *, lwp *, int mode); /* the one where the vnode is */

/* For calls whose records look different from today's; the times, two of them, may be null. */
int do_sys_statat(int fdat, user_ptr<const char> path, std::uint32_t follow, struct stat *);
/* The handle is still in the program, but the result goes to a record in the kernel, which the
   caller then converts and copies out itself. */
int do_fhstat(lwp *, user_ptr<const void> handle, std::size_t size, struct stat *);
/* times is a plain pointer, unlike tptr in the records above: the caller has already copied the
   two entries in. */
int do_sys_utimes(user_ptr<const char> path, bool follow, const timeval *times);
int do_sys_futimes(int fd, const timeval *times);
int do_sys_pstatvfs(lwp *, user_ptr<const char> path, int flags, statvfs *);
int do_sys_fstatvfs(lwp *, int fd, int flags, statvfs *);
int do_fhstatvfs(lwp *, user_ptr<const void> handle, std::size_t size, int flags, statvfs *);
int do_sys_getvfsstat(lwp *, const vfsstat_request &, register_t *count);
}

/* fh_size is an address here because it works both ways: the program gives the room at fhp and
   gets back the size of the handle. In the three records that follow it is a plain number. */
struct sys___getfh30_args {
    user_ptr<const char> fname;
    user_ptr<void> fhp;
    user_ptr<std::uint32_t> fh_size;
};

struct sys___fhopen40_args {
    user_ptr<const void> fhp;
    std::uint32_t fh_size;
    std::int32_t flags;
};

struct sys___fhstat50_args {
    user_ptr<const void> fhp;
    std::uint32_t fh_size;
    user_ptr<struct stat> sb;
};

struct sys___fhstatvfs190_args {
    user_ptr<const void> fhp;
    std::uint32_t fh_size;
    user_ptr<statvfs> buf;
    std::int32_t flags;
};

/* args points at a quotactl_args, which the handler copies in; the operation in it settles which
   of its words are addresses in turn. */
struct sys___quotactl_args {
    user_ptr<const char> path;
    user_ptr<void> args;
};

struct sys_extattrctl_args {
    user_ptr<const char> path;
    std::int32_t cmd;
    user_ptr<const char> filename;
    std::int32_t attrnamespace;
    user_ptr<const char> attrname;
};

/* Four calls use it: set and get, each for the file that the path leads to or for a symbolic link
   itself. data is not const because get writes there. */
struct sys_extattr_set_file_args {
    user_ptr<const char> path;
    std::int32_t attrnamespace;
    user_ptr<const char> attrname;
    user_ptr<void> data;
    std::uint32_t nbytes;
};

struct sys_extattr_delete_file_args {
    user_ptr<const char> path;
    std::int32_t attrnamespace;
    user_ptr<const char> attrname;
};

struct sys_extattr_list_file_args {
    user_ptr<const char> path;
    std::int32_t attrnamespace;
    user_ptr<void> data;
    std::uint32_t nbytes;
};

struct sys_extattr_set_fd_args {
    std::int32_t fd;
    std::int32_t attrnamespace;
    user_ptr<const char> attrname;
    user_ptr<void> data;
    std::uint32_t nbytes;
};

struct sys_extattr_delete_fd_args {
    std::int32_t fd;
    std::int32_t attrnamespace;
    user_ptr<const char> attrname;
};

struct sys_extattr_list_fd_args {
    std::int32_t fd;
    std::int32_t attrnamespace;
    user_ptr<void> data;
    std::uint32_t nbytes;
};

/* flags can ask that the attribute be new or that it exist already, with XATTR_CREATE or
   XATTR_REPLACE. Getting offers no such choice, and its record below lacks the field. */
struct sys_setxattr_args {
    user_ptr<const char> path;
    user_ptr<const char> name;
    user_ptr<void> value;
    std::uint32_t size;
    std::int32_t flags;
};

struct sys_getxattr_args {
    user_ptr<const char> path;
    user_ptr<const char> name;
    user_ptr<void> value;
    std::uint32_t size;
};

struct sys_listxattr_args {
    user_ptr<const char> path;
    user_ptr<void> list;
    std::uint32_t size;
};

struct sys_removexattr_args {
    user_ptr<const char> path;
    user_ptr<const char> name;
};

struct sys_fsetxattr_args {
    std::int32_t fd;
    user_ptr<const char> name;
    user_ptr<void> value;
    std::uint32_t size;
    std::int32_t flags;
};

struct sys_fgetxattr_args {
    std::int32_t fd;
    user_ptr<const char> name;
    user_ptr<void> value;
    std::uint32_t size;
};

struct sys_flistxattr_args {
    std::int32_t fd;
    user_ptr<void> list;
    std::uint32_t size;
};

struct sys_fremovexattr_args {
    std::int32_t fd;
    user_ptr<const char> name;
};

/* Six calls share it: get, set and aclcheck, each for a file and for a link. aclp is input for
   some and output for get, so it is not const. */
struct sys___acl_get_file_args {
    user_ptr<const char> path;
    std::int32_t type;
    user_ptr<void> aclp;
};

struct sys___acl_delete_file_args {
    user_ptr<const char> path;
    std::int32_t type;
};

struct sys___acl_get_fd_args {
    std::int32_t fd;
    std::int32_t type;
    user_ptr<void> aclp;
};

struct sys___acl_delete_fd_args {
    std::int32_t fd;
    std::int32_t type;
};

extern "C" {
int sys___getfh30(lwp *, const sys___getfh30_args *, register_t *);
int sys___fhopen40(lwp *, const sys___fhopen40_args *, register_t *);
int sys___fhstat50(lwp *, const sys___fhstat50_args *, register_t *);
int sys___fhstatvfs190(lwp *, const sys___fhstatvfs190_args *, register_t *);

int sys___quotactl(lwp *, const sys___quotactl_args *, register_t *);
int sys_extattrctl(lwp *, const sys_extattrctl_args *, register_t *);
int sys_extattr_set_file(lwp *, const sys_extattr_set_file_args *, register_t *);
int sys_extattr_get_file(lwp *, const sys_extattr_set_file_args *, register_t *);
int sys_extattr_delete_file(lwp *, const sys_extattr_delete_file_args *, register_t *);
int sys_extattr_list_file(lwp *, const sys_extattr_list_file_args *, register_t *);
/* The link forms take the same records as the file forms, so following a link or not is settled by
   which handler runs. */
int sys_extattr_set_link(lwp *, const sys_extattr_set_file_args *, register_t *);
int sys_extattr_get_link(lwp *, const sys_extattr_set_file_args *, register_t *);
int sys_extattr_delete_link(lwp *, const sys_extattr_delete_file_args *, register_t *);
int sys_extattr_list_link(lwp *, const sys_extattr_list_file_args *, register_t *);
int sys_extattr_set_fd(lwp *, const sys_extattr_set_fd_args *, register_t *);
int sys_extattr_get_fd(lwp *, const sys_extattr_set_fd_args *, register_t *);
int sys_extattr_delete_fd(lwp *, const sys_extattr_delete_fd_args *, register_t *);
int sys_extattr_list_fd(lwp *, const sys_extattr_list_fd_args *, register_t *);
int sys_setxattr(lwp *, const sys_setxattr_args *, register_t *);
int sys_getxattr(lwp *, const sys_getxattr_args *, register_t *);
int sys_listxattr(lwp *, const sys_listxattr_args *, register_t *);
int sys_removexattr(lwp *, const sys_removexattr_args *, register_t *);
int sys_lsetxattr(lwp *, const sys_setxattr_args *, register_t *);
int sys_lgetxattr(lwp *, const sys_getxattr_args *, register_t *);
int sys_llistxattr(lwp *, const sys_listxattr_args *, register_t *);
int sys_lremovexattr(lwp *, const sys_removexattr_args *, register_t *);
int sys_fsetxattr(lwp *, const sys_fsetxattr_args *, register_t *);
int sys_fgetxattr(lwp *, const sys_fgetxattr_args *, register_t *);
int sys_flistxattr(lwp *, const sys_flistxattr_args *, register_t *);
int sys_fremovexattr(lwp *, const sys_fremovexattr_args *, register_t *);

int sys___acl_get_file(lwp *, const sys___acl_get_file_args *, register_t *);
int sys___acl_set_file(lwp *, const sys___acl_get_file_args *, register_t *);
int sys___acl_delete_file(lwp *, const sys___acl_delete_file_args *, register_t *);
int sys___acl_aclcheck_file(lwp *, const sys___acl_get_file_args *, register_t *);
int sys___acl_get_link(lwp *, const sys___acl_get_file_args *, register_t *);
int sys___acl_set_link(lwp *, const sys___acl_get_file_args *, register_t *);
int sys___acl_delete_link(lwp *, const sys___acl_delete_file_args *, register_t *);
int sys___acl_aclcheck_link(lwp *, const sys___acl_get_file_args *, register_t *);
int sys___acl_get_fd(lwp *, const sys___acl_get_fd_args *, register_t *);
int sys___acl_set_fd(lwp *, const sys___acl_get_fd_args *, register_t *);
int sys___acl_delete_fd(lwp *, const sys___acl_delete_fd_args *, register_t *);
int sys___acl_aclcheck_fd(lwp *, const sys___acl_get_fd_args *, register_t *);
}
