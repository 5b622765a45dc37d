/* echo [-n] [WORD]... */
#include "echo.h"

int main(int, char **words)
{
    static constexpr bool stopped = false;
    echo(words, stopped);
    return status_with_output(0);
}
