/*
 * Keeps one CCM computation in a struct aes_ccm while its message passes through in pieces. The
 * calls go in order: aes_ccm_init, then aes_ccm_enc or aes_ccm_dec until the promised length is
 * used up, then aes_ccm_tag or aes_ccm_verify once. Whole blocks go straight to the AES functions;
 * bytes short of a block are done singly with a saved key stream. Between calls `i` says how far
 * the current block has come, for the authenticator and the key stream alike, and `mleft` how much
 * message is still owed.
 */
#include "crypto/aes/aes_ccm.h"

#include "abi/errno.h"
#include "crypto/aes/aes.h"
#include "kern/base/assert.h"
#include "kern/base/printf.h"
#include "lib/libkern/byteorder.h"
#include "lib/libkern/bytes.h"
#include "lib/libkern/minmax.h"
#include "lib/libkern/string.h"

static constexpr std::size_t BLOCK = 16;
// Cannot be mistaken for a position, since `i` never goes beyond BLOCK.
static constexpr std::uint32_t COMPLETE = ~0u; /* in place of `i` */

// The authenticator comes first and the counter's block right after it, because aes_ccm_enc1 and
// aes_ccm_dec1 take both as one array of 32 bytes.
static std::uint8_t *authenticator(struct aes_ccm *C)
{
    return C->auth_and_ctr;
}

static std::uint8_t *counter(struct aes_ccm *C)
{
    return C->auth_and_ctr + BLOCK;
}

// Bytes that were never reached count as zeros, since mixing in a zero changes nothing. So a short
// block needs no padding step.
static void close_block(struct aes_ccm *C)
{
    aes_enc(C->key, authenticator(C), authenticator(C), C->rounds);
    C->i = 0;
}

/* A counter that starts again would encrypt with the same key stream twice. */
static void aes_ccm_inc(struct aes_ccm *C)
{
    // With L at 2, the count is the last two bytes of the block, 14 and 15.
    be16 *count = reinterpret_cast<be16 *>(counter(C) + BLOCK - C->L);
    *count = *count + 1;
    if (*count == 0)
        panic("AES-CCM overflow");
}

/* Only into the authenticator. */
static void ccm_absorb(struct aes_ccm *C, const std::uint8_t *data, std::size_t length)
{
    while (length != 0) {
        // Whole blocks can skip the byte loop only when no block is begun. After a prefix of 2
        // bytes, 20 more go as 14 singly to fill the block and then 6 singly, leaving `i` at 6.
        if (C->i == 0 && length >= BLOCK) {
            std::size_t whole = length - length % BLOCK;
            aes_cbcmac_update1(C->key, data, whole, authenticator(C), C->rounds);
            data += whole;
            length -= whole;
            continue;
        }
        authenticator(C)[C->i++] ^= *data++;
        length--;
        if (C->i == BLOCK)
            close_block(C);
    }
}

static void absorb_associated_data(struct aes_ccm *C, const void *adata, std::size_t length)
{
    // A short length stands in two bytes, so 8 is 00 08. From 0xff00 on, the marker 0xfffe comes
    // first, which no short length can equal.
    if (length < 0xff00) {
        be16 stored = std::uint16_t(length);
        ccm_absorb(C, reinterpret_cast<std::uint8_t *>(&stored), sizeof(stored));
    } else {
        struct {
            be16 escape;
            be32 length;
        } stored = {0xfffe, length};
        ccm_absorb(C, reinterpret_cast<std::uint8_t *>(&stored), sizeof(stored));
    }
    ccm_absorb(C, static_cast<const std::uint8_t *>(adata), length);
    // The message has to start on a fresh block.
    if (C->i != 0)
        close_block(C);
}

void aes_ccm_init(struct aes_ccm *C, std::uint32_t rounds, const aes_enc_key *key, std::uint32_t L,
                  std::uint32_t M, const std::uint8_t *nonce, std::size_t noncelen,
                  const void *adata, std::size_t adatalen, std::size_t msg_len)
{
    // Nonce and length field fill the 15 bytes after the flags, so L of 2 means a nonce of 13
    // bytes and a message of at most 0xffff.
    KASSERT(L == 2);
    KASSERT(M % 2 == 0);
    KASSERT(M >= 4);
    KASSERT(M <= 16);
    KASSERT(noncelen == 15 - L);
    KASSERT(msg_len <= 0xffff);

    *C = {.key = key, .msg_len = msg_len, .mleft = msg_len, .rounds = rounds, .L = L, .M = M};

    /* The first block of the authenticator, and the counter's, which start alike. */
    std::uint8_t *first = authenticator(C), *count = counter(C);
    // With associated data, a tag of 8 bytes and L of 2 this is 0x40 | 3 << 3 | 1 = 0x59. The
    // tag's length is stored as (M - 2) / 2, hence the demand that it be even.
    first[0] = std::uint8_t((adatalen != 0 ? 0x40 : 0) | (M - 2) / 2 << 3 | (L - 1));
    count[0] = std::uint8_t(L - 1);
    memcpy(first + 1, nonce, noncelen);
    memcpy(count + 1, nonce, noncelen);
    *reinterpret_cast<be16 *>(first + BLOCK - L) = std::uint16_t(msg_len);
    close_block(C);
    if (adatalen != 0)
        absorb_associated_data(C, adata, adatalen);
}

