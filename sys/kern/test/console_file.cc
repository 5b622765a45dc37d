/*
 * Opens /dev/console once and duplicates the descriptor twice, so the three share one open file.
 */
#include "kern/test/console_file.h"
#include "abi/fcntl.h"
#include "io/descriptor/filedesc.h"
#include "vfs/calls/syscalls.h"
#include "vfs/name/namei.h"

int open_console_files()
{
    const path_guard path(pathbuf_create("/dev/console"));
    int fd, copy;

    if (int error = do_open(curlwp, nullptr, path, O_RDWR, 0, &fd))
        return error;
    fd_guard fp(fd);
    // In an empty table the open takes 0, and the copies, asked for from 0 up, take 1 and 2.
    for (int copies = 0; copies < 2; copies++) {
        if (int error = fd_dup(fp, 0, &copy, false))
            return error;
    }
    return 0;
}
