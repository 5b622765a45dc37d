/*
 * Open files: what a descriptor stands for, whatever it is - a file on a disk, a socket, a
 * pipe, a device. The operations lead to the object.
 *
 * A file is taken from a cache without references, gets its first one when it is put into a
 * descriptor table, and ends with the last. `f_lock` guards the references. Flags that several
 * threads may change at once are changed atomically.
 */
#pragma once

#include "abi/types.h"
#include "io/descriptor/open_flags.h"
#include "kern/sync/mutex.h"
#include "lib/libkern/list.h"

struct file;
struct kauth_cred;
struct knote;
struct stat;
struct sys_read_args;
struct sys_write_args;
struct uio;
struct uvm_object;
template <class T>
struct pool_cache_of;

enum file_type : unsigned {
    DTYPE_VNODE = 1,
    DTYPE_SOCKET = 2,
    DTYPE_PIPE = 3,
    DTYPE_KQUEUE = 4,
    DTYPE_MISC = 5, /* a device's own */
    DTYPE_MQUEUE = 7,
    DTYPE_SEM = 8,
    DTYPE_EVENTFD = 9,
    DTYPE_TIMERFD = 10,
};

/* Flags of fo_read and fo_write. */
enum : int {
    FOF_UPDATE_OFFSET = 0x1,
    FOF_IOV_SYSSPACE = 0x100, /* for the calls above them: the segments are the kernel's */
};

extern "C" {
/*
 * All of a call like read() and write(), for any kind of file: one buffer of the program, and a
 * number of bytes that fits into the result. The file stays open meanwhile. At another offset than
 * the file's own, which nobody needs afterwards, the file has to have places at all.
 */
int file_read(file *, const sys_read_args *, off_t *offset, register_t *moved);
int file_write(file *, const sys_write_args *, off_t *offset, register_t *moved);
}

struct fileops {
    const char *fo_name;
    /* These two, for kinds that have a shorter way for the usual cases. */
    int (*fo_read_call)(file *, const sys_read_args *, off_t *offset, register_t *) = file_read;
    int (*fo_write_call)(file *, const sys_write_args *, off_t *offset, register_t *) = file_write;
    int (*fo_read)(file *, off_t *offset, uio *, kauth_cred *, int flags);
    int (*fo_write)(file *, off_t *offset, uio *, kauth_cred *, int flags);
    int (*fo_ioctl)(file *, unsigned long command, void *data);
    int (*fo_fcntl)(file *, unsigned command, void *data);
    int (*fo_poll)(file *, int events);
    int (*fo_stat)(file *, struct stat *);
    int (*fo_close)(file *);
    int (*fo_kqfilter)(file *, knote *);
    /* Make whoever sleeps in the file return: its descriptor is being closed. */
    void (*fo_restart)(file *);
    /* The last two may be null. */
    int (*fo_mmap)(file *, off_t *offset, std::size_t, int prot, int *flags, int *advice,
                   uvm_object **, int *maxprot);
    int (*fo_seek)(file *, off_t delta, int whence, off_t *offset, int flags);
};

extern "C" kmutex filelist_lock; /* the list and its length */

struct file {
    off_t f_offset;
    kauth_cred *f_cred; /* of who opened it */
    const fileops *f_ops;
    void *f_data;
    list_link<file> f_list; /* all files, cached ones too */
    kmutex f_lock;
    volatile unsigned f_flag;
    unsigned f_heard; /* of so many losses; see vfs/vnode/losses.h */
    file_type f_type;
    unsigned f_advice; /* how the page cache will be used */
    /* Descriptors, calls and messages that refer to it. */
    unsigned f_count WRITES_GUARDED_BY(f_lock);
    unsigned f_msgcount WRITES_GUARDED_BY(f_lock); /* the messages among them */
    /* 1: it was lost in a message, and is closed soon. Then, the next such file. */
    unsigned f_unpcount GUARDED_BY(filelist_lock);
    file *f_unplist GUARDED_BY(filelist_lock);
};

/* The order shows in kern.file. */
static_assert(sizeof(file) == 72 && offsetof(file, f_lock) == 28 &&
              offsetof(file, f_unplist) == 68);

extern "C" {
extern unsigned nfiles WRITES_GUARDED_BY(filelist_lock);
extern pool_cache_of<file> *file_cache;

/* Drop a reference. The last one closes the file, and the result is that of the close. */
int closef(file *);

/*
 * Before an exec drops a reference. A socket may linger, for hours, and the process be stopped
 * meanwhile, while the exec has locks that others need: what is left to send goes on by itself.
 */
void file_forbid_lingering(file *);

/*
 * For the file of a vnode or device: an errand of the mount does that, since a server may be
 * silent, and a device slow. Devices have one queue together, that of no file system.
 */
void file_leave_to_errand(file *, void (*deed)(file *));

/* A marker for lists of files; nobody ever opens it. */
file *fgetdummy();
void fputdummy(file *);

/* For operations that a kind of file does not have. */
int fnullop_fcntl(file *, unsigned command, void *);
int fnullop_poll(file *, int events);
int fnullop_kqfilter(file *, knote *);
void fnullop_restart(file *);
int fbadop_read(file *, off_t *, uio *, kauth_cred *, int);
int fbadop_write(file *, off_t *, uio *, kauth_cred *, int);
int fbadop_ioctl(file *, unsigned long, void *);
int fbadop_stat(file *, struct stat *);
int fbadop_close(file *);

/*
 * Who gets the signals of a file: a process, or the negative number of a group. 0: nobody. A group
 * of another session is EPERM.
 */
int fsetown(pid_t *owner, unsigned long command, const void *data); /* EINVAL, ESRCH */
int fgetown(pid_t owner, unsigned long command, void *data);
void fownsignal(pid_t owner, int signal, int code, int band, void *object);
void file_opened_async(file *); /* tell its object, if O_ASYNC was among the flags of the open */
}

extern list<file, &file::f_list> filehead GUARDED_BY(filelist_lock);

/* For who has the only reference: nobody else can take one. */
inline void set_only_count(file *fp, unsigned count) HAS_IT_ALONE
{
    fp->f_count = count;
}
