/*
 * Several processes write, append, map, cut and rename files of a server whose answers come late,
 * and look at those of the others. Everybody sees what was written, and whatever was confirmed is
 * on the server's disk.
 */
#include "children.h"
#include "late_server.h"
#include "settings.h"
#include <dirent.h>
#include <fcntl.h>
#include <initializer_list>
#include <stdio.h>
#include <sys/mman.h>
#include <sys/mount.h>
#include <sys/random.h>

// The server has 256 * 1024 bytes for a file and checks that writes stay within them. The longest
// own file, 200000 bytes, and the common one, 4 * 50 * 700 = 140000, both fit.
static constexpr unsigned WRITERS = 4, STEPS = 150, LONGEST = 200000;
static constexpr unsigned PART = 700, PARTS = 50; /* of the file that all write to */

namespace
{
/* A file that only one process changes. The numbers are odd while it does. */
struct own_file {
    char name[20];
    // Other processes read these before and after they look at the file: an even number that has
    // not moved means that nothing happened in between. cuts moves with what may shorten the file
    // or change its name, changes with that and with writing too.
    volatile unsigned changes, cuts;
    volatile unsigned length;
    char expected[LONGEST];
};

struct shared_memory {
    late_disk disk;
    own_file own[WRITERS];
    char parts[WRITERS * PARTS * PART];
    volatile unsigned records[WRITERS]; /* in the log: the last one of each */
    volatile unsigned done;
};
} // namespace

static shared_memory *all;
static unsigned self;
static bool may_refuse; /* the server */

/* One more than before, for a scope. */
class changing
{
public:
    explicit changing(volatile unsigned &number) : number_(number) { number_ = number_ + 1; }
    ~changing() { number_ = number_ + 1; }

private:
    volatile unsigned &number_;
};

static char data[LONGEST];

static void fill(char *to, unsigned size)
{
    static unsigned salt = self * 1000;
    salt++;
    // The last term keeps blocks of 256 bytes from being alike, so that data at a wrong offset
    // shows. With salt 1, byte 0 is 1, and byte 256 is 1 + 1792 + 1 = 1794, which is 2 as a char
    // and 3 with its lowest bit set. As no byte is 0, a hole cannot pass for data.
    for (unsigned i = 0; i < size; i++)
        to[i] = char(salt + i * 7 + (i >> 8)) | 1; /* never 0 */
}

static const late_file &on_server(const char *name)
{
    return all->disk.files[all->disk.find(name)];
}

static void make_room()
{
    all->disk.faults.refusals = 0;
}

static void report(const char *what, const char *name, const char *found, const char *wanted,
                   unsigned length)
{
    // Narrows the difference from both ends; last is the first byte behind it. If abXdYf is found
    // for abcdef, it tells of 2 to 5. Equal contents return without a word.
    unsigned at = 0, last = length;
    while (at < length && found[at] == wanted[at])
        at++;
    while (last > at && found[last - 1] == wanted[last - 1])
        last--;
    if (at == length)
        return;
    print(what, " ", name, " differs from ", at, " to ", last, " of ", length, ": ",
          found[at] & 255, " for ", wanted[at] & 255);
    failed_checks++;
}

/* The file of this process. */
class writer
{
public:
    writer() : own_(all->own[self])
    {
        char name[sizeof(own_.name)];
        snprintf(name, sizeof(name), "own%u", self);
        fd_ = open(name, O_RDWR | O_CREAT, 0644);
        CHECK(fd_ >= 0);
        // The name is made known only now that the file exists: look_at_another() takes an empty
        // one to mean that there is nothing to look at.
        strcpy(own_.name, name);
    }
    ~writer()
    {
        sync();
        close(fd_);
    }

    void step()
    {
        // most is at least 1 and limits count, so that offset + count stays within expected: at
        // offset 199000, a size of 3000 becomes 1000. Two of three sizes are small ones, of up to
        // 3000 bytes.
        const unsigned offset = random_below(LONGEST), most = LONGEST - offset;
        const unsigned size = 1 + random_below(random_below(3) ? 3000 : 40000);
        const unsigned count = size < most ? size : most;
        switch (random_below(16)) {
        case 0:
        case 1:
            return write(offset, count);
        case 2:
        case 3:
        case 4:
        case 5: /* little by little */
            for (unsigned i = random_below(8); i > 0; i--)
                append(1 + random_below(500));
            return;
        case 6:
        case 7:
            return write_mapped(offset, count);
        case 8:
            return set_length(offset);
        case 9:
            if (random_below(2))
                return set_length(0);
            return empty();
        case 10:
            return rename();
        case 11:
            close_and_open();
            return;
        case 12:
        case 13:
            return sync();
        default:
            return read(offset, count);
        }
    }

private:
    /* It may be that the server has refused something before. */
    bool works(bool result)
    {
        // This stays set until sync() writes the contents anew. Until then the file may differ
        // from expected, so comparisons with it are left out.
        lost_ |= !result;
        CHECK(result || (may_refuse && errno == ENOSPC));
        return result;
    }

