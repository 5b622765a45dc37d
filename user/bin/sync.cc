/* sync: write back what is only in memory. */
#include "options.h"
#include <unistd.h>

int main(int, char **words)
{
    refuse_words(words, "sync");
    sync();
    return 0;
}
