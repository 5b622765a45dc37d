/*
 * The published vectors: ChaCha with 12 rounds from the ChaCha test vectors, HChaCha and XChaCha
 * from the XChaCha specification.
 */
#include "crypto/chacha/chacha.h"
#include "kern/alloc/kmem.h"
#include "kern/base/printf.h"
#include "lib/libkern/hex.h"
#include "lib/libkern/string.h"
#include "lib/libkern/text.h"

// Runs one implementation against fixed vectors for the core, HChaCha and the XChaCha stream. It
// calls the function pointers of the struct it is given, not the public functions, so an
// implementation can be tested before it is selected. `chacha_check` does the comparing and dumps
// the computed bytes on a mismatch. Results are 0 or -1 and are joined with `|`: as -1 has all
// bits set, one failure lasts to the end while the other tests still run.
static int chacha_check(const char *title, const std::uint8_t *got, const std::uint8_t *expected,
                        std::size_t length)
{
    if (memcmp(got, expected, length) == 0)
        return 0;
    hexdump(printf, title, got, length);
    return -1;
}

static int core_selftest(const chacha_impl *impl)
{
    // Being `constexpr`, the table has its hex strings turned into bytes during compilation.
    static constexpr struct {
        const char *title;
        hex_bytes<16> input;
        hex_bytes<32> key;
        hex_bytes<64> output;
    } vectors[] = {
        {"chacha core 1", "00000000000000000000000000000000",
         "0000000000000000000000000000000000000000000000000000000000000000",
         "9bf49a6a0755f953811fce125f2683d50429c3bb49e074147e0089a52eae155f0564f879d27ae3c02ce82834"
         "acfa8c793a629f2ca0de6919610be82f411326be"},
        {"chacha core 2", "00000000000000001ada31d5cf688221",
         "c46ec1b18ce8a878725a37e780dfb7351f68ed2e194c79fbc6aebee1a667975d",
         "1482072784bc6d06b4e73bdc118bc0103c7976786ca918e06986aa251f7e9cc1b2749a0a16ee83b4242d2e99"
         "b08d7c20092b80bc466c87283b61b1b39d0ffbab"},
    };
    std::uint8_t output[64];
    int result = 0;

    for (const auto &v : vectors) {
        // The outputs in the table belong to 12 rounds; another count would fail with a correct
        // implementation.
        impl->ci_chacha_core(output, v.input, v.key, chacha_const32, 12);
        result |= chacha_check(v.title, output, v.output, sizeof(output));
    }
    return result;
}

static int hchacha_selftest(const chacha_impl *impl)
{
    static constexpr hex_bytes<32> key =
        "000102030405060708090a0b0c0d0e0f101112131415161718191a1b1c1d1e1f";
    static constexpr hex_bytes<16> input = "000000090000004a0000000031415927";
    static constexpr hex_bytes<32> expected =
        "82413b4227b27bfed30e42508a877d73a0f9e4d58a74a853c12ec41326d3ecdc";
    std::uint8_t output[32];

    // This vector is for 20 rounds, unlike those of the core above.
    impl->ci_hchacha(output, input, key, chacha_const32, 20);
    return chacha_check("hchacha", output, expected, sizeof(output));
}

/* Twice, so that there is enough for implementations that work on many blocks at once. */
#define DHOLE                                                                                      \
    "The dhole (pronounced \"dole\") is also known as the Asiatic wild dog, red dog, and "         \
    "whistling dog. It is about the size of a German shepherd but looks more like a "              \
    "long-legged fox. This highly elusive and skilled jumper is classified with wolves, "          \
    "coyotes, jackals, and foxes in the taxonomic family Canidae."
// The text has 304 bytes, and written twice 608: nine blocks of 64 and a remainder of 32.
static constexpr char plaintext[] = DHOLE DHOLE;
static constexpr std::size_t LENGTH = 608;
// The extra byte is the zero ending the literal. If the text is edited without `LENGTH`, the build
// stops here instead of the test reading the wrong number of bytes.
static_assert(sizeof(plaintext) == LENGTH + 1);

