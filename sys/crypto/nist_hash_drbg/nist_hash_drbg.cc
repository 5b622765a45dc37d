/*
 * A random generator built on SHA-256. Its state is a secret number V, a value C derived from V,
 * and a count of requests. Instantiating and reseeding make a new V with `hash_df` and then C;
 * generating hashes successive values counted up from V and afterwards moves V on. A state must be
 * instantiated first, and no lock is taken here, so calls on the same state must not overlap.
 */
#include "crypto/nist_hash_drbg/nist_hash_drbg.h"

#include "kern/base/assert.h"
#include "lib/libkern/byteorder.h"
#include "lib/libkern/string.h"
#include "libc/hash/sha2.h"
#include <initializer_list>
#include <span>

using bytes = std::span<const std::uint8_t>;

static constexpr std::size_t SEED_LENGTH = sizeof(nist_hash_drbg::V);
static constexpr std::size_t HASH_LENGTH = 32;
static constexpr std::uint32_t RESEED_INTERVAL = 0x7fffffff;

/* What a hash is for stands before its input, as one byte. */
static constexpr std::uint8_t prefixes[] = {0, 1, 2, 3};

// A span owns nothing, so the byte it points to has to be static; a local one would be gone on
// return.
static constexpr bytes prefix(unsigned purpose)
{
    return {&prefixes[purpose], 1};
}

// A null pointer with length 0 becomes an empty piece, which is how optional inputs are left out.
static bytes input(const void *data, std::size_t length)
{
    return {static_cast<const std::uint8_t *>(data), length};
}

static void drbg_hash(std::uint8_t digest[HASH_LENGTH], std::initializer_list<bytes> pieces)
{
    sha256_context context;
    SHA256_Init(&context);
    for (bytes piece : pieces)
        SHA256_Update(&context, piece.data(), piece.size());
    SHA256_Final(digest, &context);
}

/* Stretch some input to the length of a seed. The result may be where an input is. */
static void hash_df(std::uint8_t result[SEED_LENGTH], std::initializer_list<bytes> pieces)
{
    // The seed length in bits as a big-endian 32-bit number: 55 bytes would be 440 bits, or 0, 0,
    // 1, 0xb8.
    constexpr std::uint8_t bits[] = {0, 0, SEED_LENGTH * 8 >> 8, SEED_LENGTH * 8 & 0xff};
    std::uint8_t blocks[2][HASH_LENGTH];

    // The count goes in as the first byte and makes the two hashes differ. Together they give 64
    // bytes, which `SEED_LENGTH` must not exceed.
    for (std::uint8_t count = 1; count <= 2; count++) {
        sha256_context context;
        SHA256_Init(&context);
        SHA256_Update(&context, &count, 1);
        SHA256_Update(&context, bits, sizeof(bits));
        for (bytes piece : pieces)
            SHA256_Update(&context, piece.data(), piece.size());
        SHA256_Final(blocks[count - 1], &context);
    }
    // Written only after both hashes are finished, because reseeding passes V as an input and as
    // the result.
    memcpy(result, blocks, SEED_LENGTH);
    explicit_memset(blocks, 0, sizeof(blocks));
}

/* To a big-endian number; what does not fit is lost. */
static void drbg_add(std::uint8_t (&number)[SEED_LENGTH], bytes addend)
{
    // Adds from the last byte upwards, with the addend aligned to the right. The carry runs on
    // after the addend is used up: adding 1 to a number ending in 00 ff gives 01 00. A byte sum is
    // at most 255 + 255 + 1, so the carry is 0 or 1.
    unsigned carry = 0;
    std::size_t left = addend.size();
    for (std::size_t i = SEED_LENGTH; i-- > 0;) {
        if (left > 0)
            carry += addend[--left];
        carry += number[i];
        number[i] = std::uint8_t(carry);
        carry >>= 8;
    }
}

static int drbg_start(nist_hash_drbg *d)
{
    // C depends on V, so V must be set before this is called.
    hash_df(d->C, {prefix(0), d->V});
    d->reseed_counter = 1;
    return 0;
}

int nist_sha256_hash_drbg_instantiate(nist_hash_drbg *d, const void *entropy,
                                      std::size_t entropylen, const void *nonce,
                                      std::size_t noncelen, const void *personalization,
                                      std::size_t personalizationlen)
{
    hash_df(d->V, {input(entropy, entropylen), input(nonce, noncelen),
                   input(personalization, personalizationlen)});
    return drbg_start(d);
}

int nist_sha256_hash_drbg_reseed(nist_hash_drbg *d, const void *entropy, std::size_t entropylen,
                                 const void *additional, std::size_t additionallen)
{
    // The old V is hashed in with the new entropy, so what it held is carried over and not simply
    // replaced.
    hash_df(d->V, {prefix(1), d->V, input(entropy, entropylen), input(additional, additionallen)});
    return drbg_start(d);
}

static void hashgen(const nist_hash_drbg *d, std::uint8_t *output, std::size_t length)
{
    static constexpr std::uint8_t one[] = {1};
    std::uint8_t data[SEED_LENGTH], block[HASH_LENGTH];

    // Counts on a copy, since the caller still needs the unchanged V for its update. A request of
    // 70 bytes takes two whole hashes and 6 bytes of a third.
    memcpy(data, d->V, sizeof(data));
    for (; length >= HASH_LENGTH; output += HASH_LENGTH, length -= HASH_LENGTH) {
        drbg_hash(output, {data});
        drbg_add(data, one);
    }
    if (length > 0) {
        drbg_hash(block, {data});
        memcpy(output, block, length);
        explicit_memset(block, 0, sizeof(block));
    }
    explicit_memset(data, 0, sizeof(data));
}

int nist_sha256_hash_drbg_generate(nist_hash_drbg *d, void *output, std::size_t outputlen,
                                   const void *additional, std::size_t additionallen)
{
    KASSERT(outputlen <= NIST_HASH_DRBG_MAX_REQUEST_BYTES);
    // Checked before anything is touched: on a return of 1 the output and the state are as they
    // were, and the caller must reseed.
    if (d->reseed_counter > RESEED_INTERVAL)
        return 1;

    std::uint8_t digest[HASH_LENGTH];
    if (additionallen > 0) {
        drbg_hash(digest, {prefix(2), d->V, input(additional, additionallen)});
        drbg_add(d->V, digest);
    }

    hashgen(d, static_cast<std::uint8_t *>(output), outputlen);

    // Takes the count before it is raised, so the first request after seeding adds 1. Big-endian
    // bytes are what `drbg_add` expects.
    be32 counter = d->reseed_counter++;
    // Hashed before the additions change V. Since the hash cannot be undone, a later state does
    // not reveal the V behind earlier output.
    drbg_hash(digest, {prefix(3), d->V});
    drbg_add(d->V, digest);
    drbg_add(d->V, d->C);
    drbg_add(d->V, input(&counter, sizeof(counter)));
    explicit_memset(digest, 0, sizeof(digest));
    return 0;
}

int nist_sha256_hash_drbg_destroy(nist_hash_drbg *d)
{
    explicit_memset(d, 0, sizeof(*d));
    // Above `RESEED_INTERVAL`, so generating from a destroyed state returns 1 instead of hashing
    // the cleared V.
    d->reseed_counter = 0xffffffff;
    return 0;
}
