#include "lib/libkern/humanize.h"
#include "kern/base/printf.h"
#include "lib/libkern/string.h"

int humanize_number(char *buffer, std::size_t size, std::uint64_t number, const char *suffix,
                    int divisor)
{
    if (!buffer || !suffix || size == 0)
        return -1;
    buffer[0] = '\0';

    /* Beside the digits: a space, the unit's letter, the suffix and the NUL. */
    std::size_t others = strlen(suffix) + 3;
    if (size < others + 1)
        return -1;

    std::uint64_t too_large = 1; /* the first number that has no room; 0: all have */
    for (std::size_t digits = size - others; digits > 0 && too_large <= number; digits--)
        if (__builtin_mul_overflow(too_large, 10, &too_large)) {
            too_large = 0;
            break;
        }

    const char *unit = divisor == 1024 ? " KMGTPE" : " kMGTPE";
    const char *space = "";
    while (too_large != 0 && number >= too_large && unit[1] != '\0') {
        number /= divisor;
        unit++;
        space = " ";
    }
    return snprintf(buffer, size, "%ju%s%c%s", std::uintmax_t(number), space, *unit, suffix);
}

int format_bytes(char *buffer, std::size_t size, std::uint64_t bytes)
{
    int length = humanize_number(buffer, size, bytes, "B", 1024);

    /* Plain bytes need no unit. */
    if (length > 2 && strcmp(buffer + length - 2, " B") == 0)
        buffer[length -= 2] = '\0';
    return length;
}
