/* `lent_pages` on a disk's volume. */
#define main lent_pages
#include "lent_pages.cc"
#undef main

#include "on_disk.h"

int main()
{
    return run_on_disk(lent_pages, MNT_ASYNC);
}
