/* A volume that is mounted over a directory shows that one's files, too, and to several threads. */
#include "as_user.h"
#include "on_disk.h"
#include "threads.h"
#include <dirent.h>
#include <fcntl.h>
#include <string.h>

static constexpr int READERS = 3, ROUNDS = 60;
static int shared, above, below; /* the open directory; how often its files were seen */
static bool is_over;

static bool is_called(const dirent *entry, const char *name)
{
    return strcmp(entry->d_name, name) == 0;
}

static void read_to_end(int)
{
    alignas(8) char buffer[1024];
    int length;
    while ((length = thread_call(SYS___getdents30, shared, buffer, sizeof(buffer))) > 0)
        for (int at = 0; at < length;) {
            auto *entry = reinterpret_cast<dirent *>(buffer + at);
            __atomic_add_fetch(&above, is_called(entry, "above"), __ATOMIC_SEQ_CST);
            __atomic_add_fetch(&below, is_called(entry, "below"), __ATOMIC_SEQ_CST);
            at += entry->d_reclen;
        }
    CHECK(length == 0);
}

/* Has the upper directory locked while it waits for the disk, and the readers wait for it. */
static void change_names(int)
{
    while (!load(is_over)) {
        thread_call(SYS_mkdir, "busy", 0755);
        thread_call(SYS_rmdir, "busy");
    }
}

/* The open directory stays what it is, and can be listed once more, also from the middle. */
static void list_again()
{
    struct stat before, after;
    shared = open(".", O_RDONLY);
    CHECK(fstat(shared, &before) == 0);
    for (int times = 1; times <= 3; times++) {
        CHECK(lseek(shared, 0, SEEK_SET) == 0);
        read_to_end(0);
        read_to_end(0);
        CHECK(above == times && below == times);

        /* One entry at a time, as far as one that is below. A call that fails changes nothing. */
        alignas(8) char entry[DIRENT_SIZE(6)];
        CHECK(lseek(shared, 0, SEEK_SET) == 0);
        while (thread_call(SYS___getdents30, shared, nullptr, sizeof(entry)) == -EFAULT &&
               thread_call(SYS___getdents30, shared, entry, sizeof(entry)) > 0 &&
               !is_called(reinterpret_cast<dirent *>(entry), "below")) {
        }
    }
    CHECK(fstat(shared, &after) == 0 && after.st_dev == before.st_dev);
    CHECK(close(shared) == 0);
}

static bool is_on_disk(const char *path)
{
    struct stat here, there;
    CHECK(stat(".", &here) == 0 && stat(path, &there) == 0);
    return here.st_dev == there.st_dev;
}

/* A name that is below is taken. Only a file that begins anew may hide another. */
static void use_names_below()
{
    struct stat st;
    CHECK(open("below", O_CREAT | O_EXCL | O_RDWR, 0644) == -1 && errno == EEXIST);
    CHECK(mkdir("folder", 0755) == -1 && errno == EEXIST);
    const int log = open("below", O_CREAT | O_APPEND | O_WRONLY, 0644);
    CHECK(write(log, "more", 4) == 4 && close(log) == 0 && !is_on_disk("below"));
    /* Also for those who may not make one. */
    CHECK(chmod("below", 0666) == 0);
    CHECK(error_as(1000, [] { return open("below", O_CREAT | O_APPEND | O_WRONLY, 0); }) == 0);

    const int fresh = open("below", O_CREAT | O_TRUNC | O_WRONLY, 0644);
    CHECK(close(fresh) == 0 && is_on_disk("below") && unlink("below") == 0);
    CHECK(stat("below", &st) == 0 && st.st_size >= 4);
    CHECK(mkdir("new", 0755) == 0 && is_on_disk("new") && rmdir("new") == 0);
}

static int read_together()
{
    static thread readers[READERS], changer;
    close(open("above", O_CREAT | O_RDWR, 0644));
    list_again();
    use_names_below();
    is_over = false;
    CHECK(start_thread(&changer, change_names, 0) == 0);
    for (int round = 0; round < ROUNDS; round++) {
        above = below = 0;
        shared = open(".", O_RDONLY);
        for (thread &t : readers)
            CHECK(start_thread(&t, read_to_end, 0) == 0);
        for (thread &t : readers)
            CHECK(join_thread(&t) == 0);
        CHECK(above > 0 && below > 0 && close(shared) == 0);
    }
    store(is_over, true);
    CHECK(join_thread(&changer) == 0 && unlink("above") == 0);
    return 0;
}

int main()
{
    mkdir("/mnt", 0755);
    mkdir("/mnt/folder", 0755);
    close(open("/mnt/below", O_CREAT | O_RDWR, 0644));
    const int status = run_on_disk(read_together, MNT_UNION);
    CHECK(unlink("/mnt/below") == 0 && rmdir("/mnt/folder") == 0);
    return status || failed_checks;
}
