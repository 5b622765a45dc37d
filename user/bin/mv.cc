/* mv PATH... TARGET, within a volume */
#include "target.h"

int main(int, char **paths)
{
    options(paths, "", "mv PATH... TARGET");
    return for_each_target(paths,
                           [](const char *from, const char *to) { return rename(from, to) == 0; });
}
