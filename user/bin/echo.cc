/* echo [-n] [WORD]... */
#include "options.h"
#include <stdio.h>
#include <string.h>

int main(int, char **words)
{
    const bool line = !words[1] || strcmp(words[1], "-n") != 0;

    /* -e, -en: some take this for options, and others print it. */
    if (line && words[1] && words[1][0] == '-' && words[1][1] &&
        words[1][1 + strspn(words[1] + 1, "neE")] == '\0')
        errx(NOT_UNDERSTOOD, "usage: echo [-n] [WORD]...");
    if (!line)
        words++;
    if (words[1])
        printf("%s", *++words);
    while (*words && *++words)
        printf(" %s", *words);
    if (line)
        printf("\n");
    return 0;
}
