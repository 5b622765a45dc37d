#include "kern/test/ktest.h"
#include "lib/libkern/string.h"
#include "net/interface/address/text.h"
#include "net/interface/link_address.h"

/* The text in a buffer of that size, and its whole length. */
static bool shows(const link_address &parts, std::size_t size, const char *text, int length)
{
    sockaddr_dl sdl;
    char buffer[40];
    memset(buffer, '~', sizeof(buffer));
    if (!sockaddr_dl_init(&sdl, sizeof(sdl), parts))
        return false;
    return sdl_print(buffer, size, &sdl) == length &&
           strncmp(buffer, text, strlen(text) + 1) == 0 && buffer[size] == '~';
}

KTEST(link_level_addresses_as_text)
{
    static constexpr std::uint8_t address[] = {0x00, 0x1a, 0x2b};
    const link_address full = {1, 6, "eth0", 4, address, sizeof(address)};

    KCHECK(shows({3, 0, nullptr, 0, nullptr, 0}, 32, "link#3", 6));
    KCHECK(shows({1, 24, "lo0", 3, nullptr, 0}, 32, "[lo0/24#]:1", 11));
    KCHECK(shows(full, 32, "[eth0/6#00:1a:2b]:1", 19));
    KCHECK(shows(full, 18, "[eth0/6#00:1a:2b]", 19));
    KCHECK(shows(full, 9, "[eth0/6#", 19));
    KCHECK(shows(full, 4, "[et", 19));

    char buffer[9];
    KCHECK_EQ(lla_snprintf1(buffer, 9, address, 3), 8);
    KCHECK_EQ(strcmp(buffer, "00:1a:2b"), 0);
    KCHECK_EQ(lla_snprintf1(buffer, 4, address, 3), 8);
    KCHECK_EQ(strcmp(buffer, "00:"), 0);
}
