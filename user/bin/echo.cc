/* echo [-en] [WORD]...; with -e, \n and its like stand for characters */
#include "echo.h"

int main(int, char **words)
{
    static constexpr bool stopped = false;
    echo(words, stopped);
    return 0;
}
