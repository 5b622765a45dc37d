/* ln [-s] PATH... TARGET */
#include "target.h"
#include <unistd.h>

int main(int, char **paths)
{
    const bool symbolic = options(paths, "s", "ln [-s] PATH... TARGET")[0];
    return for_each_target(
        paths, symbolic ? [](const char *to, const char *name) { return symlink(to, name) == 0; }
                        : [](const char *to, const char *name) { return link(to, name) == 0; });
}
