/* mv PATH... TARGET, within a volume */
#include "target.h"

int main(int count, char **paths)
{
    return for_each_target(count, paths,
                           [](const char *from, const char *to) { return rename(from, to) == 0; });
}
