/*
 * Somebody saves: he writes a new file, has it written to the disk, puts it in the old one's place
 * and reads it again. Beside him somebody looks at files, and a third one writes over his own and
 * leaves the rest to the system. Whatever their neighbours do with the volume, none of them waits
 * long.
 *
 * usage: saving journal|none NEIGHBOURS SEED [KIND]...
 */
#include "children.h"
#include "measure.h"
#include "on_disk.h"
#include "random.h"
#include "second_disk.h"
#include "threads.h"
#include <fcntl.h>
#include <stdio.h>
#include <sys/mman.h>
#include <sys/resource.h>

extern "C" int posix_fadvise(int fd, int pad, long long offset, long long length, int advice);

static constexpr int PAGE = 8192, PIECE = 65536;
static constexpr int DELAY = 2; /* until the system writes what is left to it, in seconds */
static int mount_flags, faults;
alignas(PAGE) static char data[PIECE];

/* Since when somebody is busy with it, 0: nobody; how long it has taken at most, and how often. */
struct task {
    int began, longest, times;

    template <class Deed>
    void measure(Deed deed)
    {
        began = milliseconds();
        deed();
        end();
    }
    void end()
    {
        const int start = began; /* which may end just now */
        const int took = start ? milliseconds() - start : 0;
        longest = took > longest ? took : longest;
        began = 0;
        times++;
    }
};
struct all_tasks {
    task save, look, leave, sync, own[6];
};
static all_tasks *tasks;

/* --- The neighbours, each with a file of his own. --- */

struct own_file {
    const char *name;
    int size;
    task *call; /* that may take a little longer */
};

static void change_a_page(int fd, int size)
{
    const int at = int(random_below(unsigned(size) / PAGE)) * PAGE;
    CHECK(pwrite(fd, &at, sizeof(at), at) == sizeof(at));
}

static void write_all(int fd, int size)
{
    for (int at = 0; at < size; at += PIECE)
        CHECK(pwrite(fd, data, PIECE, at) == PIECE);
}

static void use_fsync(own_file own)
{
    for (const int fd = open(own.name, O_RDWR);;) {
        change_a_page(fd, own.size);
        CHECK(fsync(fd) == 0);
    }
}

static void use_msync(own_file own)
{
    const int fd = open(own.name, O_RDWR);
    auto *pages = static_cast<char *>(
        mmap(nullptr, std::size_t(own.size), PROT_READ | PROT_WRITE, MAP_SHARED, fd, 0));
    for (;;) {
        char *page = pages + random_below(unsigned(own.size) / PAGE) * PAGE;
        page[0]++;
        CHECK(msync(page, PAGE, MS_SYNC) == 0);
    }
}

static void use_o_sync(own_file own)
{
    for (const int fd = open(own.name, O_RDWR | O_SYNC);;)
        change_a_page(fd, own.size);
}

/* What is being saved, as any user may. */
static void read_directly(own_file)
{
    CHECK(setuid(1000) == 0);
    for (;;) {
        const int fd = open("text", O_RDONLY | O_DIRECT);
        for (int i = 0; i < 100; i++)
            pread(fd, data, PAGE, 0);
        close(fd);
    }
}

static void write_over(own_file own)
{
    for (const int fd = open(own.name, O_RDWR);;)
        write_all(fd, own.size);
}

static void change_everywhere(own_file own)
{
    for (const int fd = open(own.name, O_RDWR);; sleep_a_moment(5))
        change_a_page(fd, own.size);
}

static void use_fsync_beside_writer(own_file own)
{
    in_child([=] { write_over(own); });
    for (const int fd = open(own.name, O_RDWR);; sleep_a_moment(100))
        own.call->measure([=] { CHECK(fsync(fd) == 0); });
}

static void append(own_file own)
{
    for (const int fd = open(own.name, O_CREAT | O_RDWR | O_APPEND, 0644); ftruncate(fd, 0) == 0;)
        for (int at = 0; at < own.size; at += PAGE)
            CHECK(write(fd, data, PAGE) == PAGE);
}

