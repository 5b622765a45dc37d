/* `lent_pages` while another process uses nearly all memory, and a file that takes the rest. */
#define main lent_pages
#include "lent_pages.cc"
#undef main

#include "on_disk.h"
#include <initializer_list>
#include <signal.h>

static constexpr unsigned MEMORY = 74 << 20, FILE_SIZE = 24 << 20;

static void press(int ready)
{
    static char piece[8 * PAGE];
    const int fd = open("../large", O_CREAT | O_RDWR, 0600);
    unlink("../large");
    for (unsigned at = 0; at < FILE_SIZE; at += sizeof(piece))
        CHECK(write(fd, piece, sizeof(piece)) == sizeof(piece));
    auto *memory = static_cast<volatile char *>(
        mmap(nullptr, MEMORY, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANON, -1, 0));
    for (unsigned at = 0; at < MEMORY; at += PAGE)
        memory[at] = 1;
    CHECK(write(ready, "", 1) == 1);
    for (;;) {
        lseek(fd, 0, SEEK_SET);
        while (read(fd, piece, sizeof(piece)) > 0)
            continue;
    }
}

static int work_under_pressure()
{
    int ends[2];
    char byte;
    set_longest_wait(30000); /* a slow disk takes as long for the file, before all else */
    CHECK(pipe(ends) == 0 && mkdir("work", 0755) == 0 && chdir("work") == 0);
    const pid_t presser = in_child([&] { press(ends[1]); });
    CHECK(read(ends[0], &byte, 1) == 1);
    const int status = lent_pages();
    end_child(presser);
    for (const char *name : {"common", "own0", "own1", "own2", "own3"})
        CHECK(unlink(name) == 0);
    CHECK(chdir("..") == 0 && rmdir("work") == 0);
    close(ends[0]);
    close(ends[1]);
    return status;
}

int main()
{
    return run_on_disk(work_under_pressure, MNT_ASYNC);
}
