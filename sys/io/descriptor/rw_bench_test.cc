/*
 * What the way to a file costs, without the file, in cycles. The figures that count come from
 * the image `quarix-RI120-bench`.
 */
#include "io/descriptor/syscalls.h"
#include "kern/auth/kauth.h"
#include "kern/base/printf.h"
#include "kern/test/ktest.h"
#include "kern/test/open_files.h"
#include "kern/thread/lwp.h"
#include "machine/cpu_counter.h"

template <class Body>
static void measure(const char *what, Body body)
{
    constexpr unsigned ROUNDS = 1000;

    // One round that is not counted warms the caches, so first use does not weigh on the average.
    body();
    const std::uint32_t start = cpu_counter32();
    for (unsigned i = 0; i < ROUNDS; i++)
        body();
    // Unsigned subtraction stays right if the 32-bit counter wraps once. Dividing last loses the
    // least: 123456 counts of one cycle each give 123 per round.
    printf("%s: %u cycles\n", what, (cpu_counter32() - start) * CYCLES_PER_COUNT / ROUNDS);
}

KTEST(paths_of_every_call)
{
    static memory_file memory;
    own_table table;
    char to[16];
    register_t moved = 0;

    const int fd = open_test_file(&memory);
    const sys_read_args args = {fd, as_user_ptr(to), sizeof(to)};
    measure("look a descriptor up", [&] {
        fd_getfile(fd);
        fd_putfile(fd);
    });
    measure("read 16 bytes", [&] {
        // Going back to the start lets each round read the same bytes; the figure thus includes
        // one more look-up.
        memory.error = 0;
        fd_getfile(fd)->f_offset = 0;
        fd_putfile(fd);
        sys_read(curlwp, &args, &moved);
    });
    KCHECK_EQ(moved, 16);
    measure("open and close a file", [&] { close_fd(open_test_file(&memory)); });
    measure("copy a table and free it", [&] {
        filedesc *parent = curlwp->l_fd;
        // fd_free() gives up the table in l_fd, so the copy is put there first and the parent's
        // table is put back afterwards.
        curlwp->l_fd = fd_copy();
        fd_free();
        curlwp->l_fd = parent;
    });
    measure("ask for an authorisation",
            [] { kauth_authorize_system(curlwp->l_cred, KAUTH_SYSTEM_REBOOT); });
}
