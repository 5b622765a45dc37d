/*
 * Writes 300 bytes through descriptors 0 to 2 in turn and expects each write to go out whole.
 */
#include "io/descriptor/syscalls.h"
#include "kern/test/console_file.h"
#include "kern/test/ktest.h"
#include "kern/test/open_files.h"

KTEST(output_has_any_length)
{
    static char text[300];
    own_table table;
    register_t written;

    KREQUIRE(open_console_files() == 0);
    for (char &c : text)
        c = &c - text == 299 ? '\n' : '.';
    for (int fd = 0; fd < 3; fd++) {
        const sys_write_args args = {fd, as_user_ptr(text), sizeof(text)};
        KCHECK_EQ(sys_write(curlwp, &args, &written), 0);
        KCHECK_EQ(written, 300);
        KCHECK_EQ(close_fd(fd), 0);
    }
}
