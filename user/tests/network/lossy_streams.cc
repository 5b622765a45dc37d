/* TCP with somebody else's network stack, over wires that lose, repeat and reorder packets. */
#include "wire_stream.h"
#include <initializer_list>

static void set_faults(const char *kind, int one_in)
{
    char text[30];
    snprintf(text, sizeof(text), "%s %d", kind, one_in);
    command(text);
}

/* Some router on the way has less room, and says so. */
static void narrow_path()
{
    command("narrow 700");
    there_and_back(connect_to_far_end(ECHO_PORT), 200000, 7);
    command("narrow 0");
}

/*
 * The program leaves little room, on one side or the other. With less than a segment, lwIP cuts its
 * last one and forgets that the end belongs to the second half.
 */
static void small_buffers()
{
    for (const int which : {SO_RCVBUF, SO_SNDBUF}) {
        const int fd = connect_to_far_end(ECHO_PORT), few = which == SO_RCVBUF ? 3000 : 1000;
        CHECK(setsockopt(fd, SOL_SOCKET, which, &few, sizeof(few)) == 0);
        there_and_back(fd, 50000, 8);
    }
}

/* Somebody pulls the plug, and finds out that it was the wrong one. */
static void interrupted(const both_wires &wires)
{
    const int fd = connect_to_far_end(ECHO_PORT);
    const pid_t hand = in_child([&] {
        poll(nullptr, 0, 100);
        wires.destroy(0);
        poll(nullptr, 0, 2000);
        wires.make(0);
    });
    there_and_back(fd, 2000000, 9);
    expect_success(hand);
}

int main()
{
    const both_wires wires;
    struct {
        int loss;
        long total;
    } constexpr cases[] = {{0, 500000}, {100, 1000000}, {20, 300000}, {5, 100000}};
    /* Where much is lost, lwIP may say nothing for minutes, and so does this program. */
    const pid_t clock = in_child([] { wait_minutes(60); });

    narrow_path();
    small_buffers();
    interrupted(wires);
    set_faults("duplicate", 20);
    set_faults("reorder", 10);
    for (const auto &c : cases) {
        set_faults("loss", c.loss);
        there_and_back(connect_to_far_end(ECHO_PORT), c.total, 4);
        there_and_back(be_connected(), c.total / 4, 5);
        greeted();
        print("one in ", c.loss, " lost");
    }
    for (const char *kind : {"loss", "duplicate", "reorder"})
        set_faults(kind, 0);
    kill(clock, SIGKILL);
    CHECK(waitpid(clock, nullptr, 0) == clock);
    forget_connections();
    return failed_checks != 0;
}
