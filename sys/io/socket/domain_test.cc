/* Protocols are found by what programs ask for, and addresses compared and shown by family. */
#include "abi/if_dl.h"
#include "abi/in.h"
#include "abi/un.h"
#include "io/mbuf/mbuf.h"
#include "io/socket/domain.h"
#include "kern/test/ktest.h"
#include "lib/libkern/string.h"

KTEST(protocols_are_found_by_number_or_type)
{
    // The raw cases show both outcomes of the search: ICMP has an entry of its own, while 99 falls
    // back to the one with protocol 0. The same 99 with SOCK_DGRAM finds nothing, as only raw
    // sockets have a fallback.
    static constexpr struct {
        int family, protocol, type;
        int found; /* its number, or -1 */
    } cases[] = {
        {AF_INET, IPPROTO_UDP, SOCK_DGRAM, IPPROTO_UDP},
        {AF_INET, IPPROTO_ICMP, SOCK_RAW, IPPROTO_ICMP},
        {AF_INET, 99, SOCK_RAW, 0}, /* for all that have no entry */
        {AF_INET, 99, SOCK_DGRAM, -1},
        {AF_INET, IPPROTO_UDP, SOCK_STREAM, -1},
        {AF_UNSPEC, 0, SOCK_DGRAM, -1},
        {AF_MAX + 5, 0, SOCK_DGRAM, -1},
    };
    for (const auto &c : cases) {
        const protosw *pr = pffindproto(c.family, c.protocol, c.type);
        KCHECK_EQ(pr ? pr->pr_protocol : -1, c.found);
    }
    KCHECK(pffindtype(AF_INET, 0) == nullptr); /* that entry is not for sockets */
    KCHECK_EQ(pffindtype(AF_LOCAL, SOCK_SEQPACKET)->pr_type, SOCK_SEQPACKET);
}

// Two buffers take turns, so two results can be used in one expression, but a third call
// overwrites the first. The length covers the two bytes before the path: "same" with 4 gives 6. A
// terminator is counted only if the caller includes it.
static const sockaddr *local(const char *path, int length)
{
    static sockaddr_un names[2];
    static int turn = 0;
    sockaddr_un &name = names[turn ^= 1];
    name = {.sun_len = std::uint8_t(2 + length), .sun_family = AF_LOCAL};
    memcpy(name.sun_path, path, length);
    return reinterpret_cast<const sockaddr *>(&name);
}

KTEST(addresses_are_compared_as_their_family_wants)
{
    sockaddr_in a = {.sin_len = 16, .sin_family = AF_INET, .sin_port = 1}, b = a;
    const auto sa = reinterpret_cast<const sockaddr *>(&a);
    const auto sb = reinterpret_cast<const sockaddr *>(&b);
    b.sin_port = 2;
    KCHECK_EQ(sockaddr_cmp(sa, sb), 0); /* the host alone */
    // Any value but 0 will do: it is above the address in `a` in either byte order.
    b.sin_addr.s_addr = 1;
    KCHECK(sockaddr_cmp(sa, sb) < 0 && sockaddr_cmp(sb, sa) > 0);
    KCHECK(sockaddr_cmp(sa, local("x", 1)) > 0);

    KCHECK_EQ(sockaddr_cmp(local("same", 4), local("same", 4)), 0);
    // The lengths are 6 and 7. The extra zero byte makes a different address, and the shorter one
    // comes first.
    KCHECK(sockaddr_cmp(local("same", 4), local("same\0", 5)) < 0);
}

KTEST(addresses_are_shown_with_their_family)
{
    // Two of these come from local(), which is as many as it can keep at once.
    const struct {
        const sockaddr *address;
        const char *text;
    } cases[] = {
        {nullptr, "(null)"},
        {local("", 0), "unix: "},
        {local("/tmp/x\0", 7), "unix: /tmp/x"},
    };
    for (const auto &c : cases) {
        char text[40];
        sockaddr_format(c.address, text, sizeof(text));
        KCHECK(strcmp(text, c.text) == 0);
    }
    sockaddr unknown = {.sa_len = 2, .sa_family = 77};
    char text[20];
    // The result is the length of the whole text, "(unknown socket family 77)", though only 19
    // characters and the terminator fit in the buffer.
    KCHECK_EQ(sockaddr_format(&unknown, text, sizeof(text)), 26);
    KCHECK(strcmp(text, "(unknown socket fam") == 0);
}
