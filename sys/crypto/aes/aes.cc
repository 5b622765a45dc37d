/*
 * Passes each AES operation on to one implementation, chosen once while the module starts. Code
 * for the machine may offer its own through aes_md_init; aes_modcmd then tests that one first and
 * falls back to the portable one, and the kernel panics if neither works. The chosen table is kept
 * in one pointer that the wrappers use without testing it, so none of them may be called before
 * the module has started. Callers first expand a key, which tells them the number of rounds, and
 * pass that number along with the expanded key to the other functions.
 */
#include "crypto/aes/aes.h"

#include "abi/errno.h"
#include "crypto/aes/aes_bear.h"
#include "crypto/aes/keysched.h"
#include "crypto/selected.h"
#include "kern/base/assert.h"
#include "kern/base/printf.h"
#include "kern/base/system.h"
#include "kern/sysctl/functions.h"

// Null until aes_select has found an implementation that passes its test. From here on the
// variable hides the type of the same name, which is why the type is written `struct aes_impl`
// below.
static constinit const aes_impl *aes_impl = nullptr;
// The offer of the machine's code, or null if there was none. It is not used for any work until it
// has been tested.
static constinit const struct aes_impl *aes_md_impl = nullptr;

// Returns the number of rounds for this length of key, 10 for 128 bits. The caller has to keep it
// with the expanded key, which it must match in every later call.
std::uint32_t aes_setenckey128(aes_enc_key *enc, const std::uint8_t key[16])
{
    aes_impl->ai_setenckey(enc, key, 10);
    return 10;
}

// 192 bits take 12 rounds.
std::uint32_t aes_setenckey192(aes_enc_key *enc, const std::uint8_t key[24])
{
    aes_impl->ai_setenckey(enc, key, 12);
    return 12;
}

// 256 bits take 14 rounds.
std::uint32_t aes_setenckey256(aes_enc_key *enc, const std::uint8_t key[32])
{
    aes_impl->ai_setenckey(enc, key, 14);
    return 14;
}

// Decryption has a type of key of its own, so a program that goes both ways with one key expands
// it twice. The number of rounds is the same as for encryption.
std::uint32_t aes_setdeckey128(aes_dec_key *dec, const std::uint8_t key[16])
{
    aes_impl->ai_setdeckey(dec, key, 10);
    return 10;
}

std::uint32_t aes_setdeckey192(aes_dec_key *dec, const std::uint8_t key[24])
{
    aes_impl->ai_setdeckey(dec, key, 12);
    return 12;
}

std::uint32_t aes_setdeckey256(aes_dec_key *dec, const std::uint8_t key[32])
{
    aes_impl->ai_setdeckey(dec, key, 14);
    return 14;
}

// One block of 16 bytes by itself, without chaining.
void aes_enc(const aes_enc_key *enc, const std::uint8_t in[16], std::uint8_t out[16],
             std::uint32_t rounds)
{
    aes_impl->ai_enc(enc, in, out, rounds);
}

void aes_dec(const aes_dec_key *dec, const std::uint8_t in[16], std::uint8_t out[16],
             std::uint32_t rounds)
{
    aes_impl->ai_dec(dec, in, out, rounds);
}

// CBC works on whole blocks, so `nbytes` should be a multiple of 16; it is passed on as it comes.
void aes_cbc_enc(const aes_enc_key *enc, const std::uint8_t *in, std::uint8_t *out,
                 std::size_t nbytes, std::uint8_t iv[16], std::uint32_t rounds)
{
    aes_impl->ai_cbc_enc(enc, in, out, nbytes, iv, rounds);
}

// Two messages of one length under one key, each with its own chaining value and each encrypted in
// place. Blocks of a single CBC message depend on one another, so two messages side by side give
// an implementation work it can do in parallel.
void aes_cbc_enc_two(const aes_enc_key *enc, std::uint8_t *const messages[2], std::size_t nbytes,
                     std::uint8_t ivs[2][16], std::uint32_t rounds)
{
    aes_impl->ai_cbc_enc_two(enc, messages, nbytes, ivs, rounds);
}

void aes_cbc_dec(const aes_dec_key *dec, const std::uint8_t *in, std::uint8_t *out,
                 std::size_t nbytes, std::uint8_t iv[16], std::uint32_t rounds)
{
    aes_impl->ai_cbc_dec(dec, in, out, nbytes, iv, rounds);
}

