/* at_once halt, or at_once reboot [-d]: without a word to the programs, which go on meanwhile. */
#include <err.h>
#include <string.h>
#include <sys/reboot.h>

int main(int, char **words)
{
    reboot((strcmp(words[1], "halt") == 0 ? HOWTO_HALT : 0) | (words[2] ? HOWTO_DUMP : 0), nullptr);
    err(1, "the kernel refuses");
}
