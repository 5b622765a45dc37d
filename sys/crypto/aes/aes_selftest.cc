/* Every mode of an implementation of AES against known answers. */
#include "crypto/aes/aes.h"
#include "kern/alloc/kmem.h"
#include "kern/base/printf.h"
#include "lib/libkern/hex.h"
#include "lib/libkern/string.h"
#include "lib/libkern/text.h"
#include <cstdarg>

// Nine blocks, so code that works on pairs of blocks also has to handle a single one left over.
static constexpr std::size_t LENGTH = 144; /* of messages: an odd number of blocks */
static constexpr std::uint8_t GUARD = 0x1a;

/* The keys are the bytes 0, 1, 2, ... */
static constexpr struct {
    unsigned bits;
    hex_bytes<16> zeros; /* a block of them, encrypted */
    // Ciphertext of the bytes 0x80, 0x81, ..., which wrap after 0xff and end at 0x0f, under
    // cbc_iv.
    hex_bytes<LENGTH> cbc;
} vectors[] = {
    {128, "c6a13b37878f5b826f4f8162a1c8d879",
     "4cd8ba79a9f1e320aa59c44334601a71732bef702c0d473e0a4d6f60d2dea89e4d22103b04eb1c55"
     "e3b49f0c64fb5be0059abf3c3a4e922c2735ab21b72d08784612de7cc4a1999fa18d96bd73d6a80e"
     "837fb923a972f23581968dd461f0a83ee1c8291797db4f4610e1bde5e2dfcca9ffd2ea649745f1ff"
     "d6aa268fb9ba6fb3d0bf0c7a9d845163ff84963ad81bde27"},
    {192, "916251821c73a522c396d62738019607",
     "def1a6d511f3c8a598bbc8984f45df98825d67edc1869f681b0ed6598b8db487fe313bbf0d46b458"
     "67ec7b9207dd8d73cb3edc33a27aa48e5404eba3bdde94fa1aeeb549bffa3d84fe7a072bef8a2c1d"
     "6b7b9afb61f1d55346de03878ecc6a93bcbecb413773221e7e0647c17ac7b7e5e9f636051d61d239"
     "1b3486bc30d230f5cc24ca5ea51aeb4f8e858543185c7b48"},
    {256, "f29000b62a499fd0a9f39a6add2e7780",
     "5b3126421a3eb99c6b26b7605efa33b3d8cee0edc2da8f7a7ad7d3b6ab219b86028e76bdd0ca9a8f"
     "7ff9459ca53f47ead52deb91a882a1a8ec224026b7d2d1a7d5766389b94593fcdef4d63fcb2302a0"
     "bece5d6cfa0a6b2abee988a2e3bbe5583899eae74dc089f5820542b715b8bc6d642063e82dfafe51"
     "1b462313e2d0491705abdb0077de0c737ed46077f49f03f4"},
};

static constexpr hex_bytes<16> cbc_iv = "f0f1f2f3f4f5f6f7f8f9fafbfcfdfeff";

/* Vectors 4 and 10 of IEEE 1619. */
static constexpr struct {
    unsigned bits;
    // Becomes byte 0 of the tweak block, whose other bytes are zero.
    std::uint8_t sector;
    // A 128-bit key fills only the first 16 bytes, and set_keys is told by bits how much to use.
    hex_bytes<32> key, tweak_key;
    hex_bytes<LENGTH> ciphertext;
} xts_vectors[] = {
    {128, 0x0, "27182818284590452353602874713526", "31415926535897932384626433832795",
     "27a7479befa1d476489f308cd4cfa6e2a96e4bbe3208ff25287dd3819616e89cc78cf7f5e543445f"
     "8333d8fa7f56000005279fa5d8b5e4ad40e736ddb4d35412328063fd2aab53e5ea1e0a9f332500a5"
     "df9487d07a5c92cc512c8866c7e860ce93fdf166a24912b422976146ae20ce846bb7dc9ba94a767a"
     "aef20c0d61ad02655ea92dc4c4e41a8952c651d33174be51"},
    {256, 0xff, "2718281828459045235360287471352662497757247093699959574966967627",
     "3141592653589793238462643383279502884197169399375105820974944592",
     "1c3b3a102f770386e4836c99e370cf9bea00803f5e482357a4ae12d414a3e63b5d31e276f8fe4a8d"
     "66b317f9ac683f44680a86ac35adfc3345befecb4bb188fd5776926c49a3095eb108fd1098baec70"
     "aaa66999a72a82f27d848b21d4a741b0c5cd4d5fff9dac89aeba122961d03a757123e9870f8acf10"
     "00020887891429ca2a3e7a7d7df7b10355165c8b9a6d0a7d"},
};

