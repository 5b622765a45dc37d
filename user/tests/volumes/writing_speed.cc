/*
 * How long everyday writing takes on a disk, in microseconds, with all waits for it.
 *
 * usage: writing_speed journal|none
 */
#include "measure.h"
#include "second_disk.h"
#include <fcntl.h>
#include <stdio.h>

// Runs one workload after another on the files of a second disk, and prints the microseconds that
// each took. Every workload goes through time(), which calls it once between two readings of the
// clock. The big file "long" is left behind by write_all() and changed again by later workloads,
// so their order matters.
static constexpr int SIZE = 24 << 20;
static char data[65536];

template <class Deed>
static void time(const char *what, Deed deed)
{
    // What earlier work left unwritten is sent on its way first, so that less of it is charged to
    // this measurement.
    sync();
    const long long start = nanoseconds();
    deed();
    print(what, ": ", (nanoseconds() - start) / 1000);
}

static void write_all(int piece, bool synced, bool anew)
{
    const int fd = open("long", O_CREAT | O_RDWR | (anew ? O_TRUNC : 0), 0644);
    // SIZE must be a multiple of piece, and piece no larger than data: 8192 makes 3072 calls,
    // 65536 makes 384.
    for (int at = 0; at < SIZE; at += piece)
        CHECK(write(fd, data, std::size_t(piece)) == piece);
    CHECK((!synced || fsync(fd) == 0) && close(fd) == 0);
}

static void write_file(const char *kind, int number, int size, int flags)
{
    char name[20];
    snprintf(name, sizeof(name), "%s%d", kind, number);
    const int fd = open(name, O_CREAT | O_WRONLY | flags, 0644);
    CHECK(write(fd, data, std::size_t(size)) == size && close(fd) == 0);
}

/* Each step of a script leaves its output to the next one. */
static void use_temporary_files()
{
    for (int i = 0; i < 8; i++)
        write_file("step", i, 5000, O_TRUNC);
    for (int i = 0; i < 8; i++) {
        char name[20];
        snprintf(name, sizeof(name), "step%d", i);
        const int fd = open(name, O_RDONLY);
        CHECK(read(fd, data, sizeof(data)) == 5000 && close(fd) == 0 && unlink(name) == 0);
    }
}

/* What was there is noted first, and forgotten in the end. */
static void change_database()
{
    // No O_CREAT for the database: it must be there already, with its full length, from
    // write_all().
    const int database = open("long", O_RDWR), note = open("note", O_CREAT | O_RDWR, 0644);
    for (int i = 0; i < 1000; i++) {
        // Strides over the 6144 pages without repeats, as 7919 has no factor in common with 6144:
        // i = 1 gives page 1775, i = 2 page 3550.
        const int at = i * 7919 % (SIZE / 4096) * 4096;
        // The note must be on disk before the page is overwritten, and the page before the note is
        // emptied; hence two waits in each transaction.
        CHECK(pwrite(note, data, 4096, 0) == 4096 && fsync(note) == 0);
        CHECK(pwrite(database, data, 4096, at) == 4096 && fsync(database) == 0);
        CHECK(ftruncate(note, 0) == 0);
    }
    CHECK(close(database) == 0 && close(note) == 0);
}

int main(int argc, char **argv)
{
    if (argc != 2) {
        print("usage: writing_speed journal|none");
        return 2;
    }
    enter_second_disk(argv[1]);
    time("24 MiB anew by 8 KiB", [] { write_all(8192, false, true); });
    time("24 MiB anew by 64 KiB", [] { write_all(65536, false, true); });
    time("24 MiB anew by 8 KiB with fsync", [] { write_all(8192, true, true); });
    time("24 MiB anew by 64 KiB with fsync", [] { write_all(65536, true, true); });
    time("24 MiB over themselves by 8 KiB", [] { write_all(8192, false, false); });
    time("24 MiB over themselves by 64 KiB", [] { write_all(65536, false, false); });
    time("24 MiB over themselves by 8 KiB with fsync", [] { write_all(8192, true, false); });
    time("24 MiB over themselves by 64 KiB with fsync", [] { write_all(65536, true, false); });
    time("500 small files", [] {
        for (int i = 0; i < 500; i++)
            write_file("small", i, 3000, O_TRUNC);
    });
    time("a line to each of five logs, 100 times", [] {
        for (int i = 0; i < 500; i++)
            write_file("log", i % 5, 80, O_APPEND);
    });
    time("eight temporary files, 10 times", [] {
        for (int i = 0; i < 10; i++)
            use_temporary_files();
    });
    time("1000 small transactions", change_database);
    return leave_second_disk("writing_speed", 0);
}
