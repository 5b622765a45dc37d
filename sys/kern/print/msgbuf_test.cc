/*
 * Runs the message buffer on a ring of 50 characters, from dropping old lines to its reuse after a
 * restart, then the sysctl and the log device that hand its text out. The tests put memory of
 * their own behind msgbufp through borrowed_buffer, whose destructor restores the pointer. It does
 * not restore msgbufenabled, so a test that damages the magic number has to set that flag again.
 */
#include "abi/errno.h"
#include "abi/ioctl.h"
#include "io/descriptor/scan.h"
#include "kern/base/printf.h"
#include "kern/cpu/info.h"
#include "kern/print/msgbuf.h"
#include "kern/sched/switch.h"
#include "kern/sysctl/sysctl.h"
#include "kern/test/ktest.h"
#include "kern/thread/kthread.h"
#include "lib/libkern/string.h"
#include "uvm/uio.h"
#include "vfs/vnode/vnode.h"

/* A message buffer of the test's own, in place of the system's. */
class borrowed_buffer
{
public:
    static constexpr int SIZE = 50;

    // The system's pointer is saved before initmsgbuf replaces it. The zeroed memory has no magic
    // number, so the ring starts out empty.
    borrowed_buffer() : system_(msgbufp) { initmsgbuf(memory_, sizeof(memory_)); }
    ~borrowed_buffer() { msgbufp = system_; }

    msgbuf *operator->() { return reinterpret_cast<msgbuf *>(memory_); }
    void *memory() { return memory_; }

private:
    alignas(msgbuf) char memory_[sizeof(msgbuf) + SIZE] = {};
    msgbuf *system_;
};

static void put(const char *text)
{
    while (*text != '\0')
        logputchar(*text++);
}

/* The ring next to a plain text that loses its first line when it gets too long. */
KTEST(keeps_the_newest_lines)
{
    borrowed_buffer buffer;
    char model[borrowed_buffer::SIZE];
    unsigned length = 0;

    // About one step in eight takes text, the others add a character; after each step both sides
    // must hold equally much.
    for (int i = 0; i < 20000; i++) {
        std::uint32_t random = ktest_random();
        if (random % 8 == 0) {
            char got[borrowed_buffer::SIZE];
            // From 0 to 49, which may be more than is there; the ring then gives what it has.
            unsigned size = random / 8 % sizeof(got);
            unsigned taken = msgbuf_take(got, size);
            KREQUIRE(taken == (size < length ? size : length));
            KREQUIRE(memcmp(got, model, taken) == 0);
            length -= taken;
            memmove(model, model + taken, length);
        } else {
            char c = random / 8 % 16 == 0 ? '\n' : char('a' + random % 26);
            logputchar(c);
            model[length++] = c;
            // The ring is full when its 50th character makes the indices meet, so the model has to
            // drop at the same length.
            if (length == sizeof(model)) {
                auto *end = static_cast<char *>(memchr(model, '\n', length));
                // The newline goes with its line: found at index 9, it makes 10 characters go.
                // Without one everything goes, as in drop_oldest_line.
                unsigned dropped = end ? end + 1 - model : length;
                length -= dropped;
                memmove(model, model + dropped, length);
            }
        }
        KREQUIRE(msgbuf_unread() == length);
    }
}

KTEST(survives_a_restart_only_intact)
{
    borrowed_buffer buffer;
    constexpr std::size_t size = sizeof(msgbuf) + borrowed_buffer::SIZE;

    put("before\n");
    initmsgbuf(buffer.memory(), size);
    KCHECK_EQ(msgbuf_unread(), 7);

    // One byte less makes the text size 49 where the header says 50, so the old text is cleared.
    initmsgbuf(buffer.memory(), size - 1);
    KCHECK_EQ(msgbuf_unread(), 0);
    KCHECK_EQ(buffer->mb_size, borrowed_buffer::SIZE - 1);

    put("again\n");
    // Index 49 lies just outside a text of 49 characters. Magic number and size still fit, so this
    // index alone must cause the clearing.
    buffer->mb_read = borrowed_buffer::SIZE - 1;
    initmsgbuf(buffer.memory(), size - 1);
    KCHECK_EQ(msgbuf_unread(), 0);
}

KTEST(stops_when_damaged)
{
    borrowed_buffer buffer;

    buffer->mb_magic++;
    put("lost");
    KCHECK_EQ(buffer->mb_write, 0);
    KCHECK(!msgbuf_usable());
    // Mending the number does not help: the first character of the text cleared msgbufenabled, and
    // msgbuf_usable does not set it again.
    buffer->mb_magic--;
    KCHECK(!msgbuf_usable());
    msgbufenabled = 1;
}

KTEST(record_has_priority_and_time)
{
    borrowed_buffer buffer;
    // The spare byte keeps the text terminated, since msgbuf_take adds no null.
    char got[borrowed_buffer::SIZE + 1] = {};

    log(LOG_INFO, "link %d up\n", 3);
    msgbuf_take(got, borrowed_buffer::SIZE);
    KCHECK(strncmp(got, "<6>[ ", 5) == 0);
    KCHECK(strstr(got, "] link 3 up\n") != nullptr);
}

