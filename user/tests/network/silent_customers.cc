/*
 * A server whose customers lose interest: it closes the connections of most, and keeps others. None
 * of them reads his answer, and some send much that the server does not read either. Whoever reads
 * gets his answer within a second all the same, and nobody ends for want of memory.
 */
#include "children.h"
#include "connection.h"
#include "measure.h"
#include "server.h"
#include "wire.h"
#include <stdio.h>
#include <sys/mman.h>

/* What one met who reads, in memory that all see. */
struct experience {
    int answers, failures, longest; /* ms */
    int start;                      /* of the last request */
};

static bool is_served()
{
    static char text[ORDINARY_ANSWER];
    const int fd = connect_to(at(PORT));
    unsigned length = 0;

    write(fd, "read\n", 5);
    for (int more; (more = read(fd, text, sizeof(text))) > 0; length += unsigned(more)) {
    }
    close(fd);
    return length == ORDINARY_ANSWER;
}

[[noreturn]] static void ask_again_and_again(experience *own)
{
    for (;; sleep_a_moment(20)) {
        own->start = milliseconds();
        own->failures += !is_served();
        own->answers++;
        const int took = milliseconds() - own->start;
        if (took > own->longest)
            own->longest = took;
    }
}

static void come(const char *what, const char *order, int count, experience *reader)
{
    char text[50];

    reader->answers = reader->longest = 0;
    snprintf(text, sizeof(text), "customers %d %d %s", PORT, count, order);
    const int served = command(text);
    sleep_a_moment(2000);
    print(what, ": ", served, " customers; of those who read ", reader->answers, ", ",
          reader->failures, " without an answer, longest ", reader->longest, " ms");
    CHECK(served == count);
    CHECK(reader->answers > 0 && reader->failures == 0 && reader->longest <= 1000);
    CHECK(milliseconds() - reader->start <= 1000); /* he may still wait */
}

int main()
{
    const both_wires wires;
    auto *reader = static_cast<experience *>(
        mmap(nullptr, sizeof(experience), PROT_READ | PROT_WRITE, MAP_ANON | MAP_SHARED, -1, 0));

    have_loopback();
    const pid_t server = start_server(0);
    const pid_t who_reads = in_child([=] { ask_again_and_again(reader); });

    come("closed", "close", 15000, reader);
    come("kept", "stay", 2000, reader);
    come("talking", "talk", 1500, reader);

    command("leave");
    end_child(who_reads);
    end_child(server);
    wait_minutes(2);
    return failed_checks != 0;
}