/* All at once; one of the files gets another name meanwhile, and its own again. */
static void append_at_once(own_file own)
{
    auto *all = static_cast<char *>(mmap(nullptr, std::size_t(own.size), PROT_READ | PROT_WRITE,
                                         MAP_PRIVATE | MAP_ANON, -1, 0));
    memset(all, 1, std::size_t(own.size));
    if (own.call == tasks->own)
        in_child([=] {
            for (;; sleep_a_moment(100))
                own.call->measure([=] {
                    CHECK(rename(own.name, "renamed") == 0 && rename("renamed", own.name) == 0);
                });
        });
    for (const int fd = open(own.name, O_RDWR | O_APPEND); ftruncate(fd, 0) == 0;)
        CHECK(write(fd, all, std::size_t(own.size)) == own.size);
}

/* It has its length before its data, like a download. */
static void fill_hole(own_file own)
{
    for (const int fd = open(own.name, O_CREAT | O_RDWR, 0644); ftruncate(fd, 0) == 0;) {
        CHECK(ftruncate(fd, own.size) == 0);
        for (int at = 0; at < own.size; at += PAGE)
            CHECK(pwrite(fd, data, PAGE, at) == PAGE);
    }
}

static void use_revoke(own_file own)
{
    for (;;) {
        const int fd = open(own.name, O_RDWR);
        write_all(fd, own.size);
        own.call->measure([=] { CHECK(revoke(own.name) == 0); });
        CHECK(close(fd) == 0);
    }
}

static void use_sync(own_file own)
{
    for (const int fd = open(own.name, O_RDWR);;) {
        for (int i = 0; i < 32; i++)
            change_a_page(fd, own.size);
        own.call->measure(sync);
    }
}

static void make_files(own_file own)
{
    for (int i = 0;; i = (i + 1) % 150) {
        char name[20];
        snprintf(name, sizeof(name), "%s.%d", own.name, i % 100);
        const int fd = i < 100 ? open(name, O_CREAT | O_RDWR | O_TRUNC, 0644) : -1;
        CHECK(i < 100 ? write(fd, data, 3000) == 3000 && close(fd) == 0 : unlink(name) == 0);
    }
}

/* The volume is in use, so that it stays. */
static void use_mount(own_file own)
{
    for (const int fd = open(own.name, O_RDWR);;) {
        change_a_page(fd, own.size);
        own.call->measure([&] {
            CHECK(unmount("/mnt", 0) == -1 && errno == EBUSY);
            mount_second_disk(MNT_UPDATE | mount_flags);
        });
    }
}

static constexpr int SHORT = 2 * PIECE, LONG = -1;

/* With how much they have. What is long is as much as their disk writes in some seconds. */
static constexpr struct neighbour {
    const char *kind;
    void (*deed)(own_file);
    int size;
} neighbours[] = {
    {"fsync", use_fsync, SHORT},
    {"msync", use_msync, SHORT},
    {"O_SYNC", use_o_sync, SHORT},
    {"O_DIRECT", read_directly, 0},
    {"overwrite", write_over, LONG},
    {"change", change_everywhere, LONG},
    {"long_fsync", use_fsync_beside_writer, LONG},
    {"append", append, LONG},
    {"append_at_once", append_at_once, LONG},
    {"hole", fill_hole, LONG},
    {"revoke", use_revoke, SHORT},
    {"sync", use_sync, LONG},
    {"files", make_files, 0},
    {"mount", use_mount, SHORT},
};

/* --- Who expects an answer. --- */

static void save(int size)
{
    const int fd = open("text.new", O_CREAT | O_RDWR | O_TRUNC, 0644);
    CHECK(write(fd, data, std::size_t(size)) == size && fsync(fd) == 0 && close(fd) == 0);
    CHECK(rename("text.new", "text") == 0);
    const int text = open("text", O_RDONLY);
    CHECK(read(text, data, PIECE) == size && close(text) == 0);
}

static void look()
{
    struct stat info;
    stat("0", &info);
}

/* A file, and where the disk has its beginning. */
struct left_file {
    int fd, disk;
    off_t place;

