/*
 * Runs AES and its modes CBC, XTS and CCM on BearSSL's bitsliced code, which takes two blocks in
 * each pass. The cipher and mode functions first expand the caller's compact key into a schedule
 * on their own stack. They then load blocks as four words, work on them and write back the
 * chaining value, tweak or counter, from which the next call goes on. Where a mode lets two blocks
 * be done independently, both places of a pass are filled; a lone block is paired with zeros.
 * Between calls nothing is kept here, so all progress lives in the caller's buffers. Callers reach
 * these functions through the table at the end.
 */
#include "crypto/aes/aes_bear.h"

#include "crypto/aes/bearssl.h"
#include "kern/base/assert.h"
#include "lib/libkern/byteorder.h"
#include "lib/libkern/string.h"

static constexpr std::size_t BLOCK = 16;

struct aes_block {
    std::uint32_t word[4]; /* little-endian in memory */

    aes_block &operator^=(const aes_block &other)
    {
        for (unsigned i = 0; i < 4; i++)
            word[i] ^= other.word[i];
        return *this;
    }
};

// The le32 reads give each word the same value on machines of either byte order, so the shifts and
// the counter arithmetic below need not know which one they run on.
static aes_block aes_block_load(const std::uint8_t *from)
{
    auto *words = reinterpret_cast<const le32 *>(from);
    return {words[0], words[1], words[2], words[3]};
}

static void aes_block_store(std::uint8_t *to, const aes_block &block)
{
    for (unsigned i = 0; i < 4; i++)
        reinterpret_cast<le32 *>(to)[i] = block.word[i];
}

/* An expanded key while it is used. Nothing of it stays on the stack. */
class aes_schedule
{
public:
    // The expanded form takes eight words for each round key, where the compact one takes four.
    // With 14 rounds there are 15 round keys, so words_ needs 15 * 8 = 120.
    aes_schedule(const std::uint32_t *key, unsigned rounds) : rounds_(rounds)
    {
        br_aes_ct_skey_expand(words_, rounds, key);
    }
    // A plain memset of an object about to die may be dropped by the compiler; explicit_memset may
    // not. It also clears q_, which still holds the last blocks that went through. Copying is
    // forbidden so that there is one set of words to wipe.
    ~aes_schedule() { explicit_memset(this, 0, sizeof(*this)); }
    aes_schedule(const aes_schedule &) = delete;
    aes_schedule &operator=(const aes_schedule &) = delete;

    /* Two blocks take as long as one. */
    void encrypt(aes_block &a, aes_block &b) { run(br_aes_ct_bitslice_encrypt, a, b); }
    void decrypt(aes_block &a, aes_block &b) { run(br_aes_ct_bitslice_decrypt, a, b); }
    void encrypt(aes_block &a)
    {
        // The second place of the pass has to hold something; its result is thrown away.
        aes_block nothing = {};
        encrypt(a, nothing);
    }
    void decrypt(aes_block &a)
    {
        aes_block nothing = {};
        decrypt(a, nothing);
    }

private:
    using cipher = void(unsigned rounds, const std::uint32_t *schedule, std::uint32_t q[8]);

    // Interleaves the blocks, a in the even words and b in the odd ones, as the bitsliced code
    // expects. br_aes_ct_ortho turns the eight words into bit planes and is its own inverse, so
    // the same call before and after the cipher leads there and back. Both blocks are overwritten
    // with their results.
    void run(cipher *function, aes_block &a, aes_block &b)
    {
        for (unsigned i = 0; i < 4; i++) {
            q_[2 * i] = a.word[i];
            q_[2 * i + 1] = b.word[i];
        }
        br_aes_ct_ortho(q_);
        function(rounds_, words_, q_);
        br_aes_ct_ortho(q_);
        for (unsigned i = 0; i < 4; i++) {
            a.word[i] = q_[2 * i];
            b.word[i] = q_[2 * i + 1];
        }
    }

    std::uint32_t words_[120];
    std::uint32_t q_[8];
    unsigned rounds_;
};

// The key's length follows from the rounds: 10 gives 4 * (10 - 6) = 16 bytes, 12 gives 24 and 14
// gives 32. Any other count must stop here, since it would make the key schedule read a wrong
// number of key bytes.
static void set_key(std::uint32_t *schedule, const std::uint8_t *key, std::uint32_t rounds)
{
    if (rounds != 10 && rounds != 12 && rounds != 14)
        panic("invalid AES nrounds: %u", rounds);
    br_aes_ct_keysched(schedule, key, 4 * (rounds - 6));
}

static void aesbear_setenckey(aes_enc_key *enc, const std::uint8_t *key, std::uint32_t rounds)
{
    set_key(enc->aese_key, key, rounds);
}

