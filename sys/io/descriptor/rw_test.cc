/*
 * Checks read, write, writev and ioctl by calling their handlers directly on the current thread,
 * with no program involved. Each test opens files whose behaviour it controls: a memory file that
 * can be told to fail with `error` after `good` bytes, or a device whose ioctl records its
 * arguments in `asked`. Those objects are static and outlive a test, so faults and results have to
 * be set again or cleared before the next use. Where a handler must really reach user memory,
 * `page` is mapped at UVA: the test fills it through the kernel's name and the handler reads it
 * through the user's. Reference counts are compared with zero at the end of some tests, as a path
 * that forgets to drop one returns the right error all the same.
 */
#include "abi/fcntl.h"
#include "abi/ioctl.h"
#include "abi/limits.h"
#include "arch/mips/mmu/user_page.h"
#include "io/descriptor/syscalls.h"
#include "kern/signal/sigset.h"
#include "kern/sysctl/sysctl.h"
#include "kern/test/ktest.h"
#include "kern/test/open_files.h"
#include "kern/test/processes.h"
#include "kern/thread/lwp.h"
#include "lib/libkern/string.h"
#include "uvm/uio.h"

// The error is the return value and the number of bytes lands in `result`, as for a real call. The
// buffer is the test's own, passed through as_user_ptr().
static int call_read(int fd, void *to, std::uint32_t count, register_t *result)
{
    const sys_read_args args = {fd, as_user_ptr(to), count};
    return sys_read(curlwp, &args, result);
}

static int call_write(int fd, const void *from, std::uint32_t count, register_t *result)
{
    const sys_write_args args = {fd, as_user_ptr(from), count};
    return sys_write(curlwp, &args, result);
}

KTEST(reads_and_writes_move_the_offset)
{
    static memory_file memory;
    own_table table;
    char got[80] = {};
    register_t moved;
    const int fd = open_test_file(&memory);

    KCHECK_EQ(call_write(fd, "abcdef", 6, &moved), 0);
    // Three bytes, so the terminating zero is written too and strcmp() below finds the end. The
    // offset is now 6 + 3 = 9.
    KCHECK_EQ(call_write(fd, "gh", 3, &moved), 0);
    KCHECK_EQ(strcmp(memory.data, "abcdefgh"), 0);
    KCHECK_EQ(call_read(fd, got, sizeof(got), &moved), 0);
    // The read goes on at offset 9, where the writes stopped. The file ends at 64, so 55 of the 80
    // bytes asked for arrive; the next read is at the end and moves 0 without an error.
    KCHECK_EQ(moved, 64 - 9);
    KCHECK_EQ(call_read(fd, got, sizeof(got), &moved), 0);
    KCHECK_EQ(moved, 0);
    // A count that would be negative as a signed result is refused before anything moves, whereas
    // a null buffer is fine when nothing is asked for.
    KCHECK_EQ(call_read(fd, got, 0x80000000, &moved), EINVAL);
    KCHECK_EQ(call_read(fd, nullptr, 0, &moved), 0);

    KCHECK_EQ(call_read(fd + 1, got, 1, &moved), EBADF);
    KCHECK_EQ(call_read(-1, got, 1, &moved), EBADF);
    // Each descriptor is open in one direction only, and the other direction must fail as if the
    // descriptor did not exist.
    const int output = open_test_file(&memory, &memory_fileops, FWRITE);
    KCHECK_EQ(call_read(output, got, 1, &moved), EBADF);
    KCHECK_EQ(call_write(output, got, 1, &moved), 0);
    const int input = open_test_file(&memory, &memory_fileops, FREAD);
    KCHECK_EQ(call_write(input, got, 1, &moved), EBADF);
    // The three files are in slots 0 to 2. Failed calls have to give back their reference as
    // successful ones do.
    for (int i = 0; i < 3; i++)
        KCHECK_EQ(curlwp->l_fd->fd_dt->dt_ff[i]->ff_refcnt, 0);
}