/* CBC-MAC and CCM on the bytes 8, 9, 10, ...: after the first block and after three. */
static constexpr hex_bytes<16> ccm_key = "c0c1c2c3c4c5c6c7c8c9cacbcccdcecf";
// The MAC starts from a zero block and has no length or nonce mixed in.
static constexpr hex_bytes<16> cbcmac[2] = {"6f0d35fdbd2148df1a44feb21db171e9",
                                            "2becfa0364a6b10bc88485d553a8657d"};
// Two blocks side by side: the MAC so far, here zero, then the counter block, which is a flag
// byte, 13 bytes of nonce and a two-byte big-endian counter at 0.
static constexpr hex_bytes<32> ccm_start = "00000000000000000000000000000000"
                                           "01a0a1a2a3a4a5a6a7a8a9aaabac0000";
// The MAC halves equal cbcmac, since CCM authenticates the plaintext and starts here from the same
// zero block. The counter has gone up by one for each block: 1, then 3.
static constexpr hex_bytes<32> ccm_authctr[2] = {
    "6f0d35fdbd2148df1a44feb21db171e9"
    "01a0a1a2a3a4a5a6a7a8a9aaabac0001",
    "2becfa0364a6b10bc88485d553a8657d"
    "01a0a1a2a3a4a5a6a7a8a9aaabac0003",
};
static constexpr hex_bytes<48> ccm_ciphertext =
    "c01096efeb2c3685e4023b176def982878aa401868177e0f9107d5ceaf9d8790e5aa96183881a21c"
    "20f4ffc232b36886";

/* What the tests work on: too much for a stack. The output has a guard at each end. */
struct aes_trial {
    const aes_impl *impl;
    bool failed;
    // Belongs to the keys now in enc and dec; set_keys changes all three together.
    std::uint32_t rounds;
    aes_enc_key enc;
    aes_dec_key dec;
    std::uint8_t in[LENGTH];
    // Byte arrays need no padding, so the guards touch the output and a write one byte too far in
    // either direction changes one of them.
    std::uint8_t before, out[LENGTH], after;
};

// Only records the failure and returns, so the remaining checks still run and one run can report
// several mismatches.
static void fail_aes(aes_trial *t, const char *what)
{
    printf("%s %s: self-test failed\n", t->impl->ai_name, what);
    t->failed = true;
}

// Parameters are counted from one: format is the fifth and its arguments begin at the sixth. The
// attribute needs this separate declaration because GCC does not accept it after the parameters of
// a definition.
static void expect(aes_trial *t, const std::uint8_t *got, const std::uint8_t *expected,
                   std::size_t length, const char *format, ...) PRINTF_LIKE(5, 6);
static void expect(aes_trial *t, const std::uint8_t *got, const std::uint8_t *expected,
                   std::size_t length, const char *format, ...)
{
    if (memcmp(got, expected, length) == 0)
        return;

    // The text is built only after a mismatch. vsnprintf cuts off what does not fit, but the
    // longest labels used here, such as "AES-128 CCM encrypt auth/ctr (16)", have 33 characters.
    char what[48];
    va_list arguments;
    va_start(arguments, format);
    vsnprintf(what, sizeof(what), format, arguments);
    va_end(arguments);
    fail_aes(t, what);
    hexdump(printf, "was", got, length);
    hexdump(printf, "expected", expected, length);
}

// Called once at the end of a mode's test, so it tells which mode overran but not which call.
static void expect_guards(aes_trial *t, const char *preceding, const char *following)
{
    if (t->before != GUARD)
        fail_aes(t, preceding);
    if (t->after != GUARD)
        fail_aes(t, following);
    // Restored so that an overrun in one mode is not reported again for the next.
    t->before = t->after = GUARD;
}

// Must come before any cipher call, as it prepares both directions with the key setup of the
// implementation under test. It replaces the previous keys, so anything that needs those has to be
// computed first.
static void set_keys(aes_trial *t, const std::uint8_t *key, unsigned bits)
{
    // 128 bits give 10 rounds, 192 give 12 and 256 give 14.
    t->rounds = bits / 32 + 6;
    t->impl->ai_setenckey(&t->enc, key, t->rounds);
    t->impl->ai_setdeckey(&t->dec, key, t->rounds);
}

