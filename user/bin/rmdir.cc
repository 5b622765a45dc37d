/* rmdir PATH... */
#include "each.h"
#include <unistd.h>

int main(int, char **paths)
{
    const options none(paths, "", "rmdir PATH...");
    // rmdir(2) itself refuses a folder that is not empty.
    return do_to_each(none, paths, rmdir);
}
