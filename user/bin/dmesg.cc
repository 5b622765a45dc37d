/* dmesg: what the kernel has printed, before a restart, too, if the memory has kept it. */
#include "options.h"
#include "streams.h"
#include <sys/sysctl.h>
#include <unistd.h>

int main(int, char **words)
{
    options(words, "", "dmesg").need(!words[1]);
    std::size_t size;
    auto *text = static_cast<char *>(read_setting("kern.msgbuf", &size));
    if (!text)
        err(1, "kern.msgbuf");

    /* A buffer that is not full yet begins with zeroes. */
    char *to = text;
    for (std::size_t i = 0; i < size; i++)
        if (text[i] != '\0')
            *to++ = text[i];
    print_all(text, to - text);
    return 0;
}
