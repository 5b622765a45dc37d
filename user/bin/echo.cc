/* echo [-n] [WORD]... */
#include "echo.h"

int main(int, char **words)
{
    echo(words);
    return status_with_output(0);
}
