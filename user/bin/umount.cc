/* umount FOLDER... */
#include "each.h"
#include <sys/mount.h>

int main(int, char **paths)
{
    return do_to_each(paths, [](const char *path) { return unmount(path, 0); });
}
