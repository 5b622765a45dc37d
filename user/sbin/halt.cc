/*
 * halt, or reboot: the kernel writes everything back and unmounts all volumes first. With -d it
 * also writes its memory to the dump device.
 */
#include "options.h"
#include <sys/reboot.h>

int main(int, char **words)
{
    const std::size_t length = strlen(words[0]);
    const bool again = length >= 6 && strcmp(words[0] + length - 6, "reboot") == 0;

    const options given(words, "d", again ? "reboot [-d]" : "halt [-d]");
    given.need(!words[1]);
    reboot((again ? 0 : HOWTO_HALT) | (given['d'] ? HOWTO_DUMP : 0), nullptr);
    err(1, "the kernel refuses");
}
