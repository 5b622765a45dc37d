/* rmdir PATH... */
#include "each.h"
#include <unistd.h>

int main(int, char **paths)
{
    options(paths, "", "rmdir PATH...");
    return do_to_each(paths, rmdir);
}
