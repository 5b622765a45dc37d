/*
 * Files grow, come and go on a volume until the power fails. What a line says is on the disk has to
 * be there then; see tests/synced_test.
 */
#include "children.h"
#include "on_disk.h"
#include "random.h"
#include <fcntl.h>
#include <sys/mman.h>

// Changes files in random steps and prints a "synced" line only once the calls that put the data
// on the disk have succeeded. Files "f" grow and are synced in several ways, files "s" are created
// and synced together with their directory, and files "o" come, shrink and go without any promise.
// Meanwhile a child process appends to the newest "s" file, whose number it gets through shared
// memory.
static constexpr int FILES = 6, OTHERS = 12, STEPS = 400;
static char data[24 * 1024];

// Contents follow from number and offset alone, so a file can be checked without a copy. The
// shifted offset keeps blocks of 256 bytes from being alike: file 0 has 1 at offset 0, but 2 at
// offset 256.
static char byte_of(int number, unsigned offset)
{
    return char(offset * 7 + number * 13 + (offset >> 8) + 1);
}

/* "f", "s" or "o", and the number of its contents. */
class name
{
public:
    // Three digits are enough: numbers start below FILES and each step takes at most one more, so
    // they stay below 406. Number 7 of kind 'f' gives "f007".
    name(char kind, int number)
        : text_{kind, char('0' + number / 100), char('0' + number / 10 % 10),
                char('0' + number % 10)}
    {
    }
    operator const char *() const { return text_; }

private:
    char text_[5] = {};
};

// The size is where the file ends so far, and count must fit into data. A short write counts as a
// failure.
static bool append(int fd, int number, unsigned size, unsigned count)
{
    for (unsigned i = 0; i < count; i++)
        data[i] = byte_of(number, size + i);
    return pwrite(fd, data, count, size) == int(count);
}

// The data came by pwrite, yet syncing a mapping of the same file has to cover it too. Returns 0
// on success, as fsync does.
static int sync_by_mapping(int fd, unsigned size)
{
    void *pages = mmap(nullptr, size, PROT_READ, MAP_SHARED, fd, 0);
    const int result = msync(pages, size, MS_SYNC);
    CHECK(munmap(pages, size) == 0);
    return result;
}

static void sync_directory()
{
    const int fd = open(".", O_RDONLY);
    CHECK(fsync(fd) == 0);
    close(fd);
}

/* Adds to whatever file is new while somebody else has it written, and does not care. */
static void add_to(const volatile int *newest)
{
    for (;;) {
        // Until the first "s" file exists the number is 0, which no such file has, so open fails
        // and nothing is written.
        const int number = *newest, fd = open(name('s', number), O_RDWR);
        struct stat st;
        if (fd >= 0 && fstat(fd, &st) == 0 && st.st_size > 0 && st.st_size < 12000)
            append(fd, number, unsigned(st.st_size), 1 + random_below(2000));
        close(fd);
        sleep_a_moment(1);
    }
}

/* Whoever opens one finds only what the disk has of it, or what is on its way there. */
static void forget_files()
{
    const int most = setting("kern.maxvnodes");
    change_setting("kern.maxvnodes", 1);
    CHECK(change_setting("kern.maxvnodes", most) == 0);
}

static int work()
{
    const int seed = open("seed", O_RDONLY);
    CHECK(read(seed, &random_state, sizeof(random_state)) == sizeof(random_state));
    close(seed);
    // Sizes count only what was synced. In others, 0 marks a free slot, which works because next
    // starts at FILES.
    unsigned sizes[FILES] = {}, other_sizes[OTHERS] = {};
    int others[OTHERS] = {}, next = FILES;
    for (int i = 0; i < FILES; i++) {
        const int fd = open(name('f', i), O_CREAT | O_RDWR, 0644);
        /* Some begin with all direct blocks. */
        for (; i % 2 && sizes[i] < 2 * sizeof(data); sizes[i] += sizeof(data))
            append(fd, i, sizes[i], sizeof(data));
        CHECK(fsync(fd) == 0);
        close(fd);
    }
    sync_directory();
    // Mapped as shared before the child starts, or the child would keep seeing its own 0.
    auto *newest = static_cast<int *>(
        mmap(nullptr, sizeof(int), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0));
    const pid_t neighbour = in_child([=] { add_to(newest); });
    for (int step = 0; step < STEPS; step++) {
        const unsigned what = random_below(10), i = random_below(FILES), o = random_below(OTHERS);
        if (what < 4) {
            static constexpr int flags[] = {0, 0, O_SYNC, O_DSYNC};
            const unsigned count = 1 + random_below(random_below(3) ? 3000 : 20000);
            // The same range is filled or merely extended first, without a sync. The synced write
            // below then no longer changes the length, but the longer size must reach the disk all
            // the same.
            if (step % 3 == 0 || what == 3) { /* then the file is as long already */
                const int hasty = open(name('f', i), O_RDWR);
                if (step % 4)
                    append(hasty, i, sizes[i], count);
                else
                    ftruncate(hasty, sizes[i] + count);
                close(hasty);
                if (step % 2)
                    forget_files();
            }
            const int fd = open(name('f', i), O_RDWR | flags[what]);
            // An odd count also sets the file's times between write and sync.
            if (append(fd, i, sizes[i], count) && (count & 1 ? futimens(fd, nullptr) : 0) == 0 &&
                (what == 0   ? fsync(fd)
                 : what == 1 ? (step % 2 ? fdatasync(fd) : sync_by_mapping(fd, sizes[i] + count))
                             : 0) == 0) {
                // After a failure the size stays, and the next append writes the same bytes there
                // again.
                sizes[i] += count;
                print("synced ", name('f', i), " ", sizes[i]);
            }
            close(fd);
        } else if (what < 5) {
            const int number = next++, fd = open(name('s', number), O_CREAT | O_RDWR, 0644);
            const unsigned count = 1 + random_below(9000);
            *newest = number;
            // The neighbour may already have made the file longer, so count is the least it must
            // have.
            if (append(fd, number, 0, count) && fsync(fd) == 0) {
                sync_directory();
                print("synced ", name('s', number), " ", count);
            }
            close(fd);
        } else if (what < 8) {
            if (others[o] == 0) {
                others[o] = next++;
                other_sizes[o] = 0;
            }
            const int fd = open(name('o', others[o]), O_CREAT | O_RDWR, 0644);
            const unsigned count = 1 + random_below(random_below(3) ? 2000 : 24000);
            if (append(fd, others[o], other_sizes[o], count))
                other_sizes[o] += count;
            close(fd);
        } else if (others[o] != 0) {
            if (what == 8) {
                // The new size may be anything from 0 to the old one, both included.
                other_sizes[o] = random_below(other_sizes[o] + 1);
                truncate(name('o', others[o]), other_sizes[o]);
            } else {
                unlink(name('o', others[o]));
                others[o] = 0;
            }
        }
    }
    // The neighbour loops forever and has to be ended from here.
    end_child(neighbour);
    return 0;
}

int main()
{
    return run_on_disk(work);
}