// Values wrap modulo 256, so a message that starts at 0x80 goes on with 0 after 0xff.
static void set_message(aes_trial *t, unsigned first)
{
    for (unsigned i = 0; i < LENGTH; i++)
        t->in[i] = std::uint8_t(first + i);
}

static void test_blocks(aes_trial *t, const std::uint8_t *key)
{
    memset(t->in, 0, 16);
    for (const auto &v : vectors) {
        set_keys(t, key, v.bits);
        t->impl->ai_enc(&t->enc, t->in, t->out, t->rounds);
        expect(t, t->out, v.zeros, 16, "AES-%u enc", v.bits);
        // Decrypts the known ciphertext and not the output just made, so a fault in encryption
        // does not also show up as one in decryption.
        t->impl->ai_dec(&t->dec, v.zeros, t->out, t->rounds);
        expect(t, t->out, t->in, 16, "AES-%u dec", v.bits);
    }
    expect_guards(t, "AES overrun preceding", "AES overrun following");
}

/* A whole message in a mode that hands an IV or a tweak on, in two pieces; none: an empty one. */
template <class Key>
static void aes_in_pieces(aes_trial *t,
                          void (*crypt)(const Key *, const std::uint8_t *, std::uint8_t *,
                                        std::size_t, std::uint8_t *, std::uint32_t),
                          const Key *key, const std::uint8_t *from, const std::uint8_t *start,
                          std::size_t n)
{
    // crypt updates the chaining block in place. Working on a copy leaves the caller's IV or tweak
    // intact for its next call.
    std::uint8_t chain[16];
    memcpy(chain, start, sizeof(chain));
    // With n = 0 this call has to leave the chaining block as it was, or the whole message after
    // it comes out wrong.
    crypt(key, from, t->out, n, chain, t->rounds);
    // Goes on from the chaining block that the first call left. If an implementation fails to
    // write it back, the output is wrong from byte n on.
    crypt(key, from + n, t->out + n, LENGTH - n, chain, t->rounds);
}

static void test_cbc(aes_trial *t, const std::uint8_t *key)
{
    const aes_impl *impl = t->impl;

    set_message(t, 0x80);
    for (const auto &v : vectors) {
        set_keys(t, key, v.bits);
        aes_in_pieces(t, impl->ai_cbc_enc, &t->enc, t->in, cbc_iv, 0);
        expect(t, t->out, v.cbc, LENGTH, "AES-%u-CBC enc", v.bits);
        aes_in_pieces(t, impl->ai_cbc_dec, &t->dec, v.cbc, cbc_iv, 0);
        expect(t, t->out, t->in, LENGTH, "AES-%u-CBC dec", v.bits);
        // The first piece grows from 0 to 8 blocks while the second shrinks from 9 to 1, so both
        // get odd and even numbers of blocks. The expected output is the same for each split.
        for (unsigned n = 0; n < LENGTH; n += 16) {
            aes_in_pieces(t, impl->ai_cbc_enc, &t->enc, t->in, cbc_iv, n);
            expect(t, t->out, v.cbc, LENGTH, "AES-%u-CBC enc inc %u", v.bits, n);
            aes_in_pieces(t, impl->ai_cbc_dec, &t->dec, v.cbc, cbc_iv, n);
            expect(t, t->out, t->in, LENGTH, "AES-%u-CBC dec inc %u", v.bits, n);
        }
    }
    expect_guards(t, "AES-CBC overrun preceding", "AES-CBC overrun following");
}

