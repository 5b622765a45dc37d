/*
 * What a byte costs on its way through a pseudo-terminal: a megabyte in each direction, while a
 * third thread polls it. The figures that count come from the image `quarix-RI120-bench`.
 */
#include "kern/base/printf.h"
#include "kern/test/ktest.h"
#include "kern/test/pseudo_terminal.h"
#include "kern/test/threads.h"
#include "machine/cpu_counter.h"

// Measures how many cycles a byte takes from one end of a pair to the other. measure() reads in
// the calling thread while write_all() sends 256 blocks and watch() polls the receiving end about
// once a tick. The three share one static `stream`, whose `done` ends the polling. Echo has to be
// off, or typed text would come back as output that nobody reads.
static constexpr std::size_t MEGABYTE = 1 << 20, BLOCK = 4096;

struct stream {
    dev_t from, to;
    char text[BLOCK];
    volatile bool done;
};

static void write_all(void *argument)
{
    auto *s = static_cast<stream *>(argument);

    for (std::size_t sent = 0; sent < MEGABYTE; sent += BLOCK)
        KCHECK_EQ(pseudo_terminal::transfer(s->from, UIO_WRITE, s->text, BLOCK, 0), BLOCK);
    kthread_exit(0);
}

static void watch(void *argument)
{
    auto *s = static_cast<stream *>(argument);

    while (!s->done) {
        cdev_poll(s->to, POLLIN, curlwp);
        kpause("watch", false, 1, nullptr);
    }
    kthread_exit(0);
}

/* Every 64th character is a newline. */
static void measure(const char *what, dev_t from, dev_t to, std::size_t expected)
{
    static constinit stream s = {};
    static constinit char text[BLOCK] = {};
    test_threads threads;

    s.from = from;
    s.to = to;
    s.done = false;
    // A block is 64 whole lines of 64 characters, so the last one ends in a newline too, and a
    // slave that reads by lines gets everything.
    for (std::size_t i = 0; i < BLOCK; i++)
        s.text[i] = i % 64 == 63 ? '\n' : 'a' + i % 26;
    const std::uint32_t start = cpu_counter32();
    threads.start(write_all, &s);
    threads.start(watch, &s);
    std::size_t received = 0;
    while (received < expected) {
        const int n = pseudo_terminal::transfer(to, UIO_READ, text, BLOCK, 0);
        KREQUIRE(n > 0);
        received += n;
    }
    // The unsigned subtraction stays right over one wrap of the 32-bit counter.
    const std::uint32_t counts = cpu_counter32() - start;
    s.done = true;
    KCHECK_EQ(received, expected);
    printf("%s: %u cycles a byte\n", what,
           unsigned(std::uint64_t{counts} * CYCLES_PER_COUNT / MEGABYTE));
}

KTEST(a_megabyte_each_way)
{
    pseudo_terminal pty;

    termios t = pty.modes();
    t.c_lflag &= ~ECHO;
    KCHECK_EQ(pty.set_modes(t), 0);
    // Each of the 16384 newlines reaches the master with a carriage return before it.
    measure("output", pty.slave, pty.master, MEGABYTE + MEGABYTE / 64);
    measure("lines typed", pty.master, pty.slave, MEGABYTE);
    t.c_lflag = 0;
    t.c_iflag = 0;
    KCHECK_EQ(pty.set_modes(t), 0);
    measure("characters typed", pty.master, pty.slave, MEGABYTE);
}
