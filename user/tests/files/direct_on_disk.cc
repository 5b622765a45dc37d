/* Transfers that go straight between a program's memory and the disk, mixed with ordinary ones. */
#include "children.h"
#include "on_disk.h"
#include "threads.h"
#include <fcntl.h>
#include <initializer_list>
#include <string.h>
#include <sys/mman.h>

static char written[100000], got[100000];

static int use_direct()
{
    const int direct = open("file", O_CREAT | O_RDWR | O_DIRECT, 0600);
    const int plain = open("file", O_RDWR);
    for (unsigned i = 0; i < sizeof(written); i++)
        written[i] = static_cast<char>(i * 7 + i / 251);
    CHECK(write(plain, written, sizeof(written)) == sizeof(written));
    /* As much as is whole sectors goes the short way, the rest the long one; both see the same. */
    for (int offset : {0, 512, 8192, 8200, 65536, 99000}) {
        const int left = static_cast<int>(sizeof(written)) - offset;
        memset(got, 0, sizeof(got));
        CHECK(lseek(direct, offset, SEEK_SET) == offset);
        CHECK(read(direct, got, sizeof(got)) == left && memcmp(got, written + offset, left) == 0);

        memset(written + offset, offset / 512 + 1, left / 2);
        CHECK(lseek(direct, offset, SEEK_SET) == offset);
        CHECK(write(direct, written + offset, left / 2) == left / 2);
        CHECK(lseek(plain, 0, SEEK_SET) == 0);
        CHECK(read(plain, got, sizeof(got)) == sizeof(got));
        CHECK(memcmp(got, written, sizeof(got)) == 0);
    }
    CHECK(close(direct) == 0 && close(plain) == 0 && unlink("file") == 0);
    return 0;
}

static constexpr int SIZE = 65536, MAPPED = SIZE + 8192;
static char *buffer; /* of which the first sector stays out of it */
static bool begun;

/* The child shares the buffer's pages until one of the two writes to them. */
static void fork_and_store(int)
{
    while (!load(begun))
        give_way();
    const pid_t child = in_child([] {});
    store(buffer[0], '!');
    expect_success(child);
}

/* The buffer's file goes with its last mapping, while somebody wants the journal written. */
static void unmap_and_sync(int)
{
    while (!load(begun))
        give_way();
    CHECK(munmap(buffer, MAPPED) == 0);
    const int other = open("other", O_CREAT | O_RDWR, 0600);
    CHECK(fsync(other) == 0 && close(other) == 0 && unlink("other") == 0);
}

static void *map_nameless_file()
{
    const int fd = open("buffer", O_CREAT | O_RDWR, 0600);
    CHECK(ftruncate(fd, MAPPED) == 0 && unlink("buffer") == 0);
    void *mapped = mmap(nullptr, MAPPED, PROT_READ | PROT_WRITE, MAP_SHARED, fd, 0);
    CHECK(close(fd) == 0);
    return mapped;
}

static int count(const char *from, char wanted)
{
    int found = 0;
    for (int i = 0; i < SIZE; i++)
        found += from[i] == wanted;
    return found;
}

/* The other thread comes to it when this one waits for the disk. */
static ssize_t transfer_beside(void (*deed)(int), bool writes)
{
    static thread other;
    const int direct = open("file", O_RDWR | O_DIRECT);
    memset(buffer, 'b', MAPPED);
    store(begun, false);
    CHECK(start_thread(&other, deed, 0) == 0);
    give_way();
    store(begun, true);
    char *const from = buffer + 512;
    const ssize_t moved = writes ? write(direct, from, SIZE) : read(direct, from, SIZE);
    CHECK(join_thread(&other) == 0 && close(direct) == 0);
    return moved;
}

static void transfer_while_the_buffer_changes()
{
    const int plain = open("file", O_CREAT | O_RDWR, 0600);
    memset(got, 'f', SIZE);
    CHECK(write(plain, got, SIZE) == SIZE && fsync(plain) == 0);

    buffer = static_cast<char *>(
        mmap(nullptr, MAPPED, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANON, -1, 0));
    CHECK(transfer_beside(fork_and_store, false) == SIZE);
    CHECK(count(buffer + 512, 'f') == SIZE);
    CHECK(munmap(buffer, MAPPED) == 0);

    buffer = static_cast<char *>(map_nameless_file());
    const bool unmapped_early = transfer_beside(unmap_and_sync, true) != SIZE;
    CHECK(!unmapped_early || errno == EFAULT);
    CHECK(pread(plain, got, SIZE, 0) == SIZE && (unmapped_early || count(got, 'b') == SIZE));
    CHECK(close(plain) == 0 && unlink("file") == 0);
}

static int use_disk()
{
    use_direct();
    transfer_while_the_buffer_changes();
    return 0;
}

int main()
{
    return run_on_disk(use_disk);
}
