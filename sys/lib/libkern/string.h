/*
 * Bytes and strings. The routines that move many bytes are assembler; calls with a small
 * constant length become a few instructions in place.
 */
#pragma once

#include <cstddef>
#include <cstdint>

extern "C" {
void *memcpy(void *to, const void *from, std::size_t);
void *memmove(void *to, const void *from, std::size_t); /* the two may overlap */
void *memset(void *, int byte, std::size_t);
int memcmp(const void *, const void *, std::size_t);
void *memchr(const void *, int byte, std::size_t);

/* For secrets: never left out, even when nobody reads the memory afterwards. */
void *explicit_memset(void *, int byte, std::size_t);

std::size_t strlen(const char *);
std::size_t strnlen(const char *, std::size_t maximum);
int strcmp(const char *, const char *);
int strncmp(const char *, const char *, std::size_t maximum);
int strcasecmp(const char *, const char *);
int strncasecmp(const char *, const char *, std::size_t maximum);
char *strchr(const char *, int character);
char *strrchr(const char *, int character);
char *strstr(const char *text, const char *part);
char *strpbrk(const char *, const char *set);
std::size_t strspn(const char *, const char *set);
std::size_t strcspn(const char *, const char *set);
char *strcpy(char *to, const char *from);
char *strncpy(char *to, const char *from, std::size_t); /* fills up with zeros; may not terminate */

/*
 * Copy or append into a buffer of `size` bytes, always terminated unless `size` is 0. The
 * result is the length that was asked for: `size` or more means that the text was cut.
 */
std::size_t strlcpy(char *to, const char *from, std::size_t size);
std::size_t strlcat(char *to, const char *from, std::size_t size);

/*
 * Text to number. Base 0 takes 0x and 0 as prefixes. A number that does not fit gives the
 * nearest one that does and leaves `*end` at the start of the text, as text without a
 * number does.
 */
unsigned long strtoul(const char *text, char **end, int base);
long long strtoll(const char *text, char **end, int base);
unsigned long long strtoull(const char *text, char **end, int base);
}

/* The freestanding compiler does not know these by name; tell it what they are. */
#define KNOWN_TO_COMPILER extern inline __attribute__((gnu_inline, always_inline, artificial))

extern "C" {
KNOWN_TO_COMPILER void *memcpy(void *to, const void *from, std::size_t length)
{
    /* In place a longer copy becomes a loop for unaligned words, which takes twice the time. */
    if (__builtin_constant_p(length) && length > 32)
        asm("" : "+r"(length));
    return __builtin_memcpy(to, from, length);
}
KNOWN_TO_COMPILER void *memmove(void *to, const void *from, std::size_t length)
{
    return __builtin_memmove(to, from, length);
}
KNOWN_TO_COMPILER void *memset(void *to, int byte, std::size_t length)
{
    return __builtin_memset(to, byte, length);
}
KNOWN_TO_COMPILER int memcmp(const void *a, const void *b, std::size_t length)
{
    return __builtin_memcmp(a, b, length);
}
KNOWN_TO_COMPILER std::size_t strlen(const char *text)
{
    return __builtin_strlen(text);
}
}

#undef KNOWN_TO_COMPILER
