/*
 * Makes a character device usable through a file descriptor with no vnode in between. open_device
 * opens the device and keeps its number in f_data; the operations in device_fileops take it out
 * again and hand the call to the matching cdev function. The close operation closes the device
 * with the flags it was opened with.
 */
#include "kern/test/device_file.h"
#include "abi/errno.h"
#include "kern/descriptor/fd_impl.h"
#include "kern/device/devsw.h"
#include "kern/thread/head.h"
#include "kern/vfs/vnode.h"

static dev_t device_of(const file *fp)
{
    // f_data holds the number itself, not an address: it must not be followed or freed.
    return reinterpret_cast<std::uintptr_t>(fp->f_data);
}

static int io_flags(const file *fp)
{
    return fp->f_flag & FNONBLOCK ? int{IO_NDELAY} : 0;
}

static int device_file_read(file *fp, off_t *, uio *uio, kauth_cred *, int)
{
    return cdev_read(device_of(fp), uio, io_flags(fp));
}

static int device_file_write(file *fp, off_t *, uio *uio, kauth_cred *, int)
{
    return cdev_write(device_of(fp), uio, io_flags(fp));
}

static int device_file_ioctl(file *fp, unsigned long command, void *data)
{
    return cdev_ioctl(device_of(fp), command, data, fp->f_flag, curlwp);
}

static int device_file_poll(file *fp, int events)
{
    return cdev_poll(device_of(fp), events, curlwp);
}

static int device_file_close(file *fp)
{
    return cdev_close(device_of(fp), fp->f_flag, 0, curlwp);
}

static constexpr fileops device_fileops = {
    .fo_name = "device",
    .fo_read = device_file_read,
    .fo_write = device_file_write,
    .fo_ioctl = device_file_ioctl,
    .fo_fcntl = fnullop_fcntl,
    .fo_poll = device_file_poll,
    .fo_stat = fbadop_stat,
    .fo_close = device_file_close,
    .fo_kqfilter = fnullop_kqfilter,
    .fo_restart = fnullop_restart,
};

int open_device(dev_t dev, int *fd)
{
    new_file device;

    // The descriptor comes first, so that running out of them leaves no opened device behind.
    if (int error = device.allocate())
        return error;
    if (int error = cdev_open(dev, FREAD | FWRITE, 0, curlwp))
        return error;
    // The fields are filled in before publish, since from then on other threads can use the
    // descriptor.
    device->f_flag = FREAD | FWRITE;
    device->f_type = DTYPE_MISC;
    device->f_ops = &device_fileops;
    device->f_data = reinterpret_cast<void *>(std::uintptr_t(dev));
    *fd = device.publish();
    return 0;
}