KTEST(what_was_moved_before_an_interruption_counts)
{
    // An interruption (EINTR, ERESTART, EWOULDBLOCK) is forgiven once bytes have moved: with 10 of
    // 20 read the call succeeds with 10. With none moved the error stands, and a real failure such
    // as EIO is reported even after 10 bytes.
    static constexpr struct {
        int error;
        std::size_t good;
        int result;
    } cases[] = {
        {EINTR, 10, 0},    {ERESTART, 10, 0}, {EWOULDBLOCK, 10, 0},
        {EINTR, 0, EINTR}, {EIO, 10, EIO},    {ERESTART, 0, ERESTART},
    };
    static memory_file memory;
    own_table table;
    char got[20];

    for (auto &c : cases) {
        // No case expects -1, so a handler that leaves the result unset is noticed. The count is
        // expected on failure too: EIO after 10 bytes still leaves 10 here.
        register_t moved = -1;
        const int fd = open_test_file(&memory);
        memory.error = c.error;
        memory.good = c.good;
        KCHECK_EQ(call_read(fd, got, sizeof(got), &moved), c.result);
        KCHECK_EQ(moved, c.good);
        // The file is shared by all cases, so the fault is taken away before the descriptor is
        // closed and the next one opened.
        memory.error = 0;
        KCHECK_EQ(close_fd(fd), 0);
    }
}

/* A page of a program. */
alignas(PAGE_SIZE) static unsigned char page[PAGE_SIZE];
static constexpr vaddr_t UVA = 0x00400000;

KTEST(segments)
{
    static constexpr std::uint32_t MOST = 0x7fffffff;
    static memory_file memory;
    auto many = reinterpret_cast<iovec *>(page);
    user_page mapping(page, UVA);
    own_table table;
    register_t moved;
    const int fd = open_test_file(&memory);
    auto write = [&](vaddr_t iov, int count) {
        const sys_writev_args args = {fd, user_ptr<const iovec>(iov), count};
        return sys_writev(curlwp, &args, &moved);
    };

    char text[] = "0123456789";
    memset(page, 0, sizeof(page));
    // Ten pieces of one byte each, in reverse: piece 0 points to '9' and piece 9 to '0'. The order
    // in the file then shows that the pieces are taken in the order of the list.
    for (int i = 0; i < 10; i++)
        many[i] = {as_user_ptr(text + 9 - i), 1};
    KCHECK_EQ(write(UVA, 10), 0);
    KCHECK_EQ(moved, 10);
    // The first three pieces again, which append "987" to the ten characters already there.
    KCHECK_EQ(write(UVA, 3), 0);
    KCHECK_EQ(strcmp(memory.data, "9876543210987"), 0);
    // The longest list allowed. All entries after the tenth are zero from the memset(), so they
    // add nothing and 10 bytes move.
    KCHECK_EQ(write(UVA, IOV_MAX), 0);
    KCHECK_EQ(moved, 10);
    KCHECK_EQ(write(UVA, IOV_MAX + 1), EINVAL);
    KCHECK_EQ(write(UVA, 0), EINVAL);
    KCHECK_EQ(write(UVA, -1), EINVAL);
    // The first entry fills the last 8 bytes of the page and the second lies beyond the mapping,
    // so fetching the list fails before any data moves.
    KCHECK_EQ(write(UVA + PAGE_SIZE - 8, 2), EFAULT);

    /* As long as one write may be, and no longer. */
    static constexpr struct {
        std::uint32_t first, second;
        int result;
    } cases[] = {{MOST, 0, 0},
                 {MOST - 1, 1, 0},
                 {MOST, 1, EINVAL},
                 {0, MOST + 1, EINVAL},
                 {MOST, 0xffffffff, EINVAL}};
    // The file fails at once with EINTR, so the null bases are never followed, and EINTR means
    // that the length was accepted. The last case catches a sum kept in 32 bits: 0x7fffffff +
    // 0xffffffff would wrap to 0x7ffffffe and look short enough.
    for (auto &c : cases) {
        many[0] = {nullptr, c.first};
        many[1] = {nullptr, c.second};
        memory.error = EINTR;
        memory.good = 0;
        KCHECK_EQ(write(UVA, 2), c.result ? c.result : EINTR);
    }
    memory.error = 0;

    // A read at a given offset is refused for this file, and the refusal must drop the reference
    // to the descriptor as well.
    off_t offset = 3;
    KCHECK_EQ(do_filereadv(fd, many, 1, &offset, 0, &moved), ESPIPE);
    KCHECK_EQ(curlwp->l_fd->fd_dt->dt_ff[fd]->ff_refcnt, 0);
}

