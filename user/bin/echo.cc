/* echo [-n] [WORD]... */
#include <stdio.h>
#include <string.h>

int main(int, char **words)
{
    const bool line = !words[1] || strcmp(words[1], "-n") != 0;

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
