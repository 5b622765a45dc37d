#include "kern/test/console_file.h"

#include "abi/errno.h"
#include "kern/descriptor/fd_impl.h"
#include "kern/device/cons.h"
#include "lib/libkern/minmax.h"
#include "uvm/uio.h"

static constexpr std::size_t PIECE = 80;

static int console_read(file *, off_t *, uio *uio, kauth_cred *, int)
{
    char line[PIECE];

    if (uio->uio_resid == 0)
        return 0;
    int length = cngetsn(line, min(PIECE - 1, uio->uio_resid));
    line[length++] = '\n';
    return uiomove(line, length, uio);
}

static int console_write(file *, off_t *, uio *uio, kauth_cred *, int)
{
    char piece[PIECE];

    while (uio->uio_resid > 0) {
        const std::size_t length = min(PIECE, uio->uio_resid);
        if (int error = uiomove(piece, length, uio))
            return error;
        for (std::size_t i = 0; i < length; i++)
            cnputc(piece[i]);
    }
    return 0;
}

static int console_ioctl(file *, unsigned long, void *)
{
    return EPASSTHROUGH;
}

static int console_close(file *)
{
    return 0;
}

static constexpr fileops console_fileops = {
    .fo_name = "console",
    .fo_read = console_read,
    .fo_write = console_write,
    .fo_ioctl = console_ioctl,
    .fo_fcntl = fnullop_fcntl,
    .fo_poll = fnullop_poll,
    .fo_stat = fbadop_stat,
    .fo_close = console_close,
    .fo_kqfilter = fnullop_kqfilter,
    .fo_restart = fnullop_restart,
};

int open_console_files()
{
    new_file console;
    int copy;

    if (int error = console.allocate())
        return error;
    console->f_flag = FREAD | FWRITE;
    console->f_type = DTYPE_MISC;
    console->f_ops = &console_fileops;
    console->f_data = nullptr;
    fd_guard fp(console.publish());
    for (int copies = 0; copies < 2; copies++) {
        if (int error = fd_dup(fp, 0, &copy, false))
            return error;
    }
    return 0;
}