/* A device that remembers what it was asked. */
static struct {
    unsigned long command;
    unsigned char data[500];
    int result;
} asked;

// With a size of zero, `data` points to the argument itself, so one pointer's worth is recorded.
// Otherwise the buffer is recorded first and then filled with 0x55, so that a copy back to the
// caller can be told from the 0x33 that the tests put there.
static int ask(file *, unsigned long command, void *data)
{
    const std::size_t size = IOCPARM_LEN(command);
    asked.command = command;
    memcpy(asked.data, data, size ? size : sizeof(void *));
    memset(data, 0x55, size);
    return asked.result;
}

static constexpr fileops device_fileops = {
    .fo_name = "device", .fo_ioctl = ask, .fo_close = fbadop_close};

KTEST(ioctl_moves_arguments)
{
    // Has to be larger than the largest size below, because page[size] is read as a guard byte:
    // for 500 that is page[500].
    static constexpr unsigned USED = 520;
    user_page mapping(page, UVA);
    own_table table;
    const int fd = open_test_file(nullptr, &device_fileops);
    auto control = [&](std::uint32_t command, vaddr_t argument = UVA) {
        const sys_ioctl_args args = {fd, command, user_ptr<void>(argument)};
        return sys_ioctl(curlwp, &args, nullptr);
    };
    // Builds a command by hand: the size from bit 16, the group from bit 8, the number below. Size
    // 4, group 'x' and number 1 give 0x00047801, to which the direction is added.
    auto command = [](std::uint32_t direction, std::size_t size, char group, int number) {
        return direction | std::uint32_t(size) << 16 | group << 8 | number;
    };

    for (std::size_t size : {std::size_t{4}, std::size_t{128}, std::size_t{500}}) {
        memset(page, 0x33, USED);
        asked.result = 0;
        // The device gets the caller's bytes, but what it scribbles into its buffer stays in the
        // kernel, as the command only goes in.
        KCHECK_EQ(control(command(IOC_IN, size, 'x', 1)), 0);
        KCHECK_EQ(asked.data[size - 1], 0x33);
        KCHECK_EQ(page[0], 0x33);
        // For a command that only goes out, the device finds a buffer of zeroes rather than the
        // 0x33 of the page. As it fails, nothing is copied back.
        asked.result = EIO;
        KCHECK_EQ(control(command(IOC_OUT, size, 'x', 1)), EIO);
        KCHECK_EQ(asked.data[size - 1], 0);
        KCHECK_EQ(page[0], 0x33);
        asked.result = 0;
        // In both directions, exactly `size` bytes come back: the last one is 0x55 and the one
        // after it is untouched.
        KCHECK_EQ(control(command(IOC_IN | IOC_OUT, size, 'x', 1)), 0);
        KCHECK_EQ(asked.data[0], 0x33);
        KCHECK_EQ(page[size - 1], 0x55);
        KCHECK_EQ(page[size], 0x33);
    }

    /* A number in place of an argument, also for a command that says nothing of one. */
    static constexpr std::uint32_t directions[] = {IOC_VOID, IOC_IN, 0};
    for (std::uint32_t direction : directions) {
        // Leaves a byte that differs from the expected one, so that an argument copied only in
        // part is noticed.
        asked.data[3] = 0xff;
        KCHECK_EQ(control(command(direction, 0, 'x', 2), 0x80001234), 0);
        KCHECK_EQ(*reinterpret_cast<vaddr_t *>(asked.data), 0x80001234);
    }
    // Four bytes that start two before the end of the mapping: the second half cannot be read.
    KCHECK_EQ(control(command(IOC_IN, 4, 'x', 1), UVA + PAGE_SIZE - 2), EFAULT);

    /* The short disk label. */
    memset(page, 0x33, USED);
    // The device sees the command with a size of 408, with the 404 bytes of the caller in front
    // and zeroes behind. On the way out only the caller's 404 bytes are written, so page[404]
    // keeps its 0x33.
    KCHECK_EQ(control(command(IOC_IN, 404, 'd', 102)), 0);
    KCHECK_EQ(asked.command, command(IOC_IN, 408, 'd', 102));
    KCHECK_EQ(asked.data[403], 0x33);
    KCHECK_EQ(asked.data[404], 0);
    KCHECK_EQ(control(command(IOC_OUT, 404, 'd', 101)), 0);
    KCHECK_EQ(page[403], 0x55);
    KCHECK_EQ(page[404], 0x33);

    // Both ways for a driver to say that it does not know a command reach the program as ENOTTY.
    for (int refusal : {EPASSTHROUGH, -1}) {
        asked.result = refusal;
        KCHECK_EQ(control(command(IOC_VOID, 0, 'x', 2)), ENOTTY);
    }
}