enum direction { ENCRYPT, DECRYPT };

/* Bytes of one block, whose key stream is there. The authenticator takes the plain ones. */
template <direction way>
static void crypt_part(struct aes_ccm *C, const std::uint8_t *in, std::uint8_t *out,
                       std::size_t length)
{
    // Each input byte is read before the output byte is written, so both may be the same buffer.
    for (std::size_t k = 0; k < length; k++, C->i++) {
        std::uint8_t given = in[k], changed = given ^ C->keystream[C->i];
        authenticator(C)[C->i] ^= way == ENCRYPT ? given : changed;
        out[k] = changed;
    }
}

template <direction way>
static void ccm_crypt(struct aes_ccm *C, const char *caller, const std::uint8_t *in,
                      std::uint8_t *out, std::size_t nbytes)
{
    KASSERTMSG(C->i != COMPLETE, "%s not allowed after message complete", caller);
    KASSERTMSG(nbytes <= C->mleft, "message too long: promised %zu bytes, processing >=%zu",
               C->msg_len, C->msg_len - C->mleft + nbytes);
    C->mleft -= nbytes;

    if (C->i != 0) {
        // Finish the begun block with the key stream saved from the call before. With `i` at 3 and
        // 19 bytes given, 13 go here and 6 are left.
        std::size_t part = min<std::size_t>(nbytes, BLOCK - C->i);
        crypt_part<way>(C, in, out, part);
        in += part;
        out += part;
        nbytes -= part;
        if (C->i < BLOCK) {
            KASSERT(nbytes == 0);
            return;
        }
        close_block(C);
    }
    // The block functions raise the counter themselves, without aes_ccm_inc's check. A message of
    // at most 0xffff bytes has no more than 4096 blocks, so the count stays within its two bytes.
    if (std::size_t whole = nbytes - nbytes % BLOCK; whole != 0) {
        (way == ENCRYPT ? aes_ccm_enc1 : aes_ccm_dec1)(C->key, in, out, whole, C->auth_and_ctr,
                                                       C->rounds);
        in += whole;
        out += whole;
        nbytes -= whole;
    }
    // Here `i` is 0. The key stream stays in C for the rest of this block, which the next call may
    // bring.
    if (nbytes != 0) {
        aes_ccm_inc(C);
        aes_enc(C->key, counter(C), C->keystream, C->rounds);
        crypt_part<way>(C, in, out, nbytes);
    }
}

void aes_ccm_enc(struct aes_ccm *C, const void *in, void *out, std::size_t nbytes)
{
    ccm_crypt<ENCRYPT>(C, __func__, static_cast<const std::uint8_t *>(in),
                       static_cast<std::uint8_t *>(out), nbytes);
}

void aes_ccm_dec(struct aes_ccm *C, const void *in, void *out, std::size_t nbytes)
{
    ccm_crypt<DECRYPT>(C, __func__, static_cast<const std::uint8_t *>(in),
                       static_cast<std::uint8_t *>(out), nbytes);
}

void aes_ccm_tag(struct aes_ccm *C, void *tag)
{
    KASSERTMSG(C->i != COMPLETE, "%s not allowed after message complete", __func__);
    KASSERTMSG(C->mleft == 0, "message too short: promised %zu bytes, processed %zu", C->msg_len,
               C->msg_len - C->mleft);
    if (C->i != 0)
        close_block(C);

    /* The counter's first value is kept for the tag. */
    memset(counter(C) + BLOCK - C->L, 0, C->L);
    aes_enc(C->key, counter(C), C->keystream, C->rounds);
    for (std::uint32_t k = 0; k < C->M; k++)
        static_cast<std::uint8_t *>(tag)[k] = C->keystream[k] ^ authenticator(C)[k];
    // From now on further data or a second tag fails the assertions, until aes_ccm_init starts
    // anew.
    C->i = COMPLETE;
}

// Ends the message just as aes_ccm_tag does. The comparison takes the same time wherever the tags
// differ, and the right tag is wiped so that it does not stay on the stack.
int aes_ccm_verify(struct aes_ccm *C, const void *tag)
{
    std::uint8_t expected[16];
    aes_ccm_tag(C, expected);
    int result = consttime_memequal(tag, expected, C->M);
    explicit_memset(expected, 0, sizeof(expected));
    return result;
}

int aes_ccm_modcmd(modcmd_t command, void *)
{
    switch (command) {
    case MODULE_CMD_INIT:
        if (aes_ccm_selftest())
            return EIO;
        aprint_debug("aes_ccm: self-test passed\n");
        return 0;
    case MODULE_CMD_FINI:
        return 0;
    default:
        return ENOTTY;
    }
}

// The self-test encrypts, so the module "aes" is named as required: its functions can be called
// only once it has started.
constinit const modinfo aes_ccm_modinfo = {
    .mi_version = MODULE_VERSION,
    .mi_class = MODULE_CLASS_MISC,
    .mi_modcmd = aes_ccm_modcmd,
    .mi_name = "aes_ccm",
    .mi_required = "aes",
};
