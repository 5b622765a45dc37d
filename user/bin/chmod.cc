/* chmod MODE PATH..., the mode being an octal number */
#include "each.h"
#include <string.h>
#include <sys/stat.h>

int main(int count, char **words)
{
    char *end = nullptr;
    const mode_t mode = count > 1 ? strtoul(words[1], &end, 8) : 0;

    if (count < 3 || *end != '\0')
        errx(2, "usage: chmod MODE PATH...");
    return do_to_each(words + 1, [=](const char *path) { return chmod(path, mode); });
}