// The same schedule as for encryption: br_aes_ct_bitslice_decrypt walks the round keys from the
// last to the first, so no inverted copy is needed.
static void aesbear_setdeckey(aes_dec_key *dec, const std::uint8_t *key, std::uint32_t rounds)
{
    set_key(dec->aesd_key, key, rounds);
}

static void aesbear_enc(const aes_enc_key *enc, const std::uint8_t in[16], std::uint8_t out[16],
                        std::uint32_t rounds)
{
    aes_schedule schedule(enc->aese_key, rounds);
    aes_block block = aes_block_load(in);
    schedule.encrypt(block);
    aes_block_store(out, block);
}

static void aesbear_dec(const aes_dec_key *dec, const std::uint8_t in[16], std::uint8_t out[16],
                        std::uint32_t rounds)
{
    aes_schedule schedule(dec->aesd_key, rounds);
    aes_block block = aes_block_load(in);
    schedule.decrypt(block);
    aes_block_store(out, block);
}

// One variable serves as chaining value and as ciphertext, since in CBC each ciphertext block is
// mixed into the next plaintext. Each encryption waits for the one before, so the second place of
// the pass stays empty.
static void aesbear_cbc_enc(const aes_enc_key *enc, const std::uint8_t *in, std::uint8_t *out,
                            std::size_t nbytes, std::uint8_t iv[16], std::uint32_t rounds)
{
    // The loop counts down to exactly zero; a length that is no multiple of 16 would step past it
    // and wrap.
    KASSERT(nbytes % 16 == 0);
    if (nbytes == 0)
        return;

    aes_schedule schedule(enc->aese_key, rounds);
    aes_block block = aes_block_load(iv);
    for (; nbytes != 0; in += BLOCK, out += BLOCK, nbytes -= BLOCK) {
        block ^= aes_block_load(in);
        schedule.encrypt(block);
        aes_block_store(out, block);
    }
    // The last ciphertext block becomes the IV for the next piece of the message.
    aes_block_store(iv, block);
}

// Each chain has its own place in the pass, so neither waits for the other. Both messages are
// overwritten, and each IV ends as the last ciphertext block of its message.
static void aesbear_cbc_enc_two(const aes_enc_key *enc, std::uint8_t *const messages[2],
                                std::size_t nbytes, std::uint8_t ivs[2][16], std::uint32_t rounds)
{
    KASSERT(nbytes % 16 == 0);
    if (nbytes == 0)
        return;

    aes_schedule schedule(enc->aese_key, rounds);
    aes_block a = aes_block_load(ivs[0]), b = aes_block_load(ivs[1]);
    for (std::size_t at = 0; at < nbytes; at += BLOCK) {
        a ^= aes_block_load(messages[0] + at);
        b ^= aes_block_load(messages[1] + at);
        schedule.encrypt(a, b);
        aes_block_store(messages[0] + at, a);
        aes_block_store(messages[1] + at, b);
    }
    aes_block_store(ivs[0], a);
    aes_block_store(ivs[1], b);
}

/* Backwards, so that the block before is still there when input and output are the same. */
static void aesbear_cbc_dec(const aes_dec_key *dec, const std::uint8_t *in, std::uint8_t *out,
                            std::size_t nbytes, std::uint8_t iv[16], std::uint32_t rounds)
{
    KASSERT(nbytes % 16 == 0);
    if (nbytes == 0)
        return;

    aes_schedule schedule(dec->aesd_key, rounds);
    // The old IV is needed last, for the block at offset 0, but its place has to take the last
    // ciphertext block now, before the output may overwrite that.
    aes_block first = aes_block_load(iv);
    aes_block_store(iv, aes_block_load(in + nbytes - BLOCK));

    std::size_t at = nbytes;
    // An odd block is taken off the end, so that the loop below sees only pairs. With 48 bytes,
    // the block at 32 is done alone and mixed with the ciphertext at 16; then the pair at 0 and 16
    // follows.
    if (nbytes / BLOCK % 2 != 0) {
        at -= BLOCK;
        aes_block a = aes_block_load(in + at);
        schedule.decrypt(a);
        a ^= at == 0 ? first : aes_block_load(in + at - BLOCK);
        aes_block_store(out + at, a);
    }
    while (at != 0) {
        at -= 2 * BLOCK;
        // The ciphertext of a is copied to between, because decrypt overwrites a and b still has
        // to be mixed with it.
        aes_block a = aes_block_load(in + at), b = aes_block_load(in + at + BLOCK), between = a;
        schedule.decrypt(a, b);
        // The block below this pair has not been written yet, so it is still ciphertext even in
        // place. At offset 0 there is none, and the old IV stands in.
        a ^= at == 0 ? first : aes_block_load(in + at - BLOCK);
        b ^= between;
        aes_block_store(out + at, a);
        aes_block_store(out + at + BLOCK, b);
    }
}