    void change(unsigned offset, unsigned count) { fill(own_.expected + offset, count); }
    void grow(unsigned end)
    {
        if (own_.length < end)
            own_.length = end;
    }

    void write(unsigned offset, unsigned count)
    {
        const changing one(own_.changes);
        change(offset, count);
        works(pwrite(fd_, own_.expected + offset, count, offset) == int(count));
        // The length follows the write, because others who have read it demand that the file is at
        // least that long.
        grow(offset + count);
    }

    void append(unsigned count)
    {
        if (own_.length + count > LONGEST)
            return;
        const changing one(own_.changes);
        const unsigned offset = own_.length;
        change(offset, count);
        // After a loss the file may end elsewhere than at own_.length, and O_APPEND would put the
        // bytes there. It is enough to note them in expected, since sync() then writes the whole
        // file.
        if (lost_)
            return grow(offset + count);
        const int fd = random_below(2) ? open(own_.name, O_WRONLY | O_APPEND) : -1;
        if (fd < 0)
            works(pwrite(fd_, own_.expected + offset, count, offset) == int(count));
        else
            works(::write(fd, own_.expected + offset, count) == int(count));
        if (fd >= 0)
            works(close(fd) == 0);
        grow(offset + count);
    }

    void write_mapped(unsigned offset, unsigned count)
    {
        // Writing to a mapping does not make the file longer, and touching pages behind its end
        // raises a signal. So the range has to lie within the file.
        if (lost_ || offset + count > own_.length)
            return;
        if (may_refuse)
            sync(); /* else the file may have become shorter, and its mapping with it */
        // This has to come after sync(), which counts a change of its own: one inside the other
        // would make the number even in the midst of the work.
        const changing one(own_.changes);
        // A mapping has to begin at a page, so the start is rounded down to a multiple of 8192.
        // For offset 10000 it is 8192, and the bytes go to memory + 1808.
        const unsigned start = offset & ~8191u;
        auto *memory = static_cast<char *>(
            mmap(nullptr, offset + count - start, PROT_READ | PROT_WRITE, MAP_SHARED, fd_, start));
        CHECK(memory != MAP_FAILED);
        change(offset, count);
        memcpy(memory + offset - start, own_.expected + offset, count);
        CHECK(munmap(memory, offset + count - start) == 0);
    }

    void set_length(unsigned length)
    {
        const changing one(own_.changes), two(own_.cuts);
        works(ftruncate(fd_, length) == 0);
        note_length(length);
    }
    void note_length(unsigned length)
    {
        // Between steps, the bytes of expected from length on are 0. If a file of 5000 bytes is
        // cut to 1000 and then written at 3000, the gap must read as zeros and not as the old
        // data.
        if (length < own_.length)
            memset(own_.expected + length, 0, own_.length - length);
        own_.length = length;
    }

    void empty()
    {
        const changing one(own_.changes), two(own_.cuts);
        const int fd = open(own_.name, O_WRONLY | O_TRUNC);
        works(fd >= 0);
        note_length(0);
        works(close(fd) == 0);
    }

    void rename()
    {
        // cuts moves although the length stays, since somebody who has just copied the old name
        // may find nothing under it.
        const changing one(own_.changes), two(own_.cuts);
        char name[sizeof(own_.name)];
        snprintf(name, sizeof(name), "own%u-%u", self, random_below(3));
        if (strcmp(name, own_.name) == 0)
            return;
        CHECK(::rename(own_.name, name) == 0);
        strcpy(own_.name, name);
    }

    void close_and_open()
    {
        if (works(close(fd_) == 0))
            compare_with_disk();
        fd_ = open(own_.name, O_RDWR);
        CHECK(fd_ >= 0);
    }