static void test_xts(aes_trial *t)
{
    const aes_impl *impl = t->impl;

    set_message(t, 0);
    for (const auto &v : xts_vectors) {
        // The initializer zeroes the 15 bytes after the sector.
        std::uint8_t tweak[16] = {v.sector};
        set_keys(t, v.tweak_key, v.bits);
        // XTS starts from the sector number encrypted under the second key, and decryption also
        // uses the forward cipher for this. It has to happen before the next set_keys, which
        // overwrites this key's schedule.
        impl->ai_enc(&t->enc, tweak, tweak, t->rounds);

        set_keys(t, v.key, v.bits);
        aes_in_pieces(t, impl->ai_xts_enc, &t->enc, t->in, tweak, 0);
        expect(t, t->out, v.ciphertext, LENGTH, "AES-%u-XTS enc", v.bits);
        aes_in_pieces(t, impl->ai_xts_dec, &t->dec, v.ciphertext, tweak, 0);
        expect(t, t->out, t->in, LENGTH, "AES-%u-XTS dec", v.bits);
        // One block and then eight: the second call is right only if the first left the tweak
        // advanced by one block.
        aes_in_pieces(t, impl->ai_xts_enc, &t->enc, t->in, tweak, 16);
        expect(t, t->out, v.ciphertext, LENGTH, "AES-%u-XTS enc incremental", v.bits);
        aes_in_pieces(t, impl->ai_xts_dec, &t->dec, v.ciphertext, tweak, 16);
        expect(t, t->out, t->in, LENGTH, "AES-%u-XTS dec incremental", v.bits);
    }
    expect_guards(t, "AES-XTS overrun preceding", "AES-XTS overrun following");
}

static void test_ccm(aes_trial *t)
{
    const aes_impl *impl = t->impl;
    // The first 16 bytes hold the MAC and the last 16 the counter block. The CBC-MAC calls are
    // checked on the first half alone.
    std::uint8_t authctr[32] = {};

    set_message(t, 8);
    set_keys(t, ccm_key, 128);
    impl->ai_cbcmac_update1(&t->enc, t->in, 16, authctr, t->rounds);
    expect(t, authctr, cbcmac[0], 16, "AES-128 CBC-MAC (16)");
    // Carries on from the MAC of the first block, so the result covers 16 + 32 = 48 bytes.
    impl->ai_cbcmac_update1(&t->enc, t->in + 16, 32, authctr, t->rounds);
    expect(t, authctr, cbcmac[1], 16, "AES-128 CBC-MAC (48)");

    memcpy(authctr, ccm_start, sizeof(authctr));
    // The counter starts at 0, but CCM encrypts the first message block with counter 1 and keeps 0
    // for the tag, so it is raised before it is used.
    impl->ai_ccm_enc1(&t->enc, t->in, t->out, 16, authctr, t->rounds);
    expect(t, authctr, ccm_authctr[0], 32, "AES-128 CCM encrypt auth/ctr (16)");
    impl->ai_ccm_enc1(&t->enc, t->in + 16, t->out + 16, 32, authctr, t->rounds);
    expect(t, authctr, ccm_authctr[1], 32, "AES-128 CCM encrypt auth/ctr (48)");
    expect(t, t->out, ccm_ciphertext, 48, "AES-128 CCM ciphertext");

    memcpy(authctr, ccm_start, sizeof(authctr));
    // Takes the encryption key, because counter mode and CBC-MAC both run AES forwards only. The
    // MAC is taken over the recovered plaintext, so the same MAC and counter values are expected
    // as for encryption.
    impl->ai_ccm_dec1(&t->enc, ccm_ciphertext, t->out, 16, authctr, t->rounds);
    expect(t, authctr, ccm_authctr[0], 32, "AES-128 CCM decrypt auth/ctr (16)");
    impl->ai_ccm_dec1(&t->enc, ccm_ciphertext + 16, t->out + 16, 32, authctr, t->rounds);
    expect(t, authctr, ccm_authctr[1], 32, "AES-128 CCM decrypt auth/ctr (48)");
    expect(t, t->out, t->in, 48, "AES-128 CCM plaintext");
}

// Returns 0 if all checks pass and -1 if the probe or a check fails; the caller can tell these
// apart only by the printed messages.
int aes_selftest(const aes_impl *impl)
{
    std::uint8_t key[32];

    // Comes first, so that no cipher function of an implementation that turns down this machine is
    // called.
    if (impl->ai_probe())
        return -1;

    // The shorter keys are the first 16 or 24 of these bytes.
    for (unsigned i = 0; i < sizeof(key); i++)
        key[i] = std::uint8_t(i);
    auto *t = kmem_new<aes_trial>();
    t->impl = impl;
    t->before = t->after = GUARD;
    test_blocks(t, key);
    test_cbc(t, key);
    test_xts(t);
    test_ccm(t);
    // Has to be read before the trial is freed.
    bool failed = t->failed;
    kmem_delete(t);
    return failed ? -1 : 0;
}
