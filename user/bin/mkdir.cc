/* mkdir PATH... */
#include "each.h"
#include <sys/stat.h>

int main(int, char **paths)
{
    return do_to_each(paths, [](const char *path) { return mkdir(path, 0777); });
}
