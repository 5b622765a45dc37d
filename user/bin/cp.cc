/* cp FILE... TARGET */
#include "target.h"

static char buffer[64 * 1024];

static const char *copy(const char *from, const char *to)
{
    const int in = open(from, O_RDONLY);
    struct stat source, target;

    if (in == -1 || fstat(in, &source) != 0)
        return strerror(errno);
    const bool replaces = stat(to, &target) == 0;
    const char *complaint = S_ISDIR(source.st_mode)                    ? "folders are not copied"
                            : replaces && is_same_file(source, target) ? "the same file"
                            : !replaces && lstat(to, &target) == 0     ? "a link to nothing"
                                                                       : nullptr;
    const int out = complaint ? -1 : open(to, O_WRONLY | O_CREAT | O_TRUNC, source.st_mode & 0777);
    ssize_t count = 0;
    while (out != -1 && (count = read(in, buffer, sizeof(buffer))) > 0 &&
           write_all(out, buffer, count))
        continue;
    if (!complaint && (out == -1 || count != 0))
        complaint = strerror(errno);
    close(in);
    if (out != -1 && close(out) != 0 && !complaint)
        complaint = strerror(errno);
    return complaint;
}

int main(int, char **paths)
{
    const options none(paths, "", "cp FILE... TARGET");
    return for_each_target(none, paths, copy);
}
