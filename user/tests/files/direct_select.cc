/* All of `descriptors` once more, while notifications write the results of select and poll. */
#define main descriptors
#include "descriptors.cc"
#undef main

#include "settings.h"

int main()
{
    CHECK(change_setting("kern.direct_select", 1) == 0);
    const int result = descriptors();
    CHECK(change_setting("kern.direct_select", 0) == 0);
    return result || failed_checks != 0;
}
