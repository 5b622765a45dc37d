/* A program and the file that it has mapped are larger than all memory, and swap there is none. */
#include "children.h"
#include "on_disk.h"
#include <fcntl.h>
#include <sys/mman.h>

static constexpr unsigned PAGE = 8192, OWN = (76 << 20) / PAGE, MAPPED = (32 << 20) / PAGE;

static int read_much()
{
    static unsigned page[PAGE / 4];
    sleep_a_moment(15000); /* a shortage after a long time is a new one, and has time to end */
    const int fd = open("large", O_CREAT | O_RDWR, 0644);
    for (unsigned i = 0; i < MAPPED; i++) {
        page[0] = page[PAGE / 4 - 1] = i * 7 + 1;
        CHECK(write(fd, page, PAGE) == int(PAGE));
    }
    auto *own = static_cast<unsigned *>(
        mmap(nullptr, OWN * PAGE, PROT_READ | PROT_WRITE, MAP_ANON | MAP_PRIVATE, -1, 0));
    auto *file =
        static_cast<const unsigned *>(mmap(nullptr, MAPPED * PAGE, PROT_READ, MAP_SHARED, fd, 0));
    for (unsigned i = 0; i < OWN; i++)
        own[i * (PAGE / 4)] = i;
    unsigned wrong = 0;
    for (int time = 0; time < 2; time++)
        for (unsigned i = 0; i < MAPPED; i++)
            wrong +=
                file[i * (PAGE / 4)] != i * 7 + 1 || file[(i + 1) * (PAGE / 4) - 1] != i * 7 + 1;
    for (unsigned i = 0; i < OWN; i++)
        wrong += own[i * (PAGE / 4)] != i;
    CHECK(wrong == 0);
    munmap(own, OWN * PAGE);
    munmap(const_cast<unsigned *>(file), MAPPED * PAGE);
    close(fd);
    CHECK(unlink("large") == 0);
    return 0;
}

int main()
{
    return run_on_disk(read_much, MNT_ASYNC);
}
