/* mkdir PATH... */
#include "each.h"
#include <sys/stat.h>

int main(int, char **paths)
{
    options(paths, "", "mkdir PATH...");
    return do_to_each(paths, [](const char *path) { return mkdir(path, 0777); });
}
