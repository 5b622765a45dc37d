/* A program that can tell whether somebody has changed it; see `sealing`. */
#include "marked.h"

static const volatile char mark[] = MARK;
static const volatile char ballast[1 << 18] = {}; /* reading it takes the kernel a while */

int main(int argc, char **)
{
    return mark[0] == MARK[0] && ballast[argc] == 0 ? 0 : CHANGED_PROGRAM_RAN;
}
