/*
 * Independent helpers for texts: looking up options, escaping the texts of devices, dumping
 * memory, and naming addresses and file systems. Those that write to a caller's buffer take its
 * size and cut what does not fit, each with its own way of telling so. Only intoa() keeps a buffer
 * of its own.
 */
#include "lib/libkern/text.h"
#include "abi/errno.h"
#include "kern/base/printf.h"
#include "lib/libkern/string.h"

bool optstr_get(const char *options, const char *key, char *value, std::size_t size)
{
    std::size_t key_length = strlen(key);

    for (;;) {
        options += strspn(options, " ");
        if (*options == '\0')
            return false;
        std::size_t length = strcspn(options, " ");
        // The equals sign must follow at once, so the key "b" does not find "bc=1". For "b=22" the
        // length 4 less 2 leaves the value's 2 characters.
        if (strncmp(options, key, key_length) == 0 && options[key_length] == '=') {
            length -= key_length + 1;
            if (length >= size)
                length = size - 1;
            memcpy(value, options + key_length + 1, length);
            value[length] = '\0';
            return true;
        }
        options += length;
    }
}

static bool is_filling(char c)
{
    return c == ' ' || c == '\0' || c == '\xff';
}

/* Returns the length of the escape. */
static std::size_t escape(char (&text)[5], unsigned char c, int flags)
{
    // A backslash, three digits and the NUL fill the 5 bytes: 0x1b becomes \033.
    if ((flags & VISX_OCTAL) && (c < 0x20 || c > 0x7f))
        return snprintf(text, sizeof(text), "\\%03o", c);
    text[0] = text[1] = static_cast<char>(c);
    // A backslash is doubled, to tell it from the start of an escape. No NUL is set here; the
    // caller goes by the length.
    return c == '\\' ? 2 : 1;
}

int strnvisx(char *to, std::size_t size, const char *from, std::size_t length, int flags)
{
    if (size == 0)
        return -1;
    if (flags & VISX_TRIM) {
        for (; length > 0 && is_filling(*from); length--)
            from++;
        while (length > 0 && is_filling(from[length - 1]))
            length--;
    }

    for (; length > 0; length--) {
        char text[5];
        std::size_t needed = escape(text, *from++, flags);
        // An escape that is longer than the space left is dropped whole.
        if (needed > size)
            break;
        memcpy(to, text, needed);
        to += needed;
        size -= needed;
    }
    bool whole = length == 0 && size > 0;
    // In a buffer filled to the last byte the NUL replaces that byte: "abc" with size 3 becomes
    // "ab", and the result is -1.
    to[size > 0 ? 0 : -1] = '\0';
    return whole ? 0 : -1;
}

void hexdump(void (*print)(const char *, ...), const char *title, const void *data,
             std::size_t length)
{
    // Each byte takes two digits and a space, and one more space parts the two halves: 3 * 16 + 1
    // = 49.
    constexpr int PER_LINE = 16, TEXT_COLUMN = 3 * PER_LINE + 1;
    auto *bytes = static_cast<const unsigned char *>(data);

    if (title)
        print("%s: %zu bytes @ %p\n", title, length, data);

    for (std::size_t start = 0; start < length; start += PER_LINE) {
        char line[TEXT_COLUMN + 2 + PER_LINE + 2];
        // The spaces keep the bar in its column when the last line is short.
        memset(line, ' ', sizeof(line));
        line[TEXT_COLUMN] = '|';
        char *text = line + TEXT_COLUMN + 2;
        for (std::size_t i = 0; i < PER_LINE && start + i < length; i++) {
            unsigned char c = bytes[start + i];
            char *hex = line + 3 * i + (i >= PER_LINE / 2);
            hex[0] = "0123456789abcdef"[c >> 4];
            hex[1] = "0123456789abcdef"[c & 15];
            *text++ = c >= 0x20 && c <= 0x7e ? static_cast<char>(c) : '.';
        }
        text[0] = '\n';
        text[1] = '\0';
        // Not as the format itself, since the dumped text may contain a percent sign.
        print("%s", line);
    }
}

char *intoa(std::uint32_t address)
{
    static constinit char text[17] = {};

    // The highest byte comes first: 0x7f000001 gives 127.0.0.1. The longest text has 15
    // characters.
    snprintf(text, sizeof(text), "%u.%u.%u.%u", unsigned(address >> 24),
             unsigned(address >> 16 & 255), unsigned(address >> 8 & 255), unsigned(address & 255));
    return text;
}

int copystr(const void *from, void *to, std::size_t maximum, std::size_t *copied)
{
    auto *source = static_cast<const char *>(from);
    auto *target = static_cast<char *>(to);
    std::size_t length = 0;
    bool ended = false;

    // The NUL is copied and counted as well. "abc" needs a maximum of 4; with 3 its letters are
    // copied without a NUL, `*copied` is 3 and the result is ENAMETOOLONG.
    while (length < maximum && !ended)
        ended = (*target++ = source[length++]) == '\0';
    if (copied)
        *copied = length;
    return ended ? 0 : ENAMETOOLONG;
}

const char *getfstypename(int type)
{
    // The type is the index, so the order of the names is fixed.
    static constexpr const char *names[] = {
        "unused", "swap",     "v6",       "v7",     "sysv",    "v71k",      "v8",
        "ffs",    "msdos",    "lfs",      "other",  "hpfs",    "cd9660",    "boot",
        "ados",   "hfs",      "filecore", "ext2fs", "ntfs",    "raidframe", "ccd",
        "jfs2",   "appleufs", "vinum",    "udf",    "sysvbfs", "efs",       "nilfs",
        "cgd",    "minixfs3", "vmkcore",  "vmfs",   "vmwresv", "zfs"};
    static_assert(sizeof(names) / sizeof(names[0]) == 34);
    return type >= 0 && type < 34 ? names[type] : "";
}
