/*
 * Reads directories in blocks from the kernel and hands out their entries one at a time. The DIR
 * owns its descriptor and its buffer until closedir().
 */
#include <dirent.h>
#include <errno.h>
#include <fcntl.h>
#include <stdlib.h>
#include <unistd.h>

extern "C" int getdents(int fd, char *buffer, std::size_t) asm("__getdents30");

struct DIR {
    int fd;
    int at, end; /* of the entries in the buffer */
    // Aligned, since entries are read in place; a returned entry lasts until the buffer is
    // refilled or freed.
    alignas(8) char buffer[4096];
};

DIR *opendir(const char *path)
{
    return fdopendir(open(path, O_RDONLY | O_DIRECTORY | O_CLOEXEC));
}

DIR *fdopendir(int fd)
{
    if (fd == -1)
        return nullptr;
    auto *dir = static_cast<DIR *>(malloc(sizeof(DIR)));
    if (!dir) {
        // The descriptor already belongs here, so it must not leak. errno is set afterwards,
        // because close() may change it.
        close(fd);
        errno = ENOMEM;
        return nullptr;
    }
    dir->fd = fd;
    dir->at = dir->end = 0;
    return dir;
}

dirent *readdir(DIR *dir)
{
    for (;;) {
        if (dir->at >= dir->end) {
            dir->at = 0;
            dir->end = getdents(dir->fd, dir->buffer, sizeof(dir->buffer));
            // Zero is the end and -1 an error; both leave the buffer empty.
            if (dir->end <= 0)
                return nullptr;
        }
        auto *entry = reinterpret_cast<dirent *>(dir->buffer + dir->at);
        dir->at += entry->d_reclen;
        // Number 0 marks an unused entry. The position has already moved on, so the loop just
        // takes the next.
        if (entry->d_fileno != 0)
            return entry;
    }
}

int closedir(DIR *dir)
{
    const int result = close(dir->fd);
    free(dir);
    return result;
}
