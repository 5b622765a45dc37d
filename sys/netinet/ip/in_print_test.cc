/*
 * Runs tables of addresses through the printing functions and compares both the text and the
 * returned length. One row of the IPv6 table serves again to show what a buffer that is too small
 * gets. Socket addresses are written as raw bytes and printed through a function pointer, so that
 * one loop covers three kinds of them.
 */
#include "kern/base/printf.h"
#include "kern/test/ktest.h"
#include "lib/libkern/string.h"
#include "netinet/ip/in.h"

struct address_text {
    be16 group[8];
    const char *text;
};

static constexpr address_text ipv6_texts[] = {
    {{0, 0, 0, 0, 0, 0, 0, 0}, "::"},
    {{0, 0, 0, 0, 0, 0, 0, 1}, "::1"},
    {{1, 0, 0, 0, 0, 0, 0, 0}, "1::"},
    {{1, 0, 2, 3, 4, 5, 6, 7}, "1:0:2:3:4:5:6:7"},
    {{0x2001, 0xdb8, 0, 0, 0, 0xff00, 0x42, 0x8329}, "2001:db8::ff00:42:8329"},
    {{0, 1, 0, 0, 2, 0, 0, 0}, "0:1::2:0:0:0"}, /* the first gap, not the longest */
    {{1, 2, 3, 4, 5, 6, 7, 0}, "1:2:3:4:5:6:7:0"},
    {{1, 2, 3, 4, 5, 6, 0, 0}, "1:2:3:4:5:6::"},
    {{0, 0, 1, 0, 0, 0, 0, 0}, "::1:0:0:0:0:0"},
    {{1, 0xa0, 0xb00, 0xc000, 0xd, 0xe0, 0xf00, 0x1234}, "1:a0:b00:c000:d:e0:f00:1234"},
    {{0, 0, 0, 0, 0, 0xffff, 0x0a01, 0x02ff}, "::ffff:10.1.2.255"},
    {{0, 0, 0, 0, 0, 0xfffe, 0x0a01, 0x02ff}, "::fffe:a01:2ff"},
};

KTEST(ipv6_addresses_as_text)
{
    for (const address_text &wanted : ipv6_texts) {
        char text[46];
        KCHECK_EQ(in6_print(text, sizeof(text), wanted.group), strlen(wanted.text));
        if (strcmp(text, wanted.text) != 0)
            printf("%s, wanted: %s\n", text, wanted.text);
        KCHECK(strcmp(text, wanted.text) == 0);
    }
}

KTEST(an_address_is_cut_to_the_buffer)
{
    char text[8] = "xxxxxxx";

    // Five bytes hold four characters and the closing zero, yet the result is 22, the length of
    // the whole text, which tells a caller that some was cut off.
    KCHECK_EQ(in6_print(text, 5, ipv6_texts[4].group), 22);
    KCHECK(strcmp(text, "2001") == 0 && text[5] == 'x');
    KCHECK_EQ(in6_print(text, 1, ipv6_texts[4].group), 22);
    // Just the closing zero fits now; the '0' behind it is left from the "2001" of the call
    // before.
    KCHECK(text[0] == '\0' && text[1] == '0');
}

KTEST(socket_addresses_show_their_port)
{
    struct {
        int (*print)(char *, std::size_t, const void *);
        // As in memory: length, family, port, address. A port of 0 does not show in the text.
        std::uint8_t bytes[28];
        const char *text;
    } cases[] = {
        {sin_print, {16, 2, 0, 0, 10, 0, 0, 1}, "10.0.0.1"},
        {sin_print, {16, 2, 0, 80, 255, 255, 255, 255}, "255.255.255.255:80"},
        {sin6_print,
         {28, 24, 0, 22, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 1},
         "[::1]:22"},
        {sat_print, {16, 16, 0, 0, 0, 1, 2}, "1.2"},
        {sat_print, {16, 16, 3, 0, 255, 255, 255}, "65535.255:3"},
    };

    for (auto &wanted : cases) {
        char text[64];
        KCHECK_EQ(wanted.print(text, sizeof(text), wanted.bytes), strlen(wanted.text));
        KCHECK(strcmp(text, wanted.text) == 0);
    }
}
