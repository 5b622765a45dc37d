/*
 * An ordinary user has as many files without a name as he may, which the volume's journal has to
 * list in each commit. Others go on as before, and so does he when he has let go of them.
 */
#include "abi/veriexec.h"
#include "children.h"
#include "on_disk.h"
#include <fcntl.h>
#include <initializer_list>
#include <stdio.h>
#include <string.h>
#include <sys/ioctl.h>
#include <sys/mman.h>

static constexpr int MANY = 20000;

/* True: it has been removed, and is still in use. */
static bool keep_without_name()
{
    const int fd = open("kept", O_RDWR | O_CREAT, 0600);
    const bool is_kept = mmap(nullptr, 1, PROT_READ, MAP_SHARED, fd, 0) != MAP_FAILED;
    close(fd);
    return is_kept && unlink("kept") == 0;
}

/* Nobody else uses it. */
static void make_and_remove()
{
    CHECK(close(open("closed", O_RDWR | O_CREAT, 0600)) == 0 && unlink("closed") == 0);
}

/* Another file's name takes one away, too. */
static void replace_files()
{
    for (const char *name : {"first", "second"})
        CHECK(close(open(name, O_RDWR | O_CREAT, 0600)) == 0);
    CHECK(rename("first", "kept") == -1 && errno == ENOSPC && access("first", F_OK) == 0);
    CHECK(rename("first", "second") == 0 && unlink("second") == 0);
}

/* From now on the kernel looks whether a file that goes is one that it knows. */
static void load_fingerprint()
{
    static char text[] = "<plist version=\"1.0\"><dict><key>file</key><string>/mnt/known</string>"
                         "<key>fp-type</key><string>sha256</string><key>fp</key>"
                         "<data>AAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAA=</data></dict></plist>";
    prop_xml_ref ref = {unsigned(reinterpret_cast<std::uintptr_t>(text)), sizeof(text) - 1};
    CHECK(mknod("/dev/veriexec", S_IFCHR | 0600, 170 << 8) == 0);
    const int fd = open("/dev/veriexec", O_RDWR);

    CHECK(close(open("known", O_RDWR | O_CREAT, 0600)) == 0);
    CHECK(fd >= 0 && ioctl(fd, VERIEXEC_LOAD, &ref) == 0 && close(fd) == 0);
}

static void keep_many()
{
    CHECK(setuid(1000) == 0);
    int count = 0;
    while (count < MANY && keep_without_name())
        count++;
    CHECK(count < MANY && errno == ENOSPC && access("kept", F_OK) == 0);
    make_and_remove();
    replace_files();
}

static int work()
{
    CHECK(chmod(".", 0777) == 0);
    {
        const staying_children<1> user(keep_many);
        load_fingerprint();
        expect_success(in_child([] {
            CHECK(setuid(1000) == 0);
            make_and_remove();
            replace_files();
        }));
        make_and_remove();
        /* The superuser may have more. */
        expect_success(in_child([] { CHECK(keep_without_name()); }));
        sync();
    }
    expect_success(in_child([] { CHECK(setuid(1000) == 0 && keep_without_name()); }));
    return 0;
}

int main()
{
    return run_on_disk(work, MNT_LOG);
}