    void read(unsigned offset, unsigned count)
    {
        // Something may have been refused of which this process has not heard yet. So the count
        // must be the one of the last comparison with the disk and must not move during the read;
        // else nothing can be said about the result.
        const unsigned refusals = on_server(own_.name).refusals;
        const unsigned there = offset < own_.length ? own_.length - offset : 0;
        const int length = pread(fd_, data, count, offset);
        if (lost_ || refusals != synced_refusals_ || refusals != on_server(own_.name).refusals)
            return;
        CHECK(length == int(count < there ? count : there));
        report("read by its writer:", own_.name, data, own_.expected + offset, length);
    }

    /* A program that hears of an error writes all once more. */
    void sync()
    {
        // After a loss, fsync is not asked until the contents have been written anew. If that or
        // fsync is refused, works() sets lost_ and the loop goes on: another process may have
        // switched the refusals on again since make_room().
        while (lost_ || !works(fsync(fd_) == 0)) {
            make_room();
            const changing one(own_.changes);
            lost_ = false;
            works(ftruncate(fd_, own_.length) == 0);
            works(pwrite(fd_, own_.expected, own_.length, 0) == int(own_.length));
        }
        compare_with_disk();
    }

    void compare_with_disk()
    {
        const late_file &file = on_server(own_.name);
        synced_refusals_ = file.refusals;
        if (lost_)
            return;
        if (file.size_on_disk != own_.length) {
            print("on disk: ", own_.name, " has ", file.size_on_disk, " bytes of ", own_.length);
            failed_checks++;
        }
        report("on disk:", own_.name, file.disk, own_.expected, own_.length);
    }

    own_file &own_;
    int fd_;
    bool lost_ = false; /* it was told that something may be */
    unsigned synced_refusals_ = 0;
};

/* Somebody else's file: the end is where it was at least, and often all must be as it is there. */
static void look_at_another()
{
    own_file &own = all->own[random_below(WRITERS)];
    // These are taken before the name and the file are looked at, and compared afterwards. For the
    // size it is enough that cuts stood still, as writing only makes the file longer; for the
    // contents changes must have stood still too.
    const unsigned changes = own.changes, cuts = own.cuts, length = own.length;
    char name[sizeof(own.name)];
    strcpy(name, own.name);
    if (!name[0])
        return; /* it does not exist yet */
    const unsigned offset = random_below(length + 1);
    struct stat status = {};
    int got = -1;

    const int fd = random_below(2) ? open(name, O_RDONLY) : -1;
    const int result = fd >= 0 ? fstat(fd, &status) : stat(name, &status);
    if (fd >= 0)
        got = pread(fd, data, 20000, offset);
    const bool is_same = cuts % 2 == 0 && own.cuts == cuts && !may_refuse;
    if (is_same && (result != 0 || unsigned(status.st_size) < length)) {
        print(name, " has ", status.st_size, " bytes of ", length);
        failed_checks++;
    }
    if (is_same && fd >= 0 && changes % 2 == 0 && own.changes == changes) {
        CHECK(got == int(length - offset < 20000 ? length - offset : 20000));
        report("read by others:", name, data, own.expected + offset, got);
    }
    if (fd >= 0)
        CHECK(close(fd) == 0);
}

static void list_all()
{
    DIR *directory = opendir(".");
    struct stat status;
    while (const dirent *entry = readdir(directory))
        stat(entry->d_name, &status);
    closedir(directory);
}

/* Each has its parts of one file. */
class part_writer
{
public:
    part_writer() : fd_(open("parts", O_RDWR | O_CREAT, 0644)) { CHECK(fd_ >= 0); }
    ~part_writer()
    {
        sync();
        close(fd_);
    }

    void step()
    {
        if (random_below(5) == 0)
            return sync();
        const unsigned part = random_below(PARTS);
        fill(expected(part), PART);
        write(part);
    }

private:
    // The writers take turns through the file: part 3 of writer 2 is at (3 * 4 + 2) * 700 = 9800.
    // So a full page of 8192 bytes holds parts of each of them, and what one writes must not undo
    // what another wrote.
    static unsigned place(unsigned part) { return (part * WRITERS + self) * PART; }
    static char *expected(unsigned part) { return all->parts + place(part); }

    void write(unsigned part)
    {
        unsynced_[part] = true;
        works(pwrite(fd_, expected(part), PART, place(part)) == int(PART));
    }
    bool works(bool result)
    {
        lost_ |= !result;
        CHECK(result || (may_refuse && errno == ENOSPC));
        return result;
    }

