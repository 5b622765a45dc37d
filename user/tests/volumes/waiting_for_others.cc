/*
 * Some write long files, others make and remove many, with a journal: nobody else waits long for
 * them.
 */
#include "children.h"
#include "measure.h"
#include "on_disk.h"
#include <fcntl.h>
#include <initializer_list>
#include <stdio.h>
#include <sys/mman.h>

static constexpr int LONGEST = 300, ROUNDS = 120;
static char data[65536];

static void write_long_file()
{
    for (;;) {
        const int fd = open("long", O_CREAT | O_RDWR | O_TRUNC, 0644);
        for (int i = 0; i < 320; i++)
            CHECK(write(fd, data, sizeof(data)) == sizeof(data));
        CHECK(close(fd) == 0 && unlink("long") == 0);
    }
}

static void write_by_way_of_memory()
{
    constexpr int size = 20 << 20, page = 8192;
    for (;;) {
        const int fd = open("long", O_CREAT | O_RDWR | O_TRUNC, 0644);
        CHECK(ftruncate(fd, size) == 0);
        void *pages = mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_SHARED, fd, 0);
        for (int at = 0; at < size; at += page)
            static_cast<char *>(pages)[at] = 1;
        CHECK(munmap(pages, size) == 0 && close(fd) == 0 && unlink("long") == 0);
    }
}

static void make_many_files()
{
    char name[8];
    for (int i = 0;; i = (i + 1) % 1000) {
        snprintf(name, sizeof(name), "m%d", i % 500);
        const int fd = i < 500 ? open(name, O_CREAT | O_RDWR, 0644) : -1;
        CHECK(i < 500 ? write(fd, data, 3000) == 3000 && close(fd) == 0 : unlink(name) == 0);
    }
}

static void work_beside(void (*others)())
{
    const pid_t busy = in_child(others);
    int longest = 0;
    for (int i = 0; i < ROUNDS; i++) {
        const int start = milliseconds();
        const int fd = open("new", O_CREAT | O_RDWR, 0644);
        CHECK(write(fd, data, 4000) == 4000 && close(fd) == 0 && unlink("new") == 0);
        const int took = milliseconds() - start;
        longest = took > longest ? took : longest;
        sleep_a_moment(10);
    }
    if (longest > LONGEST)
        print("somebody has waited for ", longest, " ms");
    CHECK(longest <= LONGEST);
    CHECK(kill(busy, SIGKILL) == 0 && waitpid(busy, nullptr, 0) == busy);
}

static int work()
{
    for (auto others : {write_long_file, write_by_way_of_memory, make_many_files})
        work_beside(others);
    return 0;
}

int main()
{
    return run_on_disk(work, MNT_LOG);
}