void aes_xts_enc(const aes_enc_key *enc, const std::uint8_t *in, std::uint8_t *out,
                 std::size_t nbytes, std::uint8_t tweak[16], std::uint32_t rounds)
{
    aes_impl->ai_xts_enc(enc, in, out, nbytes, tweak, rounds);
}

void aes_xts_dec(const aes_dec_key *dec, const std::uint8_t *in, std::uint8_t *out,
                 std::size_t nbytes, std::uint8_t tweak[16], std::uint32_t rounds)
{
    aes_impl->ai_xts_dec(dec, in, out, nbytes, tweak, rounds);
}

// Gives no output but `auth`, the running checksum, which is both read and written, so a message
// can be fed in several pieces.
void aes_cbcmac_update1(const aes_enc_key *enc, const std::uint8_t *in, std::size_t nbytes,
                        std::uint8_t auth[16], std::uint32_t rounds)
{
    aes_impl->ai_cbcmac_update1(enc, in, nbytes, auth, rounds);
}

void aes_ccm_enc1(const aes_enc_key *enc, const std::uint8_t *in, std::uint8_t *out,
                  std::size_t nbytes, std::uint8_t authctr[32], std::uint32_t rounds)
{
    aes_impl->ai_ccm_enc1(enc, in, out, nbytes, authctr, rounds);
}

// Takes an encryption key although it decrypts: CCM makes its key stream and its checksum with the
// forward cipher in both directions.
void aes_ccm_dec1(const aes_enc_key *enc, const std::uint8_t *in, std::uint8_t *out,
                  std::size_t nbytes, std::uint8_t authctr[32], std::uint32_t rounds)
{
    aes_impl->ai_ccm_dec1(enc, in, out, nbytes, authctr, rounds);
}

void aes_md_init(const struct aes_impl *impl)
{
    // Offers are taken just while the system starts, before other processors or threads could see
    // the pointer change, and before aes_modcmd makes its choice. A second offer is a mistake in
    // the kernel and stops it.
    KASSERT(cold);
    KASSERTMSG(aes_impl == NULL, "AES implementation `%s' already chosen, can't offer `%s'",
               aes_impl->ai_name, impl->ai_name);
    KASSERTMSG(aes_md_impl == NULL, "AES implementation `%s' already offered, can't offer `%s'",
               aes_md_impl->ai_name, impl->ai_name);
    aes_md_impl = impl;
}

// The pointer is set after the test has passed, so a faulty implementation is never reachable
// through the wrappers.
static bool aes_select(const struct aes_impl *impl)
{
    if (aes_selftest(impl)) {
        aprint_error("aes: self-test failed: %s\n", impl->ai_name);
        return false;
    }
    aes_impl = impl;
    return true;
}

int aes_modcmd(modcmd_t command, void *)
{
    switch (command) {
    case MODULE_CMD_INIT:
        KASSERT(aes_impl == NULL);
        // The key expansion is tested apart from any implementation, and a failure here has no
        // fallback.
        if (aes_keysched_selftest())
            panic("AES is busted");
        // The machine's implementation goes first if there is one. The portable one is tried when
        // nothing was offered or the offer failed its test, so a panic means that it failed too.
        if (!(aes_md_impl && aes_select(aes_md_impl)) && !aes_select(&aes_bear_impl))
            panic("AES self-tests failed");
        aprint_debug("aes: %s\n", aes_impl->ai_name);
        return 0;
    case MODULE_CMD_FINI:
        return EBUSY; /* disks and random numbers are encrypted without asking for the module */
    default:
        return ENOTTY;
    }
}

constinit const modinfo aes_modinfo = {
    .mi_version = MODULE_VERSION,
    .mi_class = MODULE_CLASS_MISC,
    .mi_modcmd = aes_modcmd,
    .mi_name = "aes",
    .mi_required = nullptr,
};

static int aes_report_selected(const sysctl_request *r, const sysctlnode *node)
{
    // The name is read through the pointer, so a request must not come before the choice was made.
    KASSERTMSG(aes_impl != NULL, "sysctl ran before AES implementation was selected");
    return crypto_report_selected(r, node, aes_impl->ai_name);
}

void sysctl_kern_crypto_aes_setup(sysctllog **)
{
    crypto_create_selected("aes", aes_report_selected);
}
