/* ln [-s] PATH... TARGET */
#include "target.h"
#include <unistd.h>

int main(int count, char **paths)
{
    if (count > 1 && strcmp(paths[1], "-s") == 0)
        return for_each_target(count - 1, paths + 1, [](const char *to, const char *name) {
            return symlink(to, name) == 0;
        });
    return for_each_target(count, paths,
                           [](const char *to, const char *name) { return link(to, name) == 0; });
}