/* Multiply by x in the field of 2^128 elements. */
static aes_block aes_block_doubled(const aes_block &t)
{
    const std::uint32_t(&w)[4] = t.word;
    // The top bit, when shifted out, comes back as 0x87, which is x^7 + x^2 + x + 1, the remainder
    // of x^128. Negating the bit gives a mask of all ones or all zeros, so no branch depends on
    // the tweak: a lone top bit in w[3] gives {0x87, 0, 0, 0}.
    std::uint32_t overflow = -(w[3] >> 31) & 0x87;
    return {w[0] << 1 ^ overflow, w[1] << 1 | w[0] >> 31, w[2] << 1 | w[1] >> 31,
            w[3] << 1 | w[2] >> 31};
}

// The direction is fixed at compile time. The parameter types pick the one-block and the two-block
// overload, which is why callers can name the same method twice. Each block is mixed with its
// tweak before and after the cipher, and the tweak doubles from block to block.
template <void (aes_schedule::*crypt_one)(aes_block &),
          void (aes_schedule::*crypt_two)(aes_block &, aes_block &)>
static inline void aes_xts(const std::uint32_t *key, const std::uint8_t *in, std::uint8_t *out,
                           std::size_t nbytes, std::uint8_t tweak[16], std::uint32_t rounds)
{
    KASSERT(nbytes % 16 == 0);
    if (nbytes == 0)
        return;

    aes_schedule schedule(key, rounds);
    aes_block t = aes_block_load(tweak);
    // An odd block goes first, and the rest are pairs. For 48 bytes and a starting tweak t, the
    // blocks use t, then 2t and 4t, and 8t is written back for the next piece.
    if (nbytes / BLOCK % 2 != 0) {
        aes_block a = aes_block_load(in);
        a ^= t;
        (schedule.*crypt_one)(a);
        a ^= t;
        aes_block_store(out, a);
        t = aes_block_doubled(t);
        in += BLOCK;
        out += BLOCK;
        nbytes -= BLOCK;
    }
    for (; nbytes != 0; in += 2 * BLOCK, out += 2 * BLOCK, nbytes -= 2 * BLOCK) {
        // Both inputs are loaded before either output is stored, so working in place is possible.
        aes_block a = aes_block_load(in), b = aes_block_load(in + BLOCK),
                  second = aes_block_doubled(t);
        a ^= t;
        b ^= second;
        (schedule.*crypt_two)(a, b);
        a ^= t;
        b ^= second;
        aes_block_store(out, a);
        aes_block_store(out + BLOCK, b);
        t = aes_block_doubled(second);
    }
    aes_block_store(tweak, t);
}

static void aesbear_xts_enc(const aes_enc_key *enc, const std::uint8_t *in, std::uint8_t *out,
                            std::size_t nbytes, std::uint8_t tweak[16], std::uint32_t rounds)
{
    aes_xts<&aes_schedule::encrypt, &aes_schedule::encrypt>(enc->aese_key, in, out, nbytes, tweak,
                                                            rounds);
}

static void aesbear_xts_dec(const aes_dec_key *dec, const std::uint8_t *in, std::uint8_t *out,
                            std::size_t nbytes, std::uint8_t tweak[16], std::uint32_t rounds)
{
    aes_xts<&aes_schedule::decrypt, &aes_schedule::decrypt>(dec->aesd_key, in, out, nbytes, tweak,
                                                            rounds);
}

// The same chain as in CBC encryption, but only the last block is kept, as the authenticator. The
// caller has to bring at least one whole block.
static void aesbear_cbcmac_update1(const aes_enc_key *enc, const std::uint8_t *in,
                                   std::size_t nbytes, std::uint8_t auth[16], std::uint32_t rounds)
{
    KASSERT(nbytes);
    KASSERT(nbytes % 16 == 0);

    aes_schedule schedule(enc->aese_key, rounds);
    aes_block block = aes_block_load(auth);
    for (; nbytes != 0; in += BLOCK, nbytes -= BLOCK) {
        block ^= aes_block_load(in);
        schedule.encrypt(block);
    }
    aes_block_store(auth, block);
}

/* The counter stands at the end of its block, and there it is big-endian. */
static void count_up(aes_block &counter)
{
    // The words were loaded as little-endian, so the value is swapped, raised and swapped back.
    // Ending bytes 00 00 00 ff load as 0xff000000, become 0xff, then 0x100, and are stored as 00
    // 00 01 00. A carry out of these four bytes is lost.
    counter.word[3] = bswap32(bswap32(counter.word[3]) + 1);
}

