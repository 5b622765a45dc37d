/*
 * A volume has no access-control lists, and this one no extended attributes either: every call for
 * them says so, after it has looked at its arguments.
 */
#include "abi/acl.h"
#include "on_disk.h"
#include <fcntl.h>
#include <initializer_list>
#include <sys/extattr.h>
#include <sys/xattr.h>

extern "C" {
int __acl_get_file(const char *path, int type, acl *);
int __acl_set_file(const char *path, int type, const acl *);
int __acl_get_fd(int fd, int type, acl *);
int __acl_set_link(const char *path, int type, const acl *);
int __acl_delete_file(const char *path, int type);
int __acl_aclcheck_file(const char *path, int type, const acl *);
}

// The kinds of list that the calls take as `type`. The old one is refused with EINVAL even when
// the list itself is well formed.
enum : int { ACCESS_OLD = 0, ACCESS = 2, DEFAULT = 3, NFS4 = 4 };
static acl list, wrong;
static char text[100];

// The rows rely on what ask_all() sets up: descriptor 3 is "file", 40 isn't open, and "link" leads
// to nothing. So __acl_set_file() on the link follows it and gets ENOENT, while __acl_set_link()
// stays at the link and gets EOPNOTSUPP. The four xattr calls answer ENOTSUP where the extattr
// ones answer EOPNOTSUPP.
static constexpr struct {
    const char *what;
    int (*ask)();
    int error;
} questions[] = {
    {"get a list", [] { return __acl_get_file("file", ACCESS, &list); }, EOPNOTSUPP},
    {"get an NFSv4 one", [] { return __acl_get_file("dir", NFS4, &list); }, EOPNOTSUPP},
    {"get an open file's", [] { return __acl_get_fd(3, ACCESS, &list); }, EOPNOTSUPP},
    {"get none's", [] { return __acl_get_fd(40, ACCESS, &list); }, EBADF},
    {"set a list", [] { return __acl_set_file("file", ACCESS, &list); }, EOPNOTSUPP},
    {"set one of another size", [] { return __acl_set_file("file", ACCESS, &wrong); }, EINVAL},
    {"set an old one", [] { return __acl_set_file("file", ACCESS_OLD, &list); }, EINVAL},
    {"set a device's", [] { return __acl_set_file("device", ACCESS, &list); }, EOPNOTSUPP},
    {"set a FIFO's", [] { return __acl_set_file("fifo", ACCESS, &list); }, EOPNOTSUPP},
    {"set a link's", [] { return __acl_set_link("link", ACCESS, &list); }, EOPNOTSUPP},
    {"set a dangling link's target's", [] { return __acl_set_file("link", ACCESS, &list); },
     ENOENT},
    {"set a directory's default", [] { return __acl_set_file("dir", DEFAULT, &list); }, EOPNOTSUPP},
    {"delete one", [] { return __acl_delete_file("file", ACCESS); }, EOPNOTSUPP},
    {"check one", [] { return __acl_aclcheck_file("file", ACCESS, &list); }, EOPNOTSUPP},

    {"start attributes", [] { return extattrctl(".", 1, nullptr, 0, nullptr); }, EOPNOTSUPP},
    {"and name a file", [] { return extattrctl(".", 1, "file", 1, "a"); }, EOPNOTSUPP},
    {"set one", [] { return extattr_set_file("file", 1, "a", "b", 1); }, EOPNOTSUPP},
    {"get one", [] { return extattr_get_file("file", 1, "a", text, 9); }, EOPNOTSUPP},
    {"list them", [] { return extattr_list_file("file", 1, text, 9); }, EOPNOTSUPP},
    {"delete one", [] { return extattr_delete_file("file", 1, "a"); }, EOPNOTSUPP},
    {"set one by prefix", [] { return setxattr("fifo", "user.a", "b", 1, 0); }, ENOTSUP},
    {"get one by prefix", [] { return getxattr("dir", "user.a", text, 9); }, ENOTSUP},
    {"list all", [] { return listxattr("file", text, 9); }, ENOTSUP},
    {"remove one by prefix", [] { return removexattr("device", "user.a"); }, ENOTSUP},
};

// Changes the flags of the volume that is already mounted, and so names no device. Returns 0 or
// the error.
static int mount_with(int flags)
{
    ufs_mount_args args = {};
    return mount("ffs", "/mnt", MNT_UPDATE | flags, &args, sizeof(args)) == 0 ? 0 : errno;
}

static int ask_all()
{
    // `wrong` keeps its 0 here, and this is all that sets it apart from an empty list: one is
    // refused for its size, the other only because the volume has no lists.
    list.acl_maxcnt = ACL_MAX_ENTRIES;
    list.acl_cnt = 3;
    // The lowest free descriptor has to be 3, as the table has that number written into it.
    CHECK(open("file", O_RDWR | O_CREAT, 0644) == 3);
    CHECK(mkdir("dir", 0755) == 0 && mkfifo("fifo", 0644) == 0 && symlink("none", "link") == 0);
    CHECK(mknod("device", S_IFCHR | 0666, 2 << 8 | 2) == 0);
    for (const auto &[what, ask, error] : questions) {
        // So that an error left by the row before can't pass for this one's. A call that wrongly
        // succeeds is then shown as error 0.
        errno = 0;
        if (ask() != -1 || errno != error) {
            print(what, ": error ", errno, ", not ", error);
            failed_checks++;
        }
    }
    CHECK(close(3) == 0);
    /* What is refused leaves the volume as it was: files can still be removed. */
    constexpr unsigned lists = MNT_POSIX1EACLS | MNT_NFS4ACLS;
    // Lists are refused for a writable volume and for one that is to become read-only; so is a
    // reload, here where the volume is mounted for writing.
    for (const unsigned refused : {lists, lists | MNT_RDONLY, MNT_RELOAD | MNT_RDONLY})
        CHECK(mount_with(refused) == EINVAL);
    CHECK(mount_with(0) == 0);
    // Would fail with EROFS if one of the refused calls had left MNT_RDONLY behind.
    CHECK(rmdir("dir") == 0);
    for (const char *path : {"file", "fifo", "link", "device"})
        CHECK(unlink(path) == 0);
    return 0;
}

int main()
{
    return run_on_disk(ask_all);
}
