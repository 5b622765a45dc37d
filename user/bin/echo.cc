/* echo [-n] [WORD]... */
#include "../lib/format.h"
#include <string.h>

/* In one piece: several may write to a file at once. */
static void print_words(char **words, bool line)
{
    written_text text(1);

    for (; *words; words++) {
        for (const char *at = *words; *at; at++)
            text.add(*at);
        if (words[1])
            text.add(' ');
    }
    if (line)
        text.add('\n');
}

int main(int, char **words)
{
    const bool line = !words[1] || strcmp(words[1], "-n") != 0;

    print_words(words + (line ? 1 : 2), line);
    return status_with_output(0);
}
