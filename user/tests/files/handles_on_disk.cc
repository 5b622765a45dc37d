/* Files by their handles: they outlast names, but not files or mounts. */
#include "children.h"
#include "on_disk.h"
#include <fcntl.h>
#include <stdio.h>
#include <string.h>
#include <sys/mount.h>

alignas(8) static char handle[1024];
static constexpr int GENERATION = 3; /* behind the volume and the length */

static int use_handles()
{
    char text[4] = "";
    unsigned size = 0;
    struct stat st;
    int fd = open("old", O_CREAT | O_RDWR, 0600);
    CHECK(write(fd, "abc", 3) == 3 && close(fd) == 0);
    CHECK(getfh("old", handle, &size) == -1 && errno == E2BIG && size >= 28);
    CHECK(getfh("old", handle, &size) == 0);
    CHECK(rename("old", "new") == 0);

    fd = fhopen(handle, size, O_RDWR);
    CHECK(read(fd, text, 3) == 3 && strcmp(text, "abc") == 0);
    CHECK(fhstat(handle, size, &st) == 0 && st.st_size == 3);
    CHECK(unlink("new") == 0);
    CHECK(fhstat(handle, size, &st) == 0 && st.st_nlink == 0);
    CHECK(close(fd) == 0);
    CHECK(fhopen(handle, size, O_RDONLY) == -1 && errno == ESTALE);
    for (int i = 0; i < 20; i++) { /* the next one to have the inode is another file */
        CHECK(close(open("new", O_CREAT | O_RDWR, 0600)) == 0);
        CHECK(fhstat(handle, size, &st) == -1 && errno == ESTALE);
        CHECK(getfh("new", handle, &size) == 0 && unlink("new") == 0);
    }

    /* The next generation of that inode is a link, which has no contents to be opened. */
    CHECK(symlink("nowhere", "new") == 0);
    reinterpret_cast<unsigned *>(handle)[GENERATION]++;
    CHECK(fhstat(handle, size, &st) == 0 && S_ISLNK(st.st_mode));
    CHECK(fhopen(handle, size, O_RDWR) == -1 && errno == EFTYPE);
    CHECK(unlink("new") == 0);

    /* A device that is another file each time it is opened leaves none behind. */
    const int open_before = fcntl(0, F_MAXFD);
    CHECK(mknod("symbols", S_IFCHR | 0600, 76 << 8) == 0 && getfh("symbols", handle, &size) == 0);
    CHECK(fhopen(handle, size, O_RDONLY) == -1 && errno == EOPNOTSUPP);
    CHECK(fcntl(0, F_MAXFD) == open_before && unlink("symbols") == 0);

    /* For whoever has a root of his own, its path is looked for, beginning with that very file. */
    CHECK(getfh(".", handle, &size) == 0);
    expect_success(in_child([=] {
        static struct statvfs info;
        CHECK(chroot(".") == 0 && fhstatvfs1(handle, size, &info, MNT_WAIT) == 0);
        CHECK(strcmp(info.f_mntonname, "/") == 0);
    }));

    CHECK(fhopen(handle, size, O_RDWR | O_CREAT) == -1 && errno == EINVAL);
    CHECK(fhopen(handle, 27, O_RDWR) == -1 && errno == EINVAL);
    CHECK(fhopen(handle, 1025, O_RDWR) == -1 && errno == EINVAL);
    handle[0] ^= 1;
    CHECK(fhopen(handle, size, O_RDWR) == -1 && errno == ESTALE);
    return 0;
}

int main()
{
    return run_on_disk(use_handles) || run_on_disk(use_handles, MNT_ASYNC, "/mnt", false);
}