    ~left_file() { CHECK(close(fd) == 0 && close(disk) == 0); }
    explicit left_file(const char *name, int size = 0)
    {
        static char found[PIECE];
        char beginning[64] = {}; /* the disk still has those of other files */
        snprintf(beginning, sizeof(beginning), "who looks for this on the disk finds %s", name);
        fd = open(name, O_CREAT | O_RDWR, 0644);
        disk = open("/dev/rsd1a", O_RDONLY);
        write_all(fd, size);
        CHECK(pwrite(fd, beginning, sizeof(beginning), 0) == sizeof(beginning) && fsync(fd) == 0);
        for (place = 0; strcmp(found + place % PIECE, beginning) != 0; place += 512)
            if (place % PIECE == 0)
                CHECK(pread(disk, found, PIECE, place) == PIECE);
    }
    int change() const
    {
        const int now = milliseconds();
        CHECK(pwrite(fd, &now, sizeof(now), 0) == sizeof(now));
        return now;
    }
    bool disk_has(int change) const
    {
        int found[128];
        CHECK(pread(disk, found, sizeof(found), place) == sizeof(found));
        return found[0] == change;
    }
    void change_and_wait() const
    {
        for (const int now = change(); !disk_has(now);)
            sleep_a_moment(200);
    }
};

static void expect_short(const char *who, const char *kind, task &task, int most)
{
    task.end();
    if (task.longest > most)
        print("beside ", kind, ", who ", who, " waits for ", task.longest, " ms");
    faults += task.longest > most;
}

/* The system is in the middle of a long file when its owner has all of it written himself. */
static void leave_beginning()
{
    constexpr int size = 8 << 20;
    const left_file left("long", size);
    write_all(left.fd, size);
    sleep_a_moment(1000 * DELAY + 300);
    CHECK(fsync(left.fd) == 0 && fsync(left.fd) == 0); /* now no page may have changed since */
    tasks->leave.measure([&] { left.change_and_wait(); });
    expect_short("leaves it to the system", "fsync", tasks->leave, 1000 * DELAY + 5000);
}

/* The system is in the middle of it when its owner cuts it off: he waits for one transfer. */
static void cut_long_file()
{
    const left_file left("cut", 8 << 20);
    write_all(left.fd, 8 << 20);
    sleep_a_moment(1000 * DELAY + 300);
    task cut = {};
    cut.measure([&] { CHECK(ftruncate(left.fd, 0) == 0); });
    /* Nor for all of it when he has said that he does not need its pages. */
    write_all(left.fd, 8 << 20);
    CHECK(posix_fadvise(left.fd, 0, 0, 0, POSIX_FADV_DONTNEED) == 0);
    cut.measure([&] { CHECK(ftruncate(left.fd, 0) == 0); });
    expect_short("cuts his file off", "the system", cut, longest_wait(500) / 3);
}

/* The system leaves it to an owner who has his file written often, though it is never unchanged. */
static void sync_often()
{
    const left_file left("often", SHORT);
    const pid_t other = in_child([&] {
        for (;; sleep_a_moment(1))
            CHECK(pwrite(left.fd, data, PAGE, PIECE) == PAGE);
    });
    int too_early = 0;
    for (int i = 0; i < 12; i++) {
        CHECK(fsync(left.fd) == 0);
        const int now = left.change();
        sleep_a_moment(400 * DELAY);
        too_early += left.disk_has(now);
    }
    end_child(other);
    if (too_early)
        print("the system writes what has just been synced");
    faults += too_early;
}

/* Neighbours in a folder of their own, where nobody else has to look. */
static pid_t begin_many(int count, void (*deed)(own_file))
{
    const pid_t group = in_child([=] {
        setpgid(0, 0);
        CHECK((mkdir("many", 0755) == 0 || errno == EEXIST) && chdir("many") == 0);
        for (char name[] = "a"; name[0] < 'a' + count; name[0]++)
            in_child([&] { deed({name, 1 << 20, nullptr}); });
        pause();
    });
    sleep_a_moment(1000);
    return group;
}

static void end_many(pid_t group)
{
    CHECK(kill(-group, SIGKILL) == 0 && waitpid(group, nullptr, 0) == group);
    sync();
}

/*
 * Many make files, and write the data of some, lest a commit has to: a reader comes first, and who
 * is less urgent than they has his turn, too, like one who copies.
 */
