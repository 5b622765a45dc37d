/*
 * Hashes of packets that spread connections over CPUs: the Toeplitz hash of receive-side scaling,
 * and a variant that is the same for both directions of a connection.
 */
#pragma once

#include <cstddef>
#include <cstdint>
#include <initializer_list>
#include <span>

struct mbuf;

inline constexpr std::size_t RSS_KEYSIZE = 40;

/* Whose ports count; otherwise only the addresses do. */
enum : unsigned {
    RSS_TOEPLITZ_TCP = 0x1,
    RSS_TOEPLITZ_UDP = 0x2,
};

extern "C" {
void rss_getkey(std::uint8_t *key); /* RSS_KEYSIZE bytes, for hardware that hashes */
/* Of packets whose header is in one piece. */
std::uint32_t rss_toeplitz_hash_from_mbuf_ipv4(const mbuf *, unsigned flags);
std::uint32_t rss_toeplitz_hash_from_mbuf_ipv6(const mbuf *, unsigned flags);

/* The symmetric one. Addresses and ports are as they stand in the packet. */
extern const std::uint16_t *const stoeplitz_cache;
void stoeplitz_init();
void stoeplitz_cache_init(std::uint16_t *cache, std::uint16_t seed); /* 256 entries */
void stoeplitz_to_key(void *key, std::size_t length);                /* for hardware */
std::uint16_t stoeplitz_hash_ip4(const std::uint16_t *cache, std::uint32_t foreign,
                                 std::uint32_t local);
std::uint16_t stoeplitz_hash_ip4port(const std::uint16_t *cache, std::uint32_t foreign,
                                     std::uint32_t local, std::uint16_t foreign_port,
                                     std::uint16_t local_port);
}

/* Of several strings of bytes, one behind the other. */
std::uint32_t toeplitz_vhash(std::span<const std::uint8_t> key,
                             std::initializer_list<std::span<const std::uint8_t>> data);
