/*
 * A file is cut in steps, and others come in between. Where a transaction can give up only little,
 * they add more than each step takes away: the cut must end long before they do.
 */
#include "children.h"
#include "on_disk.h"
#include <fcntl.h>

static void add_to_file()
{
    static char data[1 << 20];
    const int fd = open("log", O_CREAT | O_WRONLY | O_APPEND, 0644);
    for (int i = 0; i < 40; i++)
        CHECK(write(fd, data, sizeof(data)) == sizeof(data));
    CHECK(close(fd) == 0);
}

static int work()
{
    pid_t writers[3];
    add_to_file();
    for (pid_t &writer : writers)
        writer = in_child(add_to_file);
    sleep_a_moment(50);
    CHECK(truncate("log", 0) == 0);
    for (const pid_t writer : writers)
        expect_success(writer);

    struct stat info;
    CHECK(stat("log", &info) == 0 && info.st_size > 20 << 20);
    return 0;
}

int main()
{
    return run_on_disk(work, MNT_LOG);
}
