/* Saves what it has in a file when it is asked to end, and takes a second for that. */
#include <err.h>
#include <fcntl.h>
#include <signal.h>
#include <time.h>
#include <unistd.h>

static volatile bool asked;

int main(int, char **words)
{
    const timespec second = {.tv_sec = 1};

    signal(SIGTERM, [](int) { asked = true; });
    while (!asked)
        nanosleep(&second, nullptr);
    nanosleep(&second, nullptr);
    const int file = open(words[1], O_WRONLY | O_CREAT, 0644);
    if (file == -1 || write(file, "saved\n", 6) != 6)
        err(1, "%s", words[1]);
    return 0;
}