static constexpr hex_bytes<LENGTH> ciphertext =
    "4559abba4e48c16102e8bb2c05e6947f50a786de162f9b0b7e592a9b53d0d4e98d8d6410d540a1a6375b26d8"
    "0dace4fab52384c731acbf16a5923c0c48d3575d4d0d2c673b666faa731061277701093a6bf7a158a8864292"
    "a41c48e3a9b4c0daece0f8d98d0d7e05b37a307bbb66333164ec9e1b24ea0d6c3ffddcec4f68e7443056193a"
    "03c810e11344ca06d8ed8a2bfb1e8d48cfa6bc0eb4e2464b748142407c9f431aee769960e15ba8b96890466e"
    "f2457599852385c661f752ce20f9da0c09ab6b19df74e76a95967446f8d0fd415e7bee2a12a114c20eb5292a"
    "e7a349ae577820d5520a1f3fb62a17ce6a7e68fa7c79111d8860920bc048ef43fe84486ccb87c25f0ae045f0"
    "cce1e7989a9aa220a28bdd4827e751a24a6d5c62d790a66393b93111c1a55dd7421a10184974c7c508382d64"
    "358d21772eb973a88fb62bf8cefab4ca6f0c26bb7fd66db2a0beb05a1a6e39cbd5daf2fc0b74313d2ecd5f94"
    "c29f30db115e41538c6d30ba97a0c5077078025ac169708f2285cb98bc6a51fbc6a7c33d76e4939a21e2c612"
    "e13accfb6fa657c0098c6ff38d83211b71a9c1938835fc181f94a2573a4ed0c0bc92a79c528a829d44757ba0"
    "cf3d2dbff96f715638b0635e55cd2812c5ea52f4dcf7dc3dd89609e82acc001688778210ed7dd88bf5d3e1fc"
    "4966368d55d233b86dffe3d355800ed89532325583e7586fecc38cf85216dc0d2902e52735c2bbe2e23bf519"
    "cd4483e82155d01015688e46a32fa57ca82cc68f14cdb379923271acd9af9c4d0088d142d523fae67f38a256"
    "99be6fcfe0aa44118ac83a99486d330e94f2b987ed4f6a9c33936de49276abface5b1714";

static int xchacha_stream_selftest(const chacha_impl *impl)
{
    static constexpr hex_bytes<32> key =
        "808182838485868788898a8b8c8d8e8f909192939495969798999a9b9c9d9e9f";
    static constexpr hex_bytes<24> nonce = "404142434445464748494a4b4c4d4e4f5051525354555658";
    // Chosen lengths leave different remainders: 608 is nine blocks and 32 bytes, 607 nine and 31,
    // 543 eight and 31, 511 seven and 63, and 63 less than one block. One ciphertext serves for
    // all, because a byte of a stream cipher's output does not depend on how many follow it.
    static constexpr std::size_t lengths[] = {LENGTH, 607, 543, 511, 63};
    auto *input = reinterpret_cast<const std::uint8_t *>(plaintext);
    auto *output = kmem_alloc_array<std::uint8_t>(LENGTH);
    int result = 0;

    for (std::size_t length : lengths) {
        // This function gives the bare key stream, so the plaintext is XORed in here to reach the
        // same ciphertext as the function that does both.
        impl->ci_xchacha_stream(output, length, 0, nonce, key, 20);
        for (std::size_t i = 0; i < length; i++)
            output[i] ^= input[i];
        if (chacha_check("xchacha_stream", output, ciphertext, length)) {
            // `chacha_check` has dumped only the computed bytes; this puts the wanted ones beside
            // them.
            hexdump(printf, "expected", ciphertext, length);
            result = -1;
        }
        impl->ci_xchacha_stream_xor(output, input, length, 0, nonce, key, 20);
        result |= chacha_check("xchacha_stream_xor", output, ciphertext, length);
    }
    // The count must be the one given at allocation, since kmem does not keep it.
    kmem_free_array(output, LENGTH);
    return result;
}

int chacha_selftest(const chacha_impl *impl)
{
    // With `|` and not `||`, all three run whatever the others return. C++ leaves their order
    // open, which does not matter because they share only constants.
    return core_selftest(impl) | hchacha_selftest(impl) | xchacha_stream_selftest(impl);
}
