#include "net/interface/rss.h"
#include "abi/in.h"
#include "io/mbuf/mbuf.h"
#include "kern/entropy/cprng.h"
#include "lib/libkern/hex.h"
#include "lib/libkern/string.h"
#include "netinet/tcp/tcp.h"
#include "netinet/udp/udp.h"
#include <bit>

/* The one by which implementations are verified. */
static constexpr hex_bytes<RSS_KEYSIZE> rss_key = "6d5a56da255b0ec24167253d43a38fb0"
                                                  "d0ca2bcbae7b30b477cb2da38030f20c"
                                                  "6a42b73bbeac01fa";

void rss_getkey(std::uint8_t *key)
{
    memcpy(key, rss_key.bytes, RSS_KEYSIZE);
}

/*
 * 32 bits of the key move along with the data. Where a bit of the data is set, they go into the
 * result.
 */
class toeplitz
{
public:
    explicit toeplitz(std::span<const std::uint8_t> key) : key_(key)
    {
        for (unsigned i = 0; i < 4; i++)
            window_ = window_ << 8 | next_key_byte();
    }

    void add(std::span<const std::uint8_t> data)
    {
        for (std::uint8_t byte : data) {
            const unsigned coming = next_key_byte();
            for (int bit = 7; bit >= 0; bit--) {
                if (byte >> bit & 1)
                    result_ ^= window_;
                window_ = window_ << 1 | (coming >> bit & 1);
            }
        }
    }

    std::uint32_t result() const { return result_; }

private:
    unsigned next_key_byte() { return position_ < key_.size() ? key_[position_++] : 0; }

    std::span<const std::uint8_t> key_;
    std::size_t position_ = 0;
    std::uint32_t window_ = 0;
    std::uint32_t result_ = 0;
};

std::uint32_t toeplitz_vhash(std::span<const std::uint8_t> key,
                             std::initializer_list<std::span<const std::uint8_t>> data)
{
    toeplitz hash(key);
    for (std::span<const std::uint8_t> piece : data)
        hash.add(piece);
    return hash.result();
}

/* Where in a packet its addresses and ports are. */
struct flow_place {
    unsigned addresses;
    unsigned addresses_length;
    unsigned protocol;
    unsigned ports;
};

/* The length of the protocol's header, if its ports count; or 0. */
static unsigned header_with_ports(unsigned protocol, unsigned flags)
{
    if (protocol == IPPROTO_TCP && (flags & RSS_TOEPLITZ_TCP))
        return sizeof(tcp_header);
    if (protocol == IPPROTO_UDP && (flags & RSS_TOEPLITZ_UDP))
        return sizeof(udp_header);
    return 0;
}

/* A packet that ends before its ports do is hashed without them. */
static std::uint32_t hash_flow(const mbuf *m, const flow_place &at, unsigned flags)
{
    auto packet = mtod<const std::uint8_t>(m);
    const std::span addresses(packet + at.addresses, at.addresses_length);
    const unsigned header = header_with_ports(packet[at.protocol], flags);
    std::uint8_t ports[4];

    if (header == 0 || std::size_t(m->m_pkthdr.len) < at.ports + header)
        return toeplitz_vhash(rss_key.bytes, {addresses});
    m_copydata(m, at.ports, sizeof(ports), ports);
    return toeplitz_vhash(rss_key.bytes, {addresses, ports});
}

std::uint32_t rss_toeplitz_hash_from_mbuf_ipv4(const mbuf *m, unsigned flags)
{
    auto packet = mtod<const std::uint8_t>(m);
    KASSERT((m->m_flags & M_PKTHDR) && m->m_len >= 20 && packet[0] >> 4 == 4);

    const unsigned header = (packet[0] & 0xf) * 4;
    if (header < 20)
        return 0;
    return hash_flow(m, {.addresses = 12, .addresses_length = 8, .protocol = 9, .ports = header},
                     flags);
}

std::uint32_t rss_toeplitz_hash_from_mbuf_ipv6(const mbuf *m, unsigned flags)
{
    KASSERT((m->m_flags & M_PKTHDR) && m->m_len >= 40 && *mtod<const std::uint8_t>(m) >> 4 == 6);
    return hash_flow(m, {.addresses = 8, .addresses_length = 32, .protocol = 6, .ports = 40},
                     flags);
}

/*
 * The symmetric hash. Its key is 16 bits that repeat, so that the hash of a sum of addresses and
 * ports is the same whoever sends. It is a table of what each byte contributes.
 */
static constinit std::uint16_t stoeplitz_keyseed = 0x6d5a;
static constinit std::uint16_t stoeplitz_syskey_cache[256] = {};
constinit const std::uint16_t *const stoeplitz_cache = stoeplitz_syskey_cache;

void stoeplitz_cache_init(std::uint16_t *cache, std::uint16_t seed)
{
    for (unsigned byte = 0; byte < 256; byte++) {
        std::uint16_t sum = 0;
        for (unsigned bit = 0; bit < 8; bit++) {
            if (byte >> bit & 1)
                sum ^= std::rotl(seed, 7 - bit);
        }
        cache[byte] = sum;
    }
}

/* With an even number of bits, half of all results would never come out. */
void stoeplitz_init()
{
    std::uint16_t seed = cprng_strong32();
    if (std::popcount(seed) % 2 == 0)
        seed ^= 1;
    stoeplitz_keyseed = seed;
    stoeplitz_cache_init(stoeplitz_syskey_cache, seed);
}

void stoeplitz_to_key(void *key, std::size_t length)
{
    KASSERT(length % 2 == 0);
    auto bytes = static_cast<std::uint8_t *>(key);
    for (std::size_t i = 0; i < length; i++)
        bytes[i] = i % 2 ? stoeplitz_keyseed & 0xff : stoeplitz_keyseed >> 8;
}

static std::uint16_t stoeplitz_hash(const std::uint16_t *cache, std::uint32_t n)
{
    const std::uint16_t folded = n >> 16 ^ n;
    return cache[folded >> 8] ^ __builtin_bswap16(cache[folded & 0xff]);
}

std::uint16_t stoeplitz_hash_ip4(const std::uint16_t *cache, std::uint32_t foreign,
                                 std::uint32_t local)
{
    return stoeplitz_hash(cache, foreign ^ local);
}

std::uint16_t stoeplitz_hash_ip4port(const std::uint16_t *cache, std::uint32_t foreign,
                                     std::uint32_t local, std::uint16_t foreign_port,
                                     std::uint16_t local_port)
{
    return stoeplitz_hash(cache, foreign ^ local ^ foreign_port ^ local_port);
}