    void sync()
    {
        while (lost_ || !works(fsync(fd_) == 0)) {
            make_room();
            lost_ = false;
            for (unsigned part = 0; part < PARTS; part++)
                if (unsynced_[part])
                    write(part);
        }
        memset(unsynced_, 0, sizeof(unsynced_));
        const late_file &file = on_server("parts");
        // Parts that were never written are 0 on both sides, so they can be compared like the
        // others.
        for (unsigned part = 0; part < PARTS; part++)
            report("parts on disk:", "parts", file.disk + place(part), expected(part), PART);
    }

    int fd_;
    bool lost_ = false;
    bool unsynced_[PARTS] = {};
};

/* All append to one file, which one of them begins anew now and then. */
namespace
{
struct log_record {
    std::uint32_t writer, number, length;
    char text[500];
};
} // namespace

static void append_to_log(bool open_again)
{
    static log_record record;
    // Writers and numbers count from 1, so that zeros in the log cannot pass for a record:
    // check_log() takes 1 from this, and 0 becomes a number far beyond WRITERS.
    record.writer = self + 1;
    record.number = all->records[self] + 1;
    record.length = 12 + random_below(sizeof(record.text));
    fill(record.text, record.length - 12);
    // A descriptor that is kept goes on with the file it was opened for, even if that is log.old
    // by now. Hence check_log() lets the numbers of a writer begin anywhere, but from there on
    // none may be left out.
    static int fd = -1;
    if (fd >= 0 && open_again) {
        CHECK(close(fd) == 0);
        fd = -1;
    }
    if (fd < 0)
        fd = open("log", O_WRONLY | O_APPEND | O_CREAT, 0644);
    CHECK(write(fd, &record, record.length) == int(record.length));
    all->records[self] = record.number;
}

static void begin_log_anew()
{
    if (random_below(2))
        CHECK(truncate("log", 0) == 0 || errno == ENOENT);
    else
        CHECK(rename("log", "log.old") == 0 || errno == ENOENT);
}

static void check_log()
{
    const late_file &log = on_server("log");
    unsigned last[WRITERS] = {};
    static log_record record;
    for (unsigned at = 0; at < log.size_on_disk; at += record.length) {
        memcpy(&record, log.disk + at, 12);
        const unsigned who = record.writer - 1;
        if (who >= WRITERS || (last[who] && record.number != last[who] + 1)) {
            print("log: nonsense at ", at, " of ", log.size_on_disk, ": ", record.writer, " ",
                  record.number, " after ", who < WRITERS ? last[who] : 0);
            failed_checks++;
            return;
        }
        last[who] = record.number;
    }
    for (unsigned i = 0; i < WRITERS; i++)
        if (last[i] != all->records[i]) {
            print("log: ", last[i], " is the last of ", i, ", not ", all->records[i]);
            failed_checks++;
        }
}

static void work(unsigned seed)
{
    random_state = seed * 97 + self + 1;
    {
        writer own;
        part_writer parts;
        for (unsigned i = 0; i < STEPS && !failed_checks; i++) {
            switch (random_below(8)) {
            case 0:
            case 1:
                look_at_another();
                break;
            case 2:
                list_all();
                break;
            case 3:
                parts.step();
                break;
            case 4:
                // A writer cannot restore a log that others append to, so there is none with a
                // server that refuses. This turn sets the refusals for the whole server instead:
                // one time in three to one call in 20, else to none.
                if (!may_refuse)
                    append_to_log(random_below(4) == 0);
                else
                    all->disk.faults.refusals = random_below(3) ? 0 : 20;
                break;
            default:
                own.step();
            }
            if (self == 0 && !may_refuse && random_below(30) == 0)
                begin_log_anew();
        }
        make_room();
    }
    if (may_refuse)
        return;
    all->done = all->done + 1;
    while (all->done < WRITERS)
        sleep_a_moment(10);
    // Nobody empties or renames the log any more, so this last record of each writer has to be in
    // it when check_log() looks for it.
    append_to_log(true);
}

/* Another machine has made the file since this one looked. What it has written stays. */
static void make_what_is_there()
{
    for (const int flags : {int{O_CREAT}, O_CREAT | O_TRUNC}) {
        char text[10] = {};
        // The second mount plays the other machine. Asking here lets it learn that there is no
        // such file, which is no longer true once the first mount has made it.
        CHECK(access("/other/made", 0) == -1 && errno == ENOENT);
        int fd = open("/mnt/made", O_WRONLY | O_CREAT, 0644);
        CHECK(write(fd, "theirs", 6) == 6 && close(fd) == 0);
        fd = open("/other/made", O_RDWR | flags, 0644);
        CHECK(fd >= 0 && read(fd, text, sizeof(text)) == (flags & O_TRUNC ? 0 : 6));
        CHECK(close(fd) == 0 && unlink("/other/made") == 0);
        CHECK(access("/mnt/made", 0) == 0 || errno == ENOENT); /* it may still be known */
    }
}

