/* Small work on texts: patterns, options, escapes, dumps. */
#pragma once

#include <cstddef>
#include <cstdint>

extern "C" {
/*
 * Shell patterns: ? * [a-z] [^a-z]. 2: the whole string matches; 1: its beginning does, and
 * `*end` tells where that ends; 0: no match; -1: not a pattern. `end` may be null.
 */
int pmatch(const char *string, const char *pattern, const char **end);

/* From a text like "a=1 b=22" the value of a key, cut to the buffer. False: not there. */
bool optstr_get(const char *options, const char *key, char *value, std::size_t size);

enum : int {
    VISX_OCTAL = 0x20, /* control characters and those above 0x7f as \ooo */
    VISX_TRIM = 0x40,  /* without blanks, NUL and 0xff at both ends */
};
/* Bytes that a device sent as a terminated text. -1 when it had to be cut. */
int strnvisx(char *to, std::size_t size, const char *from, std::size_t length, int flags);

/* Sixteen bytes a line. */
void hexdump(void (*print)(const char *format, ...), const char *title, const void *data,
             std::size_t length);

/* An IPv4 address in network order; each call overwrites the text before. */
char *intoa(std::uint32_t address);

/* With the terminating NUL, which `*copied` counts too (it may be null). ENAMETOOLONG. */
int copystr(const void *from, void *to, std::size_t maximum, std::size_t *copied);

const char *getfstypename(int type); /* of a partition; empty for an unknown one */

/*
 * For texts that others choose and that programs get to show, such as names of devices: none is to
 * forge a line on a terminal, nor to steer it. Each control character becomes a question mark, also
 * those that UTF-8 has above 0x7f. The kernel's messages need no such care: see kprintf().
 */
void silence_controls(char *text);

/* What begins there, within `room`, and its length. A byte that is no UTF-8 stands for itself. */
unsigned decode_character(const char *text, int room, int *length);
}

inline bool is_control(unsigned character)
{
    return character < ' ' || (character >= 0x7f && character < 0xa0);
}