static void live_beside_many()
{
    const pid_t group = begin_many(26, make_files);
    const int disk = open("/dev/rsd1a", O_RDONLY);
    task read = {};
    read.measure([=] {
        for (int i = 0; i < 50; i++)
            CHECK(pread(disk, data, PAGE, i * PAGE) == PAGE);
    });
    const pid_t patient = in_child([] {
        setpriority(PRIO_PROCESS, 0, 20);
        for (;;)
            tasks->save.measure([] { save(PIECE); });
    });
    sleep_a_moment(3000);
    end_child(patient);
    expect_short("reads", "new files", read, 2 * longest_wait(500));
    expect_short("saves without haste", "new files", tasks->save, 2 * longest_wait(500));
    task copy = {};
    copy.measure([] {
        const int fd = open("copy", O_CREAT | O_RDWR, 0644);
        write_all(fd, 8 * PIECE);
        CHECK(close(fd) == 0 && unlink("copy") == 0);
    });
    expect_short("copies", "new files", copy, 4 * longest_wait(500));
    CHECK(close(disk) == 0);
    end_many(group);
}

/* Ten long logs of which each is about to begin another transfer. */
static void with_logs(void (*deed)(const char *name))
{
    for (char name[] = "log0"; name[3] <= '9'; name[3]++)
        deed(name);
}

static void make_log(const char *name)
{
    const int fd = open(name, O_CREAT | O_WRONLY, 0644);
    CHECK(write(fd, data, PIECE) == PIECE && write(fd, data, PIECE - 40) == PIECE - 40);
    CHECK(fsync(fd) == 0 && close(fd) == 0);
}

static void add_line(const char *name)
{
    const int fd = open(name, O_WRONLY | O_APPEND);
    CHECK(write(fd, data, 80) == 80 && close(fd) == 0);
}

static void make_little_files()
{
    for (int i = 0; i < 100; i++) {
        char name[20];
        snprintf(name, sizeof(name), "little.%d", i);
        const int fd = open(name, O_CREAT | O_RDWR, 0644);
        CHECK(write(fd, data, 3000) == 3000 && close(fd) == 0);
    }
}

static void list_copies()
{
    for (char name[] = "many/a"; name[5] < 'a' + 12; name[5]++) {
        struct stat info;
        CHECK(stat(name, &info) == 0);
    }
}

/*
 * A commit finds no more of their data than if one alone copied; who adds little doesn't queue with
 * them; and nobody has his file locked while he waits for his turn.
 */
static void live_beside_copiers()
{
    const int wait = longest_wait(350);
    with_logs(make_log);
    const pid_t group = begin_many(12, append);
    task saves = {}, lines = {}, files = {}, list = {};
    saves.measure([] {
        for (int i = 0; i < 10; i++)
            save(PIECE);
    });
    lines.measure([] { with_logs(add_line); });
    files.measure(make_little_files);
    list.measure(list_copies);
    end_many(group);
    with_logs([](const char *name) { CHECK(unlink(name) == 0); });
    expect_short("saves ten times", "copies", saves, 2 * wait);
    expect_short("adds a line to ten logs", "copies", lines, wait);
    expect_short("makes little files", "copies", files, 3 * wait); /* mostly one, rarely two */
    expect_short("lists them", "copies", list, wait / 2);
}

/* Who needs little room doesn't wait until somebody who always wants more has written his. */
static void live_beside_download()
{
    const pid_t group = begin_many(1, fill_hole);
    task files = {};
    files.measure([] {
        for (int i = 0; i < 2000; i++) {
            const int fd = open("temporary", O_CREAT | O_RDWR, 0644);
            CHECK(write(fd, data, 9000) == 9000 && close(fd) == 0 && unlink("temporary") == 0);
        }
    });
    end_many(group);
    expect_short("makes temporary files", "a download", files, longest_wait(1500));
}

/* Ten at a time, which go before anybody has to write them. */
static void use_temporary_files()
{
    for (int i = 0; i < 100; i++) {
        char name[] = "step0";
        for (; name[4] <= '9'; name[4]++) {
            const int fd = open(name, O_CREAT | O_RDWR, 0644);
            CHECK(write(fd, data, 3000) == 3000 && close(fd) == 0);
        }
        while (--name[4] >= '0')
            CHECK(unlink(name) == 0);
    }
}

