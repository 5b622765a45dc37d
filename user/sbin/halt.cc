/* halt, or reboot: the kernel writes everything back and unmounts all volumes first. */
#include <err.h>
#include <string.h>
#include <sys/reboot.h>

int main(int, char **words)
{
    const std::size_t length = strlen(words[0]);
    const bool again = length >= 6 && strcmp(words[0] + length - 6, "reboot") == 0;

    reboot(again ? 0 : HOWTO_HALT, nullptr);
    err(1, "the kernel refuses");
}
