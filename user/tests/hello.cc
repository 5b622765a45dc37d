/* The least that a program can do: say that it runs, and what it was given. */
#include "check.h"
#include <string.h>

int main(int argc, char **argv, char **envp)
{
    print("hello");
    for (int i = 1; i < argc; i++)
        print("argument ", i, ": ", argv[i]);
    for (; *envp; envp++)
        if (strncmp(*envp, "TEST_", 5) == 0)
            print(*envp);
    return failed_checks != 0;
}