static void use_temporary_files_alone()
{
    task files = {};
    files.measure(use_temporary_files);
    expect_short("makes temporary files", "nobody", files, longest_wait(500));
}

/* Their commits follow each other, and between two there is time for more than one name. */
static void live_beside_databases()
{
    const pid_t group = begin_many(2, [](own_file own) {
        write_all(open(own.name, O_CREAT | O_RDWR, 0644), SHORT);
        use_fsync({own.name, SHORT, nullptr});
    });
    task files = {};
    files.measure(use_temporary_files);
    end_many(group);
    expect_short("makes temporary files", "databases", files, 4 * longest_wait(1000));
}

/* They fill the journal's log again and again, and everybody needs a little room there. */
static void live_beside_new_folders()
{
    const pid_t group = begin_many(1, [](own_file) {
        for (int i = 0;; i = (i + 1) % 6000) {
            char name[20];
            snprintf(name, sizeof(name), "folder%d", i % 3000);
            CHECK((i < 3000 ? mkdir(name, 0755) : rmdir(name)) == 0);
        }
    });
    task saves = {};
    for (int i = 0; i < 30; i++, sleep_a_moment(200))
        saves.measure([] { save(100); });
    end_many(group);
    expect_short("saves", "new folders", saves, 2 * longest_wait(500));
}

/* No commit has time for a line in each of so many files. */
static void save_after_many_lines()
{
    constexpr int files = 1000;
    auto with_all = [](void (*deed)(const char *name)) {
        for (int i = 0; i < files; i++) {
            char name[20];
            snprintf(name, sizeof(name), "notes%d", i);
            deed(name);
        }
    };
    with_all([](const char *name) { CHECK(mknod(name, S_IFREG | 0644, 0) == 0); });
    with_all(add_line);
    sync();
    with_all(add_line);
    task saves = {};
    saves.measure([] { save(100); });
    with_all([](const char *name) { CHECK(unlink(name) == 0); });
    expect_short("saves", "many lines", saves, 2 * longest_wait(500));
}

/* What no commit waits for is written later, and whoever writes it doesn't wait either. */
static void write_without_waiting()
{
    const auto write_file = [](int flags) {
        const int fd = open("late", O_CREAT | O_RDWR | flags, 0644);
        write_all(fd, 8 << 20);
        CHECK(close(fd) == 0);
    };
    write_file(0);
    CHECK(chdir("/") == 0 && unmount("/mnt", 0) == 0);
    CHECK(mount_second_disk(mount_flags) == 0 && chdir("/mnt") == 0);
    task later = {};
    later.measure([=] { write_file(mount_flags & MNT_LOG ? 0 : O_TRUNC); });
    expect_short("writes a long file", "nobody", later, longest_wait(350));
    CHECK(unlink("late") == 0);
}

/* Most of memory waits for the disk, but no write of his for more than a little of that. */
static void write_odd_lengths()
{
    constexpr int LENGTH = 10000;
    const int fd = open("odd", O_CREAT | O_RDWR, 0644);
    task writes = {};
    for (const int size : {68 << 20, 1 << 20})
        for (int at = 0; at < size; at += LENGTH)
            writes.measure([=] { CHECK(pwrite(fd, data, LENGTH, at) == LENGTH); });
    expect_short("writes a little", "himself", writes, longest_wait(500));
    CHECK(close(fd) == 0 && unlink("odd") == 0);
}

/* Another thread of the same program computes, and gets no turn for each part of a long call. */
static void read_beside_computing()
{
    constexpr int SIZE = 1 << 20;
    static char all[SIZE];
    static thread computing;
    const int fd = open("read", O_CREAT | O_RDWR, 0644);
    write_all(fd, SIZE);
    const pid_t reader = in_child([=] {
        start_thread(
            &computing,
            [](int) {
                while (milliseconds())
                    continue;
            },
            0);
        sleep_a_moment(1000);
        tasks->own[0].measure([=] { CHECK(pread(fd, all, SIZE, 0) == SIZE); });
        _exit(0);
    });
    expect_success(reader);
    expect_short("reads a long file", "his own thread", tasks->own[0], longest_wait(350));
    CHECK(close(fd) == 0 && unlink("read") == 0);
}

