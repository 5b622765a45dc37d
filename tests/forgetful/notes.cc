/*
 * Preloaded into a server, this notes in the file FORGETFUL_NOTES what was in files before they
 * were written to, and when they were synced. So a test can take back what would be lost with the
 * power. A note has four numbers; the old bytes follow.
 */
#include <cstdint>
#include <cstdlib>
#include <dlfcn.h>
#include <fcntl.h>
#include <string>
#include <sys/stat.h>
#include <sys/uio.h>
#include <unistd.h>
#include <vector>

namespace
{
struct note {
    std::uint64_t synced, inode, offset, length;
};
} // namespace

static void add_note(int file, note head, const std::vector<char> &before)
{
    static const int notes = open(getenv("FORGETFUL_NOTES"), O_WRONLY | O_CREAT | O_APPEND, 0600);
    struct stat st;
    if (fstat(file, &st) != 0)
        abort();
    head.inode = st.st_ino;
    const iovec pieces[] = {{&head, sizeof(head)},
                            {const_cast<char *>(before.data()), before.size()}};
    if (writev(notes, pieces, 2) != ssize_t(sizeof(head) + before.size()))
        abort();
}

/* Behind the end there are zeroes. The server may have opened the file for writing only. */
static std::vector<char> read_part(int file, std::size_t length, off_t offset)
{
    std::vector<char> bytes(length);
    const int again = open(("/proc/self/fd/" + std::to_string(file)).c_str(), O_RDONLY);
    if (again < 0 || pread(again, bytes.data(), length, offset) < 0)
        abort();
    close(again);
    return bytes;
}

/* The server wants its own libraries to look for functions past this one. */
extern "C" void *dlopen(const char *name, int flags)
{
    static const auto original = decltype(&dlopen)(dlsym(RTLD_NEXT, "dlopen"));
    return original(name, flags & ~RTLD_DEEPBIND);
}

extern "C" ssize_t pwritev64(int file, const iovec *pieces, int count, off64_t offset)
{
    static const auto original = decltype(&pwritev64)(dlsym(RTLD_NEXT, "pwritev64"));
    std::size_t length = 0;
    for (int i = 0; i < count; i++)
        length += pieces[i].iov_len;
    add_note(file, {0, 0, std::uint64_t(offset), length}, read_part(file, length, offset));
    return original(file, pieces, count, offset);
}

extern "C" int fsync(int file)
{
    add_note(file, {1}, {});
    return 0;
}
