/*
 * Buffers that files are read into, as whole pages or not, and everything that may happen to both
 * sides afterwards: neither must see what becomes of the other. Each process has a file of its own,
 * and one to read is common to all.
 */
#include "check.h"
#include "children.h"
#include "random.h"
#include <fcntl.h>
#include <string.h>
#include <sys/mman.h>
#include <unistd.h>

static constexpr unsigned PAGE = 8192, MOST = 11 * PAGE, PROCESSES = 4, STEPS = 1200;

/* What the process's file has to hold; its children write to the file, too. */
struct file_model {
    unsigned size;
    unsigned char bytes[MOST];
};

static file_model *own;
static unsigned char common[MOST];
static unsigned char *mapped;    /* the process's file, as long as it ever gets */
static unsigned char *buffer;    /* what is tested */
static unsigned char held[MOST]; /* what the buffer has to hold */
static int own_fd, common_fd;

/* Mostly at the beginning of a page. */
static unsigned any_place(unsigned end)
{
    const unsigned place = random_below(end);
    return random_below(4) ? place / PAGE * PAGE : place;
}

static void read_into_buffer(int fd, const unsigned char *bytes, unsigned size)
{
    const unsigned from = any_place(MOST), to = any_place(MOST);
    unsigned length = random_below(2) ? MOST - to : random_below(MOST - to);
    if (length > 8 * PAGE)
        length = 8 * PAGE;
    const unsigned there = from >= size ? 0 : length < size - from ? length : size - from;
    CHECK(lseek(fd, from, SEEK_SET) == int(from));
    CHECK(read(fd, buffer + to, length) == int(there));
    memcpy(held + to, bytes + from, there);
}

static void write_from_buffer()
{
    const unsigned from = any_place(MOST), to = any_place(MOST);
    const unsigned most = MOST - (from > to ? from : to), length = 1 + random_below(most);
    CHECK(lseek(own_fd, to, SEEK_SET) == int(to));
    CHECK(write(own_fd, buffer + from, length) == int(length));
    memcpy(own->bytes + to, held + from, length);
    if (to + length > own->size)
        own->size = to + length;
}

static void store(unsigned char *memory, unsigned char *model, unsigned end)
{
    for (unsigned count = random_below(6); end > 0 && count > 0; count--) {
        const unsigned at = random_below(end);
        memory[at] = model[at] = static_cast<unsigned char>(random_below(256));
    }
}

static void resize()
{
    const unsigned size = any_place(MOST);
    CHECK(ftruncate(own_fd, size) == 0);
    if (size < own->size)
        memset(own->bytes + size, 0, MOST - size);
    own->size = size;
}

static void map_anew()
{
    const unsigned at = random_below(MOST / PAGE) * PAGE;
#ifdef __mips__
    CHECK(mmap(buffer + at, PAGE, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANON | MAP_FIXED, -1,
               0) == buffer + at);
#else /* other machines may have larger pages */
    memset(buffer + at, 0, PAGE);
#endif
    memset(held + at, 0, PAGE);
}

static void lock_for_a_while()
{
    unsigned char *page = buffer + random_below(MOST / PAGE) * PAGE;
    CHECK(mlock(page, PAGE) == 0);
    read_into_buffer(own_fd, own->bytes, own->size);
    store(buffer, held, MOST);
    CHECK(munlock(page, PAGE) == 0);
}

static void compare()
{
    static unsigned char read_back[MOST + 1];
    CHECK(memcmp(buffer, held, MOST) == 0);
    CHECK(pread(own_fd, read_back + 1, MOST, 0) == int(own->size));
    CHECK(memcmp(read_back + 1, own->bytes, own->size) == 0);
    CHECK(memcmp(mapped, own->bytes, own->size) == 0);
}

static void take_steps(unsigned count, bool may_fork)
{
    for (; count > 0 && failed_checks == 0; count--) {
        switch (random_below(24)) {
        case 0:
            resize();
            break;
        case 1:
            map_anew();
            break;
        case 2:
            lock_for_a_while();
            break;
        case 3:
            CHECK(msync(mapped, MOST, MS_SYNC | MS_INVALIDATE) == 0);
            break;
        case 4:
            if (may_fork)
                expect_success(in_child([] { take_steps(20, false); }));
            break;
        case 5:
        case 6:
            compare();
            break;
        case 7:
        case 8:
        case 9:
            write_from_buffer();
            break;
        case 10:
        case 11:
            store(mapped, own->bytes, own->size);
            break;
        case 12:
        case 13:
        case 14:
            store(buffer, held, MOST);
            break;
        case 15:
        case 16:
        case 17:
            read_into_buffer(common_fd, common, MOST);
            break;
        default:
            read_into_buffer(own_fd, own->bytes, own->size);
        }
    }
    compare();
}

static unsigned char *new_memory(int flags, int fd)
{
    void *memory = mmap(nullptr, sizeof(file_model), PROT_READ | PROT_WRITE, flags, fd, 0);
    CHECK(memory != MAP_FAILED);
    return static_cast<unsigned char *>(memory);
}

static void work(unsigned self)
{
    char name[] = "own0";
    name[3] = char('0' + self);
    random_state = 77777 * (self + 1);
    own_fd = open(name, O_CREAT | O_TRUNC | O_RDWR, 0644);
    common_fd = open("common", O_RDONLY);
    own = reinterpret_cast<file_model *>(new_memory(MAP_SHARED | MAP_ANON, -1));
    mapped = new_memory(MAP_SHARED, own_fd);
    buffer = new_memory(MAP_PRIVATE | MAP_ANON, -1);
    take_steps(STEPS, true);
}

int main()
{
    random_state = 1;
    for (unsigned char &byte : common)
        byte = static_cast<unsigned char>(random_below(256));
    const int fd = open("common", O_CREAT | O_TRUNC | O_RDWR, 0644);
    CHECK(write(fd, common, MOST) == int(MOST));
    close(fd);

    pid_t workers[PROCESSES];
    for (unsigned self = 0; self < PROCESSES; self++)
        workers[self] = in_child([self] { work(self); });
    for (const pid_t worker : workers)
        expect_success(worker);
    return failed_checks != 0;
}