static void live_beside(const neighbour &neighbour, int count, const left_file &left)
{
    const int wait = longest_wait(500), all_long = wait > 1000 ? 8 << 20 : 24 << 20;
    own_file own = {nullptr, neighbour.size == LONG ? all_long / count & -PIECE : neighbour.size,
                    tasks->own};
    int ends[2];
    char event;
    save(100);
    CHECK(pipe(ends) == 0);
    const pid_t group = in_child([&] {
        char name[] = "0";
        setpgid(0, 0);
        for (; name[0] < '0' + count; name[0]++) {
            const int fd = open(name, O_CREAT | O_RDWR, 0644);
            write_all(fd, own.size);
            CHECK(fsync(fd) == 0 && close(fd) == 0);
        }
        *tasks = {};
        for (own.name = name; --name[0] >= '0'; own.call++)
            in_child([&] {
                random_state += unsigned(name[0]);
                neighbour.deed(own);
            });
        write(ends[1], ".", 1);
        pause();
    });
    close(ends[1]);
    CHECK(read(ends[0], &event, 1) == 1);
    const pid_t others[] = {
        in_child([] {
            for (;; sleep_a_moment(20))
                tasks->save.measure([] { save(1 + int(random_below(PIECE / 2))); });
        }),
        in_child([] {
            for (;; sleep_a_moment(20))
                tasks->look.measure(look);
        }),
        in_child([&] {
            for (;;) {
                tasks->leave.measure([&] { left.change_and_wait(); });
                tasks->sync.measure(sync);
            }
        }),
    };
    const int start = milliseconds();
    do
        sleep_a_moment(5000);
    while (tasks->sync.times == 0 && milliseconds() - start < 1000 * DELAY + 50 * wait);
    const auto &[saves, looks, leaves, syncs, calls] = *tasks;
    expect_short("saves", neighbour.kind, tasks->save, 2 * wait);
    /* Who syncs it waits for a commit, and that for a megabyte of others' data. */
    expect_short("looks at a file", neighbour.kind, tasks->look, wait > 1000 ? 2500 : 300);
    expect_short("leaves it to the system", neighbour.kind, tasks->leave, 1000 * DELAY + 10 * wait);
    expect_short("calls sync", neighbour.kind, tasks->sync, 40 * wait);
    for (task &call : tasks->own)
        expect_short("does so himself", neighbour.kind, call, 20 * wait);
    print(neighbour.kind, ": ", saves.longest, " ", looks.longest, " ", leaves.longest, " ",
          syncs.longest, " ", calls[0].longest);
    kill(-group, SIGKILL);
    for (const pid_t other : others)
        end_child(other);
    CHECK(waitpid(group, nullptr, 0) == group);
    CHECK(read(ends[0], &event, 1) == 0 && close(ends[0]) == 0); /* all of them have ended */
}

int main(int argc, char **argv)
{
    if (argc < 4) {
        print("usage: saving journal|none NEIGHBOURS SEED [KIND]...");
        return 2;
    }
    mount_flags = enter_second_disk(argv[1]);
    const int count = int(strtoul(argv[2], nullptr, 10));
    random_state = unsigned(strtoul(argv[3], nullptr, 10)) + 1;
    tasks = static_cast<decltype(tasks)>(
        mmap(nullptr, PAGE, PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANON, -1, 0));
    if (!(mount_flags & MNT_LOG)) /* with one, new data go to the disk soon */
        write_odd_lengths();
    set_file_delay(DELAY);
    if (!(mount_flags & MNT_LOG)) /* whose changes keep a long file on the system's list */
        leave_beginning();
    read_beside_computing();
    cut_long_file();
    sync_often();
    live_beside_many();
    write_without_waiting();
    if (mount_flags & MNT_LOG) {
        live_beside_copiers();
        live_beside_download();
        use_temporary_files_alone();
        live_beside_databases();
        live_beside_new_folders();
        save_after_many_lines();
    }
    {
        const left_file left("left");
        for (const neighbour &neighbour : neighbours)
            for (int i = argc > 4 ? 4 : 3; i < argc; i++)
                if (i == 3 || strcmp(argv[i], neighbour.kind) == 0)
                    live_beside(neighbour, count, left);
    }
    return leave_second_disk("saving", faults);
}