KTEST(ioctl_knows_what_all_files_have)
{
    user_page mapping(page, UVA);
    own_table table;
    const int fd = open_test_file(nullptr, &device_fileops);
    // This reference is held to the end, so that the flags can be inspected between the calls.
    file *fp = fd_getfile(fd);
    int &on = *reinterpret_cast<int *>(page);
    auto control = [&](std::uint32_t command) {
        const sys_ioctl_args args = {fd, command, user_ptr<void>(UVA)};
        return sys_ioctl(curlwp, &args, nullptr);
    };

    // The device is shared with ioctl_moves_arguments, which leaves a refusal in it.
    asked.result = 0;
    on = 1;
    KCHECK_EQ(control(FIOCLEX), 0);
    // Closing on exec is marked twice, on the descriptor and for the whole table. After FIONCLEX
    // only the descriptor's mark is checked.
    KCHECK(curlwp->l_fd->fd_dt->dt_ff[fd]->ff_exclose && curlwp->l_fd->fd_exclose);
    KCHECK_EQ(control(FIONCLEX), 0);
    KCHECK(!curlwp->l_fd->fd_dt->dt_ff[fd]->ff_exclose);
    // The int in the page decides: 1 adds FNONBLOCK, 0 takes it away, and the other flags stay.
    KCHECK_EQ(control(FIONBIO), 0);
    KCHECK_EQ(fp->f_flag, FREAD | FWRITE | FNONBLOCK);
    on = 0;
    KCHECK_EQ(control(FIONBIO), 0);
    KCHECK_EQ(fp->f_flag, FREAD | FWRITE);
    // A file open neither for reading nor for writing refuses even a command that concerns only
    // the descriptor.
    fp->f_flag = 0;
    KCHECK_EQ(control(FIOCLEX), EBADF);
    fd_putfile(fd);
}

/* Which signal a transfer that fails with EPIPE brings its thread; it stays pending. */
static int signal_of_transfer(unsigned file_flags, bool write)
{
    static memory_file memory;
    lwp *l = curlwp;
    register_t moved;
    char byte = 0;

    const int fd = open_test_file(&memory, &memory_fileops, FREAD | FWRITE | file_flags);
    // Set only for the transfer and cleared before the close, as the file serves all calls of this
    // function.
    memory.error = EPIPE;
    KCHECK_EQ(write ? call_write(fd, &byte, 1, &moved) : call_read(fd, &byte, 1, &moved), EPIPE);
    memory.error = 0;
    KCHECK_EQ(close_fd(fd), 0);

    mutex_guard guard(*l->l_proc->p_lock);
    // Takes the first pending signal, 0 if there is none, and empties the set so that the next
    // call starts with nothing pending.
    const int sig = firstsig(&l->l_sigpend.sp_set);
    l->l_sigpend.sp_set = {};
    return sig;
}

// SIGPIPE is blocked first, so that it stays pending where signal_of_transfer() can find it. Only
// a write without FNOSIGPIPE brings it; the error is EPIPE in all three cases.
static void break_pipes()
{
    sigset_t set = {};
    sigaddset(&set, SIGPIPE);
    curlwp->l_sigmask = set;
    KCHECK_EQ(signal_of_transfer(0, true), SIGPIPE);
    KCHECK_EQ(signal_of_transfer(FNOSIGPIPE, true), 0);
    KCHECK_EQ(signal_of_transfer(0, false), 0);
}

KTEST(who_writes_to_a_broken_pipe_is_told)
{
    run_process(break_pipes);
}
