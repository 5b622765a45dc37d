/* ln [-s] PATH... [TARGET] */
#include "target.h"

static const char *complaint_of(int result)
{
    return result == 0 ? nullptr : strerror(errno);
}

int main(int, char **paths)
{
    const options given(paths, "s", "ln [-s] PATH... [TARGET]");
    static char here[] = ".";
    char *alone[] = {paths[0], paths[1], here, nullptr};
    if (paths[1] && !paths[2])
        paths = alone;
    return for_each_target(
        given, paths,
        given[0] ? [](const char *to, const char *name) { return complaint_of(symlink(to, name)); }
                 : [](const char *to, const char *name) { return complaint_of(link(to, name)); });
}
