/* What reading and writing files costs on a volume, in instructions. */
#include "measure.h"
#include "on_disk.h"
#include "threads.h"
#include <dirent.h>
#include <fcntl.h>
#include <string.h>
#include <sys/mman.h>

alignas(8192) static char buffer[65536 + 1];
static constexpr int LONG = 65536;

/*
 * What programs with threads pay: while this one sleeps, the descriptors are not the caller's
 * alone.
 */
static void measure_with_second_thread(int fd)
{
    static thread partner;
    static int turn = 0;
    start_thread(&partner, [](int) { futex(&turn, FUTEX_WAIT | FUTEX_PRIVATE_FLAG, 0); }, 0);
    measure("read 4 KiB with a second thread", 500, [&](int i) {
        if (i % 16 == 0)
            lseek(fd, 0, SEEK_SET);
        read(fd, buffer, 4096);
    });
    measure("pread 64 KiB with a second thread", 100, [&](int) { pread(fd, buffer, LONG, 0); });
    turn = 1;
    futex(&turn, FUTEX_WAKE | FUTEX_PRIVATE_FLAG, 1);
    join_thread(&partner);
}

/* Pages that the file system has to be asked for: of a hole, so that no disk is waited for. */
static void measure_missing_pages()
{
    const int fd = open("hole", O_CREAT | O_RDWR, 0644);
    ftruncate(fd, 256 * 8192);
    measure("read 8 KiB that are not in memory", 200, [&](int) { read(fd, buffer, 8192); });
    close(fd);
    unlink("hole");
}

/* Memory that the program has not used yet, and files that grow. */
static void measure_new_pages()
{
    static constexpr int ROUNDS = 20;
    const int fd = open("long", O_CREAT | O_RDWR, 0644);
    measure("append 8 KiB", 100, [&](int) { write(fd, buffer, 8192); });
    measure("append 100 bytes", 100, [&](int) { write(fd, buffer, 100); });
    auto *memory = static_cast<char *>(mmap(nullptr, 2 * (ROUNDS + 1) * LONG,
                                            PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANON, -1, 0));
    measure("pread 64 KiB into new memory", ROUNDS,
            [&](int i) { pread(fd, memory + i * LONG, LONG, 0); });
    memory += (ROUNDS + 1) * LONG;
    measure("pread 8 KiB into new memory", ROUNDS,
            [&](int i) { pread(fd, memory + i * LONG, 8192, 0); });
    measure("write 64 KiB of a file that has just been mapped", ROUNDS, [&](int) {
        void *mapped = mmap(nullptr, LONG, PROT_READ, MAP_SHARED, fd, 0);
        pwrite(fd, mapped, LONG, 4 * LONG);
        munmap(mapped, LONG);
    });
    close(fd);
    unlink("long");
}

static void measure_answers()
{
    CHECK(symlink("a name", "link") == 0);
    measure("read a link", 200, [](int) { readlink("link", buffer, sizeof(buffer)); });
    measure("list a folder", 200, [](int) {
        DIR *folder = opendir(".");
        while (readdir(folder)) {
        }
        closedir(folder);
    });
    unlink("link");
}

/* Each time another name, three levels down. */
static void measure_creating(const char *what)
{
    static char name[] = "one/two/new.a";
    CHECK(mkdir("one", 0755) == 0 && mkdir("one/two", 0755) == 0);
    measure(what, 200, [](int i) {
        name[sizeof(name) - 2] = char('a' + i % 16);
        close(open(name, O_CREAT | O_RDWR, 0644));
        unlink(name);
    });
    CHECK(rmdir("one/two") == 0 && rmdir("one") == 0);
}

static int measure_files()
{
    const int fd = open("file", O_CREAT | O_RDWR, 0644);
    for (int i = 0; i < 4; i++)
        CHECK(write(fd, buffer, LONG) == LONG);
    auto at_start = [fd] { lseek(fd, 0, SEEK_SET); };
    measure("lseek", 500, [&](int) { at_start(); });
    measure("read a byte", 1000, [&](int) { read(fd, buffer, 1); });
    at_start();
    measure("write a byte", 1000, [&](int) { write(fd, buffer, 1); });
    at_start();
    measure("read 512 bytes", 100, [&](int) { read(fd, buffer, 512); });
    at_start();
    measure("write 512 bytes", 100, [&](int) { write(fd, buffer, 512); });
    measure("read 4 KiB", 500, [&](int i) {
        if (i % 16 == 0)
            at_start();
        read(fd, buffer, 4096);
    });
    measure("write 4 KiB", 500, [&](int i) {
        if (i % 16 == 0)
            at_start();
        write(fd, buffer, 4096);
    });
    measure("lseek and read 64 KiB", 100, [&](int) {
        at_start();
        read(fd, buffer, LONG);
    });
    measure("read 64 KiB", 100, [&](int i) {
        if (i % 4 == 0)
            at_start();
        read(fd, buffer, LONG);
    });
    measure("lseek and read 64 KiB, to an odd address", 100, [&](int) {
        at_start();
        read(fd, buffer + 1, LONG);
    });
    measure("lseek, read 64 KiB and write to each page", 100, [&](int) {
        at_start();
        read(fd, buffer, LONG);
        for (int at = 0; at < LONG; at += 8192)
            buffer[at]++;
    });
    measure("lseek and write 64 KiB", 100, [&](int) {
        at_start();
        write(fd, buffer, LONG);
    });
    measure("lseek, read and write 64 KiB", 100, [&](int) {
        at_start();
        read(fd, buffer, LONG);
        at_start();
        write(fd, buffer, LONG);
    });
    measure("pread 4 KiB", 500, [&](int i) { pread(fd, buffer, 4096, i % 16 * 4096); });
    measure("pwrite 4 KiB", 500, [&](int i) { pwrite(fd, buffer, 4096, i % 16 * 4096); });
    measure_with_second_thread(fd);
    close(fd);
    measure_missing_pages();
    measure_new_pages();
    measure_answers();
    measure_creating("create, close and remove a file");
    unlink("file");
    return 0;
}

/* What is complete begins its way to the disk, and is changed again meanwhile. */
static int measure_rewriting()
{
    const int fd = open("file", O_CREAT | O_RDWR, 0644);
    measure("write 256 KiB again in pieces of 8 KiB", 20, [&](int) {
        lseek(fd, 0, SEEK_SET);
        for (int i = 0; i < 32; i++)
            write(fd, buffer, 8192);
    });
    close(fd);
    unlink("file");
    return 0;
}

/* With the waits for the disk. */
static void measure_syncing(const char *what)
{
    measure(what, 50, [](int) {
        const int fd = open("file", O_CREAT | O_RDWR, 0644);
        write(fd, buffer, 8192);
        fsync(fd);
        close(fd);
        unlink("file");
    });
}

static int measure_without_journal()
{
    measure_syncing("create, write, fsync, remove");
    const int fd = open("file", O_CREAT | O_RDWR, 0644);
    measure("write 8 KiB again and fsync", 50, [fd](int) {
        pwrite(fd, buffer, 8192, 0);
        fsync(fd);
    });
    close(fd);
    return measure_rewriting();
}

static int measure_with_journal()
{
    measure_creating("create, close and remove a file, with a journal");
    measure_syncing("create, write, fsync, remove, with a journal");
    return 0;
}

int main()
{
    /* The first without waiting for the disk. */
    return run_on_disk(measure_files, MNT_ASYNC, "/mnt", false) ||
           run_on_disk(measure_without_journal, 0, "/mnt", false) ||
           run_on_disk(measure_with_journal, MNT_LOG);
}
