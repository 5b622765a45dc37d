/*
 * String routines as plain loops over bytes, several of them built on one another: strpbrk() on
 * strcspn(), strlcat() on strlcpy(). Those that copy measure first and then leave the bytes to
 * memcpy(). The comparisons take characters as unsigned, so that bytes from 0x80 on sort behind
 * ASCII.
 */
#include "lib/libkern/string.h"

static int lower_case(unsigned char c)
{
    return c >= 'A' && c <= 'Z' ? c + ('a' - 'A') : c;
}

void *memchr(const void *bytes, int byte, std::size_t length)
{
    auto *at = static_cast<const unsigned char *>(bytes);
    for (auto *end = at + length; at != end; at++)
        if (*at == static_cast<unsigned char>(byte))
            return const_cast<unsigned char *>(at);
    return nullptr;
}

std::size_t strnlen(const char *text, std::size_t maximum)
{
    std::size_t length = 0;
    while (length < maximum && text[length])
        length++;
    return length;
}

int strcmp(const char *a, const char *b)
{
    while (*a && *a == *b)
        a++, b++;
    return static_cast<unsigned char>(*a) - static_cast<unsigned char>(*b);
}

int strncmp(const char *a, const char *b, std::size_t maximum)
{
    for (; maximum; maximum--, a++, b++)
        if (!*a || *a != *b)
            return static_cast<unsigned char>(*a) - static_cast<unsigned char>(*b);
    return 0;
}

int strcasecmp(const char *a, const char *b)
{
    return strncasecmp(a, b, SIZE_MAX);
}

int strncasecmp(const char *a, const char *b, std::size_t maximum)
{
    for (; maximum; maximum--, a++, b++)
        if (int difference = lower_case(*a) - lower_case(*b); difference || !*a)
            return difference;
    return 0;
}

char *strchr(const char *text, int character)
{
    for (;; text++) {
        // Looked at before the end is, so that a search for '\0' finds the terminator.
        if (*text == static_cast<char>(character))
            return const_cast<char *>(text);
        if (!*text)
            return nullptr;
    }
}

char *strrchr(const char *text, int character)
{
    const char *last = nullptr;
    do {
        if (*text == static_cast<char>(character))
            last = text;
    } while (*text++);
    return const_cast<char *>(last);
}

char *strstr(const char *text, const char *part)
{
    std::size_t length = strlen(part);
    for (;; text++) {
        // An empty part compares equal over 0 characters and is found at the start.
        if (strncmp(text, part, length) == 0)
            return const_cast<char *>(text);
        if (!*text)
            return nullptr;
    }
}

char *strpbrk(const char *text, const char *set)
{
    text += strcspn(text, set);
    return *text ? const_cast<char *>(text) : nullptr;
}

std::size_t strspn(const char *text, const char *set)
{
    std::size_t length = 0;
    // The test for the end is needed: strchr() finds '\0' in any set, and the loop would run on
    // behind the text.
    while (text[length] && strchr(set, text[length]))
        length++;
    return length;
}

std::size_t strcspn(const char *text, const char *set)
{
    std::size_t length = 0;
    while (text[length] && !strchr(set, text[length]))
        length++;
    return length;
}

char *strcpy(char *to, const char *from)
{
    memcpy(to, from, strlen(from) + 1);
    return to;
}

char *strncpy(char *to, const char *from, std::size_t size)
{
    std::size_t length = strnlen(from, size);
    memcpy(to, from, length);
    // Clears nothing when `from` has `size` characters or more; then no NUL is written at all.
    memset(to + length, 0, size - length);
    return to;
}

std::size_t strlcpy(char *to, const char *from, std::size_t size)
{
    // Measures all of `from`, however small `size` is, so `from` must be terminated.
    std::size_t length = strlen(from);
    if (size) {
        std::size_t fits = length < size ? length : size - 1;
        memcpy(to, from, fits);
        to[fits] = '\0';
    }
    return length;
}

std::size_t strlcat(char *to, const char *from, std::size_t size)
{
    // Without a NUL within `size`, `length` equals `size` and strlcpy() gets 0: nothing is
    // written. With "abc" in 8 bytes, appending "defgh" leaves strlcpy() 5, which takes "defg" and
    // the NUL; the result is 3 + 5 = 8.
    std::size_t length = strnlen(to, size);
    return length + strlcpy(to + length, from, size - length);
}
