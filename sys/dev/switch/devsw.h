/*
 * How device nodes reach their drivers: two switches, for character and block devices, indexed
 * by major number (kern/start/devsw_table.cc lists what the kernel is built with).
 *
 * A driver fills a switch with its routines, and with fillers for what it does not do. Everybody
 * else calls it through the wrappers below, which answer ENXIO for numbers that nobody has.
 */
#pragma once

#include "abi/errno.h"
#include "dev/switch/number.h"

struct buf;
struct cfdriver;
struct device;
struct fileops;
struct knote;
struct lwp;
struct tty;
struct uio;

enum : int {
    D_OTHER = 0,
    D_TAPE = 1,
    D_DISK = 2,
    D_TTY = 3,
    D_TYPEMASK = 0xff,
    D_MPSAFE = 0x100,     /* needs no kernel lock */
    D_NEGOFFSAFE = 0x200, /* negative offsets mean something to its mmap */
};

struct cdevsw {
    int (*d_open)(dev_t, int flags, int mode, lwp *);
    int (*d_cancel)(dev_t, int flags, int mode, lwp *); /* or null: wakes who waits in the driver */
    int (*d_close)(dev_t, int flags, int mode, lwp *);
    int (*d_read)(dev_t, uio *, int flags);
    int (*d_write)(dev_t, uio *, int flags);
    int (*d_ioctl)(dev_t, unsigned long command, void *data, int flags, lwp *);
    void (*d_stop)(tty *, int flags);
    tty *(*d_tty)(dev_t); /* or null */
    int (*d_poll)(dev_t, int events, lwp *);
    std::int64_t (*d_mmap)(dev_t, off_t offset, int protection); /* a page's cookie, or -1 */
    int (*d_kqfilter)(dev_t, knote *);
    int (*d_discard)(dev_t, off_t position, off_t length);
    int (*d_devtounit)(dev_t);          /* or null; -1: none */
    cfdriver *d_cfdriver;               /* which it is a unit of */
    const fileops *(*d_fileops)(dev_t); /* or null: files of the device do as other vnodes do */
    int d_flag;
};

struct bdevsw {
    int (*d_open)(dev_t, int flags, int mode, lwp *);
    int (*d_cancel)(dev_t, int flags, int mode, lwp *);
    int (*d_close)(dev_t, int flags, int mode, lwp *);
    void (*d_strategy)(buf *);
    int (*d_ioctl)(dev_t, unsigned long command, void *data, int flags, lwp *);
    int (*d_dump)(dev_t, daddr_t, void *, std::size_t);
    int (*d_psize)(dev_t); /* in blocks of 512 bytes, or -1 */
    int (*d_discard)(dev_t, off_t position, off_t length);
    int (*d_devtounit)(dev_t);
    cfdriver *d_cfdriver;
    int d_flag;
};

extern "C" {
void devsw_init();
/* A major of -1 asks for one, which comes back in its place. */
int devsw_attach(const char *name, const bdevsw *, int *bmajor, const cdevsw *, int *cmajor);
void devsw_detach(const bdevsw *, const cdevsw *);

const cdevsw *cdevsw_lookup(dev_t); /* null: nobody */
const bdevsw *bdevsw_lookup(dev_t);
int cdevsw_lookup_major(const cdevsw *); /* -1: none */
int bdevsw_lookup_major(const bdevsw *);
const char *cdevsw_getname(int major);
const char *bdevsw_getname(int major);
const char *devsw_blk2name(int major);
/* The major of the driver that a device's name ("sd0") begins with, or -1. */
int devsw_name2blk(const char *name, char *driver, std::size_t size);
int devsw_name2chr(const char *name, char *driver, std::size_t size);
dev_t devsw_blk2chr(dev_t);
dev_t devsw_chr2blk(dev_t);

int cdev_open(dev_t, int flags, int mode, lwp *);
int cdev_cancel(dev_t, int flags, int mode, lwp *);
int cdev_close(dev_t, int flags, int mode, lwp *);
int cdev_read(dev_t, uio *, int flags);
int cdev_write(dev_t, uio *, int flags);
int cdev_ioctl(dev_t, unsigned long command, void *data, int flags, lwp *);
void cdev_stop(tty *, int flags);
tty *cdev_tty(dev_t);
int cdev_poll(dev_t, int events, lwp *);
std::int64_t cdev_mmap(dev_t, off_t, int protection);
int cdev_kqfilter(dev_t, knote *);
int cdev_discard(dev_t, off_t position, off_t length);
int cdev_type(dev_t);
int cdev_flags(dev_t);
void cdev_detached(dev_t); /* its last vnode is gone: a waiting detach may go on */

int bdev_open(dev_t, int flags, int mode, lwp *);
int bdev_cancel(dev_t, int flags, int mode, lwp *);
int bdev_close(dev_t, int flags, int mode, lwp *);
void bdev_strategy(buf *);
int bdev_ioctl(dev_t, unsigned long command, void *data, int flags, lwp *);
int bdev_dump(dev_t, daddr_t, void *, std::size_t);
int bdev_size(dev_t);
int bdev_discard(dev_t, off_t position, off_t length);
int bdev_type(dev_t);
int bdev_flags(dev_t);
void bdev_detached(dev_t);

void nostop(tty *, int flags); /* nothing to stop */
/* Always ready; cannot be mapped. */
int seltrue(dev_t, int events, lwp *);
int seltrue_kqfilter(dev_t, knote *);
std::int64_t nommap(dev_t, off_t, int protection);
int dev_minor_unit(dev_t); /* the whole minor number is the unit */
}

/* Stands for an operation that a driver does not have, whatever its arguments: one answer. */
template <int Answer>
struct device_filler {
    template <class... Arguments>
    using entry = int (*)(Arguments...);

    template <class... Arguments>
    constexpr operator entry<Arguments...>() const
    {
        return [](Arguments...) { return Answer; };
    }
};
inline constexpr device_filler<ENODEV> no_entry;
inline constexpr device_filler<0> null_entry;

/* Opening the device leaves a descriptor behind, and nothing ever reaches the device itself. */
constexpr cdevsw cloning_cdevsw(int (*open)(dev_t, int flags, int mode, lwp *), int flag)
{
    return {
        .d_open = open,
        .d_close = no_entry,
        .d_read = no_entry,
        .d_write = no_entry,
        .d_ioctl = no_entry,
        .d_stop = nostop,
        .d_poll = seltrue,
        .d_mmap = nommap,
        .d_kqfilter = seltrue_kqfilter,
        .d_discard = no_entry,
        .d_flag = flag,
    };
}
