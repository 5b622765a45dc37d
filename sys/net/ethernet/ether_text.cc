/* Ethernet addresses as text, and the check sequences that the filters of network cards use. */
#include "abi/errno.h"
#include "net/ethernet/ether_impl.h"
#include "net/interface/address/text.h"

static constexpr std::size_t text_size = 3 * ETHER_ADDR_LEN;

char *ether_snprintf(char *buffer, std::size_t length, const std::uint8_t *address)
{
    KASSERT(length >= 3 && length <= text_size);
    return lla_snprintf(buffer, length, address, length / 3);
}

char *ether_sprintf(const std::uint8_t *address)
{
    static constinit char buffer[text_size] = {};

    return ether_snprintf(buffer, sizeof(buffer), address);
}

/* -1: it is none. */
static int digit_value(char c)
{
    if (c >= '0' && c <= '9')
        return c - '0';
    const char lower = char(c | 0x20);
    return lower >= 'a' && lower <= 'f' ? lower - 'a' + 10 : -1;
}

static bool is_separator(char c)
{
    return c == ':' || c == '-' || c == '.';
}

int ether_aton_r(std::uint8_t *address, std::size_t length, const char *text)
{
    if (length < ETHER_ADDR_LEN)
        return ENOSPC;
    for (int i = 0; i < ETHER_ADDR_LEN; i++) {
        if (*text == '\0')
            return ENOBUFS;
        int value = digit_value(*text++);
        if (value < 0)
            return EINVAL;
        if (const int low = digit_value(*text); low >= 0) {
            value = value << 4 | low;
            text++;
        }
        address[i] = std::uint8_t(value);
        if (is_separator(*text))
            text++;
    }
    return *text == '\0' ? 0 : ENAMETOOLONG;
}

std::uint32_t ether_crc32_le(const std::uint8_t *bytes, std::size_t length)
{
    constexpr std::uint32_t polynomial = 0xedb88320;
    std::uint32_t crc = 0xffffffff;

    for (std::size_t i = 0; i < length; i++) {
        crc ^= bytes[i];
        for (int bit = 0; bit < 8; bit++)
            crc = crc >> 1 ^ (crc & 1 ? polynomial : 0);
    }
    return crc;
}

/* The same bits in the other order. */
std::uint32_t ether_crc32_be(const std::uint8_t *bytes, std::size_t length)
{
    std::uint32_t mirrored = 0;

    for (std::uint32_t crc = ether_crc32_le(bytes, length), bit = 0; bit < 32; bit++, crc >>= 1)
        mirrored = mirrored << 1 | (crc & 1);
    return mirrored;
}
