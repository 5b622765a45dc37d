/* What hashes and ciphers cost, in cycles a byte; see the figures of `quarix-RI120-bench`. */
#include "crypto/aes/aes.h"
#include "crypto/blake2/blake2s.h"
#include "crypto/chacha/chacha.h"
#include "crypto/nist_hash_drbg/nist_hash_drbg.h"
#include "kern/base/printf.h"
#include "kern/test/ktest.h"
#include "lib/libkern/entpool/entpool.h"
#include "lib/libkern/string.h"
#include "libc/hash/sha1.h"
#include "libc/hash/sha2.h"
#include "libc/md/md5.h"
#include "machine/cpu_counter.h"

// Times hashes, random generators and AES modes over 4096 bytes each and prints cycles a byte.
// `measure` wraps the counter around any callable, and the tests pass it lambdas working on three
// shared static buffers. `message` is only read, serving as data and also as key and nonce. The
// figures are printed, not judged; the one result checked is that CBC decryption gives the message
// back.
static constexpr std::size_t LENGTH = 4096; /* a page, as swap encryption does it */
static std::uint8_t message[LENGTH], ciphertext[LENGTH], result[LENGTH];

template <class Function>
static void measure(const char *what, Function function)
{
    // Unsigned subtraction gives the right difference even if the 32-bit counter wraps once in
    // between. The cycles themselves must fit in 32 bits too.
    std::uint32_t start = cpu_counter32();
    function();
    std::uint32_t cycles = (cpu_counter32() - start) * CYCLES_PER_COUNT;
    // One decimal without floating point, cut off and not rounded: 10000 cycles give 10000 / 4096
    // = 2, remainder 1808, and 18080 / 4096 = 4, so "2.4".
    printf("%s: %u.%u cycles a byte\n", what, unsigned(cycles / LENGTH),
           unsigned(cycles % LENGTH * 10 / LENGTH));
}

// The three functions are template arguments, so the calls are direct and one body fits every
// context type.
template <auto init, auto update, auto final, class Context>
static void measure_digest(const char *what, Context *context)
{
    measure(what, [context] {
        init(context);
        update(context, message, LENGTH);
        final(result, context);
    });
}

KTEST(digests)
{
    // The digests run one after another and each begins with its own init, so their contexts can
    // share storage.
    union {
        md5_context md5;
        sha1_context sha1;
        sha256_context sha256;
        sha512_context sha512;
        // `struct` is needed because the function `blake2s` hides the type of that name.
        struct blake2s blake2s;
    } u;
    measure_digest<MD5Init, MD5Update, MD5Final>("MD5", &u.md5);
    measure_digest<SHA1Init, SHA1Update, SHA1Final>("SHA-1", &u.sha1);
    measure_digest<SHA256_Init, SHA256_Update, SHA256_Final>("SHA-256", &u.sha256);
    measure_digest<SHA512_Init, SHA512_Update, SHA512_Final>("SHA-512", &u.sha512);
    measure("BLAKE2s", [] { blake2s(result, 32, nullptr, 0, message, LENGTH); });
}

KTEST(random_bytes)
{
    // Being static, the pool can be used in the lambdas without a capture.
    static entpool pool;
    measure("entropy pool, in", [] { entpool_enter(&pool, message, LENGTH); });
    measure("entropy pool, out", [] { entpool_extract(&pool, result, LENGTH); });

    nist_hash_drbg drbg;
    // A fixed seed is enough for timing, but the state must be instantiated before it can
    // generate.
    nist_sha256_hash_drbg_instantiate(&drbg, "seed", 4, nullptr, 0, nullptr, 0);
    measure("Hash_DRBG",
            [&drbg] { nist_sha256_hash_drbg_generate(&drbg, result, LENGTH, nullptr, 0); });
    measure("ChaCha8", [] { chacha_stream(result, LENGTH, 0, message, message, 8); });
}

KTEST(aes_of_a_page)
{
    aes_enc_key enc;
    aes_dec_key dec;
    std::uint8_t chain[16] = {};
    std::uint32_t rounds = aes_setenckey256(&enc, message);
    aes_setdeckey256(&dec, message);

    measure("AES-256-CBC enc",
            [&] { aes_cbc_enc(&enc, message, ciphertext, LENGTH, chain, rounds); });
    std::uint8_t chains[2][16] = {};
    // Two halves of 2048 bytes together make `LENGTH`, so the division in `measure` still gives
    // cycles a byte. The decryption below overwrites them.
    std::uint8_t *const halves[] = {result, result + LENGTH / 2};
    measure("AES-256-CBC enc, two at once",
            [&] { aes_cbc_enc_two(&enc, halves, LENGTH / 2, chains, rounds); });
    // Decryption must start from the chaining value that encryption started from, or the first
    // block would not match in the comparison below.
    memset(chain, 0, sizeof(chain));
    measure("AES-256-CBC dec",
            [&] { aes_cbc_dec(&dec, ciphertext, result, LENGTH, chain, rounds); });
    KCHECK_EQ(memcmp(result, message, LENGTH), 0);
    measure("AES-256-XTS enc",
            [&] { aes_xts_enc(&enc, message, ciphertext, LENGTH, chain, rounds); });
}
