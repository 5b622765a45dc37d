/* kill [-SIGNAL] PROCESS..., with numbers; what is negative is a process group */
#include <err.h>
#include <signal.h>
#include <string.h>

int main(int, char **words)
{
    int number = SIGTERM, status = 0;

    if (words[1] && words[1][0] == '-')
        number = strtoull(*++words + 1, nullptr, 10);
    while (*++words) {
        char *end;
        const long long process = strtoll(*words, &end, 10);
        if (*end != '\0' || end == *words)
            errx(2, "%s: not a number", *words);
        if (kill(process, number) != 0) {
            warn("%s", *words);
            status = 1;
        }
    }
    return status;
}
