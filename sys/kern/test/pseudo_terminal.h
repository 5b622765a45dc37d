/* For tests: a pseudo-terminal, with the test at both of its ends. Nothing here waits. */
#pragma once

#include "dev/pty/ptm.h"
#include "dev/pty/pty.h"
#include "kern/base/assert.h"
#include "kern/thread/head.h"
#include "lib/libkern/string.h"
#include "uvm/uio.h"
#include "vfs/vnode/vnode.h"

/* Holds both devices of one pseudo-terminal open for its own lifetime and moves bytes between them
   and kernel buffers. What type() writes to the master is input that line() reads at the slave;
   what print() writes to the slave comes out of screen(). Both ways go through transfer(). line()
   and screen() share one buffer, so a result lasts only until the next call of either. */
class pseudo_terminal
{
public:
    static constexpr int OPEN = FREAD | FWRITE | FNONBLOCK;

    explicit pseudo_terminal(int number = 0)
        : master(pty_makedev('p', number)), slave(pty_makedev('t', number))
    {
        int error = cdev_open(master, OPEN, 0, curlwp);
        KASSERT(error == 0);
        error = cdev_open(slave, OPEN, 0, curlwp);
        KASSERT(error == 0);
    }
    ~pseudo_terminal()
    {
        close_slave();
        if (master != NODEV)
            cdev_close(master, OPEN, 0, curlwp);
    }
    pseudo_terminal(const pseudo_terminal &) = delete;
    pseudo_terminal &operator=(const pseudo_terminal &) = delete;

    /* NODEV marks the slave as closed, so the destructor does not close it a second time. After
       this call, whatever works on the slave has no device. */
    void close_slave()
    {
        if (slave != NODEV)
            cdev_close(slave, OPEN, 0, curlwp);
        slave = NODEV;
    }

    tty *terminal() const { return ptytty(slave); }

    /* How many bytes went over, or minus an error number. */
    static int transfer(dev_t dev, uio_rw rw, void *buffer, std::size_t size, int flags = IO_NDELAY)
    {
        iovec piece = {as_user_ptr(buffer), std::uint32_t(size)};
        uio uio = {.uio_iov = &piece, .uio_iovcnt = 1, .uio_resid = size, .uio_rw = rw};
        /* The iovec takes a user pointer by type, but the buffer is kernel memory; this makes the
           copy treat it so. */
        uio_setup_sysspace(&uio);
        const int error =
            rw == UIO_READ ? cdev_read(dev, &uio, flags) : cdev_write(dev, &uio, flags);
        const int done = int(size - uio.uio_resid);
        /* An error counts only if nothing moved: when 3 of 10 bytes went over before it, uio_resid
           is 7 and the result 3. */
        return error != 0 && done == 0 ? -error : done;
    }
    static int write(dev_t dev, const char *text)
    {
        return transfer(dev, UIO_WRITE, const_cast<char *>(text), strlen(text));
    }

    int type(const char *text) { return write(master, text); }
    int print(const char *text) { return write(slave, text); }

    /* What the slave reads, or shows; the text of an earlier call is gone. */
    const char *line() { return read(slave); }
    const char *screen() { return read(master); }

    int control(dev_t dev, unsigned long command, void *data)
    {
        return cdev_ioctl(dev, command, data, OPEN, curlwp);
    }

    termios modes()
    {
        termios t;
        control(slave, TIOCGETA, &t);
        return t;
    }
    int set_modes(termios t) { return control(slave, TIOCSETA, &t); }

    dev_t master, slave;

private:
    const char *read(dev_t dev)
    {
        const int length = transfer(dev, UIO_READ, text_, sizeof(text_) - 1);
        /* An error gives a negative length; that and 0 both leave an empty string. */
        text_[length > 0 ? length : 0] = '\0';
        return text_;
    }

    char text_[400];
};