/* A server that says nothing keeps nobody who is to end. The rest gets there later. */
static void end_while_it_is_silent(pid_t server)
{
    constexpr unsigned size = 20 * 8192;
    const char *name = "/other/silent";
    for (int (*wait)(int) : {fsync, close}) {
        all->done = 0;
        const pid_t writer = in_child([=] {
            const int fd = open(name, O_RDWR | O_CREAT, 0644);
            CHECK(fsync(fd) == 0 && kill(server, SIGSTOP) == 0);
            fill(data, size);
            CHECK(write(fd, data, size) == int(size));
            all->done = 1;
            wait(fd);
        });
        while (!all->done)
            sleep_a_moment(10);
        sleep_a_moment(1000);
        CHECK(kill(writer, SIGKILL) == 0);
        // If the writer does not end within these tries, status stays 0, which does not count as
        // killed by a signal. Then the check below fails, and the test does not hang.
        int status = 0;
        for (int tries = 0; tries < 30 && waitpid(writer, &status, WNOHANG) == 0; tries++)
            sleep_a_moment(100);
        CHECK(WIFSIGNALED(status) && WTERMSIG(status) == SIGKILL);
        CHECK(kill(server, SIGCONT) == 0);
        name = "/other/silent again";
    }
    while (on_server("silent").size_on_disk < size || on_server("silent again").size_on_disk < size)
        sleep_a_moment(100);
    CHECK(unlink("/other/silent") == 0 && unlink(name) == 0);
    all->done = 0;
}

static void use_server(int version, int type, unsigned seed)
{
    random_state = seed | 1;
    const unsigned size = 2048u << random_below(5);
    const int flags = version == 3 && random_below(2) ? int{NFSMNT_DIRPLUS} : 0;
    may_refuse = random_below(3) == 0;
    memset(all, 0, sizeof(*all));
    // Refusals begin at 0 even in a run that may have them, because the two tests before the
    // writers demand success. The writers switch them on later.
    all->disk.faults = {random_below(2) ? 0u : 500u, 0, random_below(2) != 0};
    print("version ", version, type == SOCK_DGRAM ? " UDP " : " TCP ", size, " bytes",
          all->disk.faults.restarts ? ", restarts" : "", may_refuse ? ", refuses" : "",
          all->disk.faults.coarse_times ? ", coarse times" : "", flags ? ", lists all" : "",
          ": seed ", seed);

    const pid_t server = in_child([=] { late_server(all->disk, seed | 1).run(); });
    mount_server("/mnt", version, type, size, flags);
    mount_server("/other", version, type, size, flags | NFSMNT_INTR);
    make_what_is_there();
    end_while_it_is_silent(server);
    unmount_server("/other");
    CHECK(chdir("/mnt") == 0);
    pid_t writers[WRITERS];
    for (self = 0; self < WRITERS; self++)
        writers[self] = in_child([=] { work(seed); });
    for (const pid_t writer : writers)
        expect_success(writer);
    CHECK(chdir("/") == 0);
    // This comes before the server ends and before check_log(), since unmounting brings what is
    // still unwritten to the server.
    unmount_server("/mnt");
    end_child(server);
    if (!may_refuse)
        check_log();
}

int main()
{
    unsigned seed = 0;
    CHECK(getrandom(&seed, sizeof(seed), 0) == sizeof(seed));
    have_loopback();
    set_longest_wait(0); /* the files are locked while the server takes its time */
    mkdir("/mnt", 0755);
    mkdir("/other", 0755);
    // The mapping is shared and made before the first child, so that the server and the writers
    // work on the same memory.
    all = static_cast<shared_memory *>(
        mmap(nullptr, sizeof(*all), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANON, -1, 0));
    CHECK(all != MAP_FAILED);
    for (int version : {3, 2})
        for (int type : {SOCK_DGRAM, SOCK_STREAM})
            if (!failed_checks)
                use_server(version, type, seed++ % 100000);
    return failed_checks != 0;
}
