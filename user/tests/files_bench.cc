/* What work on the files of a volume costs while all of it is in memory, in instructions. */
#include "check.h"
#include "on_disk.h"
#include <fcntl.h>
#include <unistd.h>

/* The board's counter moves with every second instruction. */
static unsigned instructions()
{
    unsigned count;
    asm volatile("rdhwr %0, $2" : "=r"(count));
    return count * 2;
}

static char data[64 * 1024];

/* The cheapest of several rounds: now and then the disk's interrupts come in between. */
template <class Deed>
static void measure(const char *what, unsigned most, Deed deed)
{
    constexpr int ROUNDS = 20, TIMES = 20;
    unsigned least = ~0u;
    deed(); /* what is done only once */
    for (int round = 0; round < ROUNDS; round++) {
        const unsigned start = instructions();
        for (int i = 0; i < TIMES; i++)
            deed();
        const unsigned cost = (instructions() - start) / TIMES;
        least = cost < least ? cost : least;
    }
    print(what, ": ", least, " of ", most);
}

static int files_bench()
{
    const int fd = open("file", O_RDWR | O_CREAT, 0644);
    CHECK(fd >= 0);
    CHECK(write(fd, data, sizeof(data)) == sizeof(data));
    measure("read 4 KiB", 2376, [fd] {
        lseek(fd, 8192, 0);
        read(fd, data, 4096);
    });
    measure("read 64 KiB", 31680, [fd] {
        lseek(fd, 0, 0);
        read(fd, data, sizeof(data));
    });
    measure("write 4 KiB", 2718, [fd] {
        lseek(fd, 8192, 0);
        write(fd, data, 4096);
    });
    measure("create and remove", 8700, [] {
        close(open("new", O_RDWR | O_CREAT, 0644));
        unlink("new");
    });
    measure("lseek", 0, [fd] { lseek(fd, 8192, 0); });
    CHECK(close(fd) == 0);
    return 0;
}

int main()
{
    return run_on_disk(files_bench, MNT_ASYNC);
}