static void aesbear_ccm_enc1(const aes_enc_key *enc, const std::uint8_t *in, std::uint8_t *out,
                             std::size_t nbytes, std::uint8_t authctr[32], std::uint32_t rounds)
{
    KASSERT(nbytes);
    KASSERT(nbytes % 16 == 0);

    aes_schedule schedule(enc->aese_key, rounds);
    aes_block auth = aes_block_load(authctr), counter = aes_block_load(authctr + BLOCK);
    for (; nbytes != 0; in += BLOCK, out += BLOCK, nbytes -= BLOCK) {
        aes_block text = aes_block_load(in);
        // Counting comes before use, so the stored counter is that of the last block done, and the
        // next call starts with the one after.
        count_up(counter);
        aes_block stream = counter;
        auth ^= text;
        // The authenticator takes the plaintext, which is known from the start here, so it shares
        // a pass with this block's key stream.
        schedule.encrypt(auth, stream);
        text ^= stream;
        aes_block_store(out, text);
    }
    aes_block_store(authctr, auth);
    aes_block_store(authctr + BLOCK, counter);
}

/*
 * The authenticator takes the plaintext, which needs the key stream first: so each block's key
 * stream is made together with the authenticator of the block before.
 */
static void aesbear_ccm_dec1(const aes_enc_key *enc, const std::uint8_t *in, std::uint8_t *out,
                             std::size_t nbytes, std::uint8_t authctr[32], std::uint32_t rounds)
{
    KASSERT(nbytes);
    KASSERT(nbytes % 16 == 0);

    aes_schedule schedule(enc->aese_key, rounds);
    aes_block auth = aes_block_load(authctr), counter = aes_block_load(authctr + BLOCK);
    count_up(counter);
    aes_block stream = counter;
    // The first key stream has no authenticator to go with it yet, so it is made alone.
    schedule.encrypt(stream);
    for (;;) {
        aes_block text = aes_block_load(in);
        text ^= stream;
        aes_block_store(out, text);
        auth ^= text;
        in += BLOCK;
        out += BLOCK;
        nbytes -= BLOCK;
        // Leaving before the count goes up keeps the stored counter at the last block used, as in
        // aesbear_ccm_enc1. The authenticator of that block is still unencrypted and gets a pass
        // of its own below. Two blocks thus take three passes: stream 1, authenticator 1 with
        // stream 2, authenticator 2.
        if (nbytes == 0)
            break;
        count_up(counter);
        stream = counter;
        schedule.encrypt(auth, stream);
    }
    schedule.encrypt(auth);
    aes_block_store(authctr, auth);
    aes_block_store(authctr + BLOCK, counter);
}

/* Tweaks and their doubles, with and without overflow. */
static int aesbear_probe()
{
    // The cases cover a plain shift, carries from word to word, the overflow alone and both
    // together. For all ones the low word becomes 0xfffffffe ^ 0x87 = 0xffffff79.
    static constexpr aes_block cases[][2] = {
        {{{1, 0, 0, 0}}, {{2, 0, 0, 0}}},
        {{{0x80000000, 0, 0, 0}}, {{0, 1, 0, 0}}},
        {{{0, 0x80000000, 0x80000000, 0}}, {{0, 0, 1, 1}}},
        {{{0, 0, 0, 0x80000000}}, {{0x87, 0, 0, 0}}},
        {{{0x80000000, 0, 0, 0x80000000}}, {{0x87, 1, 0, 0}}},
        {{{0xffffffff, 0xffffffff, 0xffffffff, 0xffffffff}},
         {{0xffffff79, 0xffffffff, 0xffffffff, 0xffffffff}}},
    };
    for (const auto &[tweak, expected] : cases) {
        aes_block difference = aes_block_doubled(tweak);
        difference ^= expected;
        for (std::uint32_t word : difference.word) {
            if (word != 0)
                return -1;
        }
    }
    return 0;
}

// The declaration in the header gives this constant external linkage, which a const object would
// not have by itself. constinit makes sure the table is filled in without any code running at
// start-up.
constinit const aes_impl aes_bear_impl = {
    .ai_name = "BearSSL aes_ct",
    .ai_probe = aesbear_probe,
    .ai_setenckey = aesbear_setenckey,
    .ai_setdeckey = aesbear_setdeckey,
    .ai_enc = aesbear_enc,
    .ai_dec = aesbear_dec,
    .ai_cbc_enc = aesbear_cbc_enc,
    .ai_cbc_enc_two = aesbear_cbc_enc_two,
    .ai_cbc_dec = aesbear_cbc_dec,
    .ai_xts_enc = aesbear_xts_enc,
    .ai_xts_dec = aesbear_xts_dec,
    .ai_cbcmac_update1 = aesbear_cbcmac_update1,
    .ai_ccm_enc1 = aesbear_ccm_enc1,
    .ai_ccm_dec1 = aesbear_ccm_dec1,
};
