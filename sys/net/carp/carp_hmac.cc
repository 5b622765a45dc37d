/*
 * By what the members of a virtual host know each other: HMAC-SHA1, RFC 2104, with the pass phrase
 * as its key, over what they must agree on: the protocol, the number and all addresses.
 */
#include "kern/alloc/kmem.h"
#include "net/carp/carp_impl.h"
#include "net/carp/carp_packet.h"
#include "netinet/ip/in.h"

static constexpr std::uint8_t inner_pad = 0x36, outer_pad = 0x5c;

static void add_byte(sha1_context *context, unsigned byte)
{
    const auto value = std::uint8_t(byte);
    SHA1Update(context, &value, 1);
}

/* The smallest address of the virtual host above `last`; or 0.0.0.0. */
static in_addr next_address(const carp_softc *sc, in_addr last)
{
    in_addr next = {INADDR_BROADCAST};

    in_find_ia_on(sc, [&](const in_ifaddr &ia) {
        const in_addr addr = ia.ia_local.sin_addr;
        if (addr.s_addr > last.s_addr && addr.s_addr < next.s_addr)
            next = addr;
        return false;
    });
    return next.s_addr == INADDR_BROADCAST ? zeroin_addr : next;
}

/* Everything that stays the same from message to message is hashed once. */
void carp_identity_changed(carp_softc *sc)
{
    be32 words[5];
    sha1_context early;

    for (std::size_t i = 0; i < sizeof(sc->sc_pad); i++)
        sc->sc_pad[i] = inner_pad ^ (i < CARP_KEY_LEN ? sc->sc_key[i] : 0);
    SHA1Init(&sc->sc_sha1);
    SHA1Update(&sc->sc_sha1, sc->sc_pad, sizeof(sc->sc_pad));
    add_byte(&sc->sc_sha1, CARP_VERSION);
    add_byte(&sc->sc_sha1, CARP_ADVERTISEMENT);
    early = sc->sc_sha1;
    SHA1Final(reinterpret_cast<std::uint8_t *>(words), &early);
    sc->sc_hashkey[0] = words[0] ^ words[1];
    sc->sc_hashkey[1] = words[2] ^ words[3];

    add_byte(&sc->sc_sha1, unsigned(sc->sc_vhid));
    sc->sc_naddrs = 0;
    for (in_addr a = next_address(sc, zeroin_addr); a != zeroin_addr; a = next_address(sc, a)) {
        SHA1Update(&sc->sc_sha1, reinterpret_cast<const std::uint8_t *>(&a), sizeof(a));
        sc->sc_naddrs++;
    }
    for (std::uint8_t &byte : sc->sc_pad)
        byte ^= inner_pad ^ outer_pad;
}

void carp_hmac_generate(const carp_softc *sc, std::uint64_t counter, std::uint8_t digest[20])
{
    sha1_context context = sc->sc_sha1;
    const be64 bytes = counter;

    SHA1Update(&context, reinterpret_cast<const std::uint8_t *>(&bytes), sizeof(bytes));
    SHA1Final(digest, &context);
    SHA1Init(&context);
    SHA1Update(&context, sc->sc_pad, sizeof(sc->sc_pad));
    SHA1Update(&context, digest, 20);
    SHA1Final(digest, &context);
}
