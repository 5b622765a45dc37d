/* mkdir PATH... */
#include "each.h"
#include <sys/stat.h>

int main(int, char **paths)
{
    const options none(paths, "", "mkdir PATH...");
    return do_to_each(none, paths, [](const char *path) { return mkdir(path, 0777); });
}
