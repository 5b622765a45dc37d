/* dmesg: what the kernel has printed since it started. */
#include <err.h>
#include <stdlib.h>
#include <sys/sysctl.h>
#include <unistd.h>

int main()
{
    int path[CTL_MAXNAME];
    sysctlnode node;
    const int length = find_setting("kern.msgbuf", path, &node);
    std::size_t size = 0;

    if (length == -1 || sysctl(path, length, nullptr, &size, nullptr, 0) != 0)
        err(1, "kern.msgbuf");
    auto *text = static_cast<char *>(malloc(size));
    if (!text || sysctl(path, length, text, &size, nullptr, 0) != 0)
        err(1, "kern.msgbuf");

    /* A buffer that is not full yet begins with zeroes. */
    char *to = text;
    for (std::size_t i = 0; i < size; i++)
        if (text[i] != '\0')
            *to++ = text[i];
    return write(1, text, to - text) != to - text;
}
