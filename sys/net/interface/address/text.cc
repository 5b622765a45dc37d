/*
 * Writes link-level addresses as text, in layers: sdl_print() puts brackets and the index around
 * dl_print(), which puts name and type before the bytes from lla_snprintf1(). Each layer returns
 * the full length even if the text was cut, and the next piece is placed by it.
 */
#include "net/interface/address/text.h"
#include "kern/base/printf.h"
#include "net/interface/link_address.h"

/* Each byte with a colon behind it; the last character that has room becomes the NUL. */
int lla_snprintf1(char *buffer, std::size_t size, const void *address, std::size_t length)
{
    static constexpr char digits[] = "0123456789abcdef";
    auto bytes = static_cast<const std::uint8_t *>(address);
    // Nothing is written here, not even a NUL, so dl_print() keeps the end that snprintf() made.
    if (length == 0)
        return 0;

    std::size_t used = 0;
    auto put = [&](char c) {
        if (used < size)
            buffer[used++] = c;
    };
    for (std::size_t i = 0; i < length && used < size; i++) {
        put(digits[bytes[i] >> 4]);
        put(digits[bytes[i] & 0xf]);
        put(':');
    }
    if (used > 0)
        buffer[used - 1] = '\0';
    // Two digits for each byte and a colon between them: 2 bytes give 5, whatever the size of the
    // buffer.
    return 3 * length - 1;
}

char *lla_snprintf(char *buffer, std::size_t size, const void *address, std::size_t length)
{
    lla_snprintf1(buffer, size, address, length);
    return buffer;
}

/* What is left of a buffer behind a text of that length. */
static std::size_t space_left(std::size_t size, int used)
{
    // A text longer than the buffer leaves 0, where a plain subtraction would wrap around.
    return std::size_t(used) < size ? size - used : 0;
}

int dl_print(char *buffer, std::size_t size, const sockaddr_dl *sdl)
{
    const int head =
        snprintf(buffer, size, "%.*s/%hhu#", sdl->sdl_nlen, sdl->sdl_data, sdl->sdl_type);
    if (head < 0)
        return -1;
    return head + lla_snprintf1(buffer + head, space_left(size, head), CLLADDR(sdl), sdl->sdl_alen);
}

int sdl_print(char *buffer, std::size_t size, const void *address)
{
    auto sdl = static_cast<const sockaddr_dl *>(address);
    if (sdl->sdl_nlen == 0 && sdl->sdl_alen == 0 && sdl->sdl_slen == 0)
        return snprintf(buffer, size, "link#%hu", sdl->sdl_index);

    if (size > 0)
        buffer[0] = '[';
    const int inner = dl_print(buffer + 1, space_left(size, 1), sdl);
    if (inner < 0)
        return -1;
    const int used = 1 + inner;
    // For [lo0/24#]:1 the inner text has 7 characters, so used is 8, and the tail of 3 makes 11.
    const int tail = snprintf(buffer + used, space_left(size, used), "]:%hu", sdl->sdl_index);
    return tail < 0 ? -1 : used + tail;
}
