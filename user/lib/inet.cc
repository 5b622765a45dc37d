/*
 * Converts IPv4 addresses between dotted text and four bytes in network order; other families fail
 * with EAFNOSUPPORT.
 */
#include <arpa/inet.h>
#include <errno.h>
#include <stdio.h>
#include <string.h>

int inet_pton(int family, const char *text, void *address)
{
    std::uint8_t bytes[4];

    if (family != AF_INET) {
        errno = EAFNOSUPPORT;
        return -1;
    }
    for (std::uint8_t &byte : bytes) {
        unsigned value = 0, digits = 0;
        for (; *text >= '0' && *text <= '9' && value < 256; text++, digits++)
            value = 10 * value + (*text - '0');
        // 300 is refused by its value, 0001 by its four digits.
        if (digits == 0 || digits > 3 || value > 255)
            return 0;
        if (*text++ != (&byte == &bytes[3] ? '\0' : '.'))
            return 0;
        byte = std::uint8_t(value);
    }
    // Copied only now, so a refused text leaves the caller's address untouched.
    memcpy(address, bytes, sizeof(bytes));
    return 1;
}

const char *inet_ntop(int family, const void *address, char *text, socklen_t size)
{
    auto *byte = static_cast<const std::uint8_t *>(address);

    if (family != AF_INET) {
        errno = EAFNOSUPPORT;
        return nullptr;
    }
    // snprintf() gives the length without the NUL, so a result equal to size was already cut.
    if (unsigned(snprintf(text, size, "%u.%u.%u.%u", byte[0], byte[1], byte[2], byte[3])) >= size) {
        errno = ENOSPC;
        return nullptr;
    }
    return text;
}
