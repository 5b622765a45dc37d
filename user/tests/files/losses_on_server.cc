/* What a server refuses is told to all who wrote it; see losses.h. */
#define LATE_FILE_LONGEST (12 << 20)

#include "late_server.h"
#include "losses.h"
#include "settings.h"
#include <sys/random.h>

static late_disk *disk;

static void make_file(const char *name)
{
    const int fd = open(name, O_CREAT | O_RDWR, 0644);
    CHECK(pwrite(fd, "", 1, FILE_SIZE - 1) == 1 && close(fd) == 0);
}

/* What is said to be safe is safe; and a page of the buffer may have to come first. */
static void write_to_full_disk()
{
    const int fd = open("/mnt/file", O_WRONLY | O_SYNC);
    disk->faults.refusals = 1;
    for (const unsigned size : {1u, 256u << 10, 3u << 20}) {
        void *nothing = mmap(nullptr, size, PROT_READ, MAP_ANON | MAP_PRIVATE, -1, 0);
        CHECK(write(fd, nothing, size) == -1 && errno == ENOSPC);
        CHECK(munmap(nothing, size) == 0);
    }
    disk->faults.refusals = 0;
    CHECK(write(fd, "", 1) == 1 && close(fd) == 0); /* each loss is told once */
}

/* He hears of all that he had written: when there is room again, that concerns nobody else. */
static void tell_who_does_not_close()
{
    static const char data[32768] = {};
    for (const bool syncs : {false, true}) {
        disk->faults.refusals = 1;
        expect_success(in_child([syncs] {
            const int fd = open("/mnt/file", O_WRONLY);
            for (int i = 0; i < 32; i++) /* each of these waits for more */
                pwrite(fd, "", 1, i * 2 * off_t(sizeof(data)));
            if (syncs)
                CHECK(fsync(fd) == -1);
            else
                while (pwrite(fd, data, sizeof(data), 0) > 0)
                    ;
            CHECK(errno == ENOSPC);
        }));
        disk->faults.refusals = 0;
        const int fd = open("/mnt/file", O_WRONLY);
        CHECK(write(fd, "", 1) == 1 && close(fd) == 0);
    }
}

/* Each once, whoever is the first to hear. */
static void tell_who_has_only_a_mapping()
{
    constexpr unsigned size = 8192;
    const int fd = open("/mnt/file", O_RDWR), first = open("/mnt/file", O_WRONLY);
    auto *page =
        static_cast<char *>(mmap(nullptr, 2 * size, PROT_READ | PROT_WRITE, MAP_SHARED, fd, 0));
    CHECK(page != MAP_FAILED && munmap(page + size, size) == 0 && close(fd) == 0);
    for (const bool others_are_first : {false, true}) {
        disk->faults.refusals = 1;
        page[0] = 'x';
        if (others_are_first)
            CHECK(fsync(first) == -1 && errno == ENOSPC);
        CHECK(msync(page, size, MS_SYNC) == -1);
        disk->faults.refusals = 0;
        CHECK(msync(page, size, MS_SYNC) == 0);
        CHECK(fsync(first) == (others_are_first ? 0 : -1));
    }
    /* Where he also asks about what is not mapped, he hears of that later. */
    disk->faults.refusals = 1;
    page[0] = 'x';
    CHECK(msync(page, 2 * size, MS_SYNC) == -1 && errno == ENOSPC);
    disk->faults.refusals = 0;
    CHECK(msync(page, 2 * size, MS_SYNC) == -1 && errno == EFAULT);
    CHECK(fsync(first) == -1);
    /* What was lost before is not about those who come later, nor about those who grow. */
    page = static_cast<char *>(mremap(page, size, nullptr, 2 * size, 0));
    const int later = open("/mnt/file", O_RDWR);
    void *fresh = mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_SHARED, later, 0);
    CHECK(msync(page + size, size, MS_SYNC) == 0 && msync(fresh, size, MS_SYNC) == 0);
    CHECK(munmap(page, 2 * size) == 0 && munmap(fresh, size) == 0);
    CHECK(close(first) == 0 && close(later) == 0);
}

/* They change again what the server has refused, and who syncs does not wait until they tire. */
static void sync_beside_busy_mappings()
{
    constexpr unsigned page = 8192, pages = 200, count = 8;
    const int fd = open("/mnt/file", O_RDWR);
    auto *memory = static_cast<volatile char *>(
        mmap(nullptr, pages * page, PROT_READ | PROT_WRITE, MAP_SHARED, fd, 0));
    pid_t others[count];
    for (unsigned i = 0; i < count; i++)
        others[i] = in_child([=] {
            for (unsigned at = i * pages / count;; at++) {
                memory[at % pages * page] = 1;
                if (at % pages == 0)
                    sleep_a_moment(2);
            }
        });
    sleep_a_moment(500);
    disk->faults.refusals = 1;
    const pid_t makes_room = in_child([] {
        sleep_a_moment(8000);
        disk->faults.refusals = 0;
    });
    CHECK(fsync(fd) == -1 && errno == ENOSPC);
    end_child(makes_room); /* too late */
    disk->faults.refusals = 0;
    for (const pid_t other : others)
        end_child(other);
    CHECK(munmap(const_cast<char *>(memory), pages * page) == 0);
    fsync(fd);
    CHECK(close(fd) == 0);
}

/* Nobody has heard what became of it when its writer ended. */
static void leave_something_to_unmount()
{
    disk->faults.refusals = 1;
    expect_success(in_child([] {
        CHECK(write(open("/mnt/file", O_WRONLY), "x", 1) == 1); /* and does not close it */
    }));
    disk->faults.refusals = 0;
    CHECK(unmount("/mnt", 0) == -1 && errno == ENOSPC);
}

static void use_server(int version, int type, unsigned seed)
{
    static constexpr unsigned one_in[] = {50, 150, 400};
    const pid_t server = in_child([=] { late_server(*disk, seed | 1).run(); });
    mount_server("/mnt", version, type, 32768, 0);
    make_file("/mnt/file");
    write_to_full_disk();
    tell_who_does_not_close();
    tell_who_has_only_a_mapping();
    sync_beside_busy_mappings();
    leave_something_to_unmount();
    disk->faults.refusals = one_in[seed % 3];
    print("version ", version, ", one WRITE in ", disk->faults.refusals, " fails: seed ", seed);
    write_with_losses("/mnt/file", seed, 30);
    disk->faults.refusals = 0;
    unmount_server("/mnt");
    const late_file &file = disk->files[disk->find("file")];
    print("refused: ", file.refusals);
    compare_with_losses([&file](unsigned char *to, unsigned at, unsigned count) {
        memcpy(to, file.disk + at, count);
    });
    end_child(server);
}

int main()
{
    unsigned seed = 0;
    CHECK(getrandom(&seed, sizeof(seed), 0) == sizeof(seed));
    have_loopback();
    set_longest_wait(0); /* the file is locked while the server takes its time */
    mkdir("/mnt", 0755);
    disk = static_cast<late_disk *>(
        mmap(nullptr, sizeof(*disk), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANON, -1, 0));
    CHECK(disk != MAP_FAILED);
    begin_losses();
    use_server(3 - seed % 4 / 3, seed % 2 ? SOCK_DGRAM : SOCK_STREAM, seed % 100000);
    return failed_checks != 0;
}
