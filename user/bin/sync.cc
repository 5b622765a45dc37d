/* sync: write back what is only in memory. */
#include "options.h"
#include <unistd.h>

int main(int, char **words)
{
    options(words, "", "sync").need(!words[1]);
    sync();
    return 0;
}
