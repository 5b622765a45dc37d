/* kill [-SIGNAL] PROCESS...; what is negative is a process group */
#include "kill.h"

int main(int, char **words)
{
    return kill_each(words, [](const char *, int) { return NO_NAME; });
}