KTEST(sysctl_shows_the_ring_from_its_oldest_text)
{
    borrowed_buffer buffer;
    constexpr int size_name[] = {CTL_KERN, 31}, text_name[] = {CTL_KERN, 53};
    char got[borrowed_buffer::SIZE];
    std::size_t length = sizeof(int);
    int size;

    KCHECK_EQ(old_sysctl(size_name, 2, &size, &length, nullptr, 0, nullptr), 0);
    KCHECK_EQ(size, borrowed_buffer::SIZE);

    // None of the 53 characters is a newline, so the 50th leaves nothing unread. The last three
    // overwrite the first three, and the sysctl still shows all 50, beginning with 'D' at
    // mb_write.
    for (int i = 0; i < borrowed_buffer::SIZE + 3; i++)
        logputchar('A' + i);
    length = sizeof(got);
    KCHECK_EQ(old_sysctl(text_name, 2, got, &length, nullptr, 0, nullptr), 0);
    KCHECK_EQ(length, sizeof(got));
    for (int i = 0; i < borrowed_buffer::SIZE; i++)
        KCHECK_EQ(got[i], 'A' + 3 + i);

    length = 10;
    KCHECK_EQ(old_sysctl(text_name, 2, got, &length, nullptr, 0, nullptr), 0);
    KCHECK(length == 10 && got[0] == 'A' + 3 && got[9] == 'A' + 12);
    KCHECK(old_sysctl(text_name, 2, got, &length, got, 4, nullptr) != 0);
}

// Reads the log device into kernel memory; `left` tells how much of `size` was not filled.
static int read_log(char *to, std::size_t size, std::size_t *left, int flags)
{
    iovec where = {as_user_ptr(to), size};
    uio transfer = {.uio_iov = &where, .uio_iovcnt = 1, .uio_resid = size, .uio_rw = UIO_READ};

    uio_setup_sysspace(&transfer);
    int error = logread(0, &transfer, flags);
    *left = transfer.uio_resid;
    return error;
}

static void print_later(void *)
{
    // Gives the reader time to fall asleep in logread. The text must be in the ring before
    // logwakeup, or the reader would wake to nothing.
    kpause("later", false, 2, nullptr);
    put("news\n");
    logwakeup();
    kthread_exit(0);
}

KTEST(one_reader_takes_the_text_and_waits_for_more)
{
    borrowed_buffer buffer;
    char got[borrowed_buffer::SIZE];
    std::size_t left;
    int unread;

    buffer->mb_magic++;
    KCHECK_EQ(logopen(0, 0, 0, curlwp), ENXIO);
    buffer->mb_magic--;
    // The flag stays cleared once the damage was noticed, whatever the magic number says now.
    msgbufenabled = 1;
    KREQUIRE(logopen(0, 0, 0, curlwp) == 0);
    KCHECK_EQ(logopen(0, 0, 0, curlwp), EBUSY);

    put("one line\n");
    KCHECK_EQ(logioctl(0, FIONREAD, &unread, 0, curlwp), 0);
    KCHECK_EQ(unread, 9);
    KCHECK_EQ(read_log(got, 4, &left, 0), 0);
    KCHECK(left == 0 && memcmp(got, "one ", 4) == 0);
    KCHECK_EQ(read_log(got, sizeof(got), &left, 0), 0);
    KCHECK(left == sizeof(got) - 5 && memcmp(got, "line\n", 5) == 0);
    KCHECK_EQ(read_log(got, sizeof(got), &left, IO_NDELAY), EWOULDBLOCK);

    /* Who polls hears of new text. */
    curlwp->l_selcluster = curcpu()->ci_data.cpu_selcluster;
    // Puts the thread by hand into the state of one that is polling, so that logwakeup has
    // somebody to notify and the change to SEL_RESET can be seen.
    curlwp->l_selflag = SEL_SCANNING;
    KCHECK_EQ(logpoll(0, POLLIN | POLLOUT, curlwp), 0);
    put("more\n");
    logwakeup();
    KCHECK_EQ(curlwp->l_selflag, SEL_RESET);
    selclear();
    KCHECK_EQ(logpoll(0, POLLIN | POLLOUT, curlwp), POLLIN);
    // Empties the ring, so that the read after the thread's creation has to wait for its text.
    KCHECK_EQ(read_log(got, sizeof(got), &left, 0), 0);

    KREQUIRE(
        kthread_create({.function = print_later, .priority = PRI_KTHREAD, .flags = KTHREAD_MPSAFE},
                       nullptr, "printer") == 0);
    KCHECK_EQ(read_log(got, sizeof(got), &left, 0), 0);
    KCHECK(left == sizeof(got) - 5 && memcmp(got, "news\n", 5) == 0);

    KCHECK_EQ(logioctl(0, 0, nullptr, 0, curlwp), EPASSTHROUGH);
    KCHECK_EQ(logclose(0, 0, 0, curlwp), 0);
    KCHECK_EQ(logopen(0, 0, 0, curlwp), 0);
    logclose(0, 0, 0, curlwp);
}
