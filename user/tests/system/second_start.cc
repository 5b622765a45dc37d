/*
 * What has to outlive a restart, on the first disk: the second round leaves a seed and a name in
 * the label, the first round after the next start finds both.
 */
#include "abi/disk.h"
#include "abi/rndio.h"
#include "disk_label.h"
#include "on_disk.h"
#include <fcntl.h>
#include <string.h>
#include <sys/ioctl.h>
#include <sys/random.h>

static constexpr char NAME[] = "named by a test";
static rnd_user_add seed = {32, 256, {}};
static bool has_seed;

/* The file goes first, for good, so that nobody uses its seed again. */
static int take_seed()
{
    const int fd = open("seed", O_RDONLY);
    if (fd >= 0) {
        has_seed = read(fd, seed.data, seed.len) == int(seed.len);
        close(fd);
        CHECK(unlink("seed") == 0);
    }
    return 0;
}

static int leave_seed()
{
    const int fd = open("seed", O_CREAT | O_EXCL | O_WRONLY, 0600);
    CHECK(getrandom(seed.data, seed.len, 0) == int(seed.len));
    CHECK(write(fd, seed.data, seed.len) == int(seed.len));
    CHECK(fsync(fd) == 0);
    close(fd);
    return 0;
}

static void use_seed()
{
    char byte;
    CHECK(getrandom(&byte, 1, GRND_NONBLOCK) == -1 && errno == EAGAIN);
    mknod("/dev/chance", S_IFCHR | 0600, 39 << 8);
    const int fd = open("/dev/chance", O_RDWR);
    CHECK(ioctl(fd, RNDIOC_ADDDATA, &seed) == 0);
    close(fd);
    unlink("/dev/chance");
    CHECK(getrandom(&byte, 1, GRND_NONBLOCK) == 1);
    print("the seed is good");
}

static void use_label(bool write)
{
    disklabel label = {};
    mknod("/dev/rsd0c", S_IFCHR | 0600, 8 << 8 | 2);
    const int fd = open("/dev/rsd0c", O_RDWR);
    CHECK(ioctl(fd, DIO_GETLABEL, &label) == 0);
    if (write) {
        memcpy(label.d_packname, NAME, sizeof(NAME));
        seal(&label);
        CHECK(ioctl(fd, DIO_WRITELABEL, &label) == 0);
    } else if (memcmp(label.d_packname, NAME, sizeof(NAME)) == 0) {
        print("the label is there");
    }
    close(fd);
    unlink("/dev/rsd0c");
}

/* Before there is any entropy, but not the same at each start. */
static void show_first_bytes()
{
    unsigned bytes;
    CHECK(getrandom(&bytes, sizeof(bytes), GRND_INSECURE) == sizeof(bytes));
    print("first random bytes: ", bytes);
}

int main(int, char **argv)
{
    const bool leave = argv[1][0] != '1';
    if (!leave)
        show_first_bytes();
    use_label(leave);
    const int status = run_on_disk(leave ? leave_seed : take_seed);
    if (!leave && has_seed)
        use_seed();
    unlink("/dev/sd0a");
    rmdir("/mnt");
    return status || failed_checks;
}
