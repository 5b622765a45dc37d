/*
 * The cipher AES, for keys of 128, 192 and 256 bits.
 *
 * Setting a key gives the number of rounds, which every use of the key then asks for. The modes
 * CBC and XTS work on whole blocks of 16 bytes and leave behind what the next piece of the same
 * message starts with. Input and output may be the same.
 *
 * The functions pass on to one implementation, chosen when the module "aes" starts, after it has
 * passed the self-tests. They may be called from then on.
 */
#pragma once

#include "kern/hook/module.h"
#include <cstddef>
#include <cstdint>

/* Expanded keys. How they look is the implementation's affair. */
struct aes_enc_key {
    std::uint32_t aese_key[60];
};
struct aes_dec_key {
    std::uint32_t aesd_key[60];
};

struct aes_impl {
    const char *ai_name;
    int (*ai_probe)(); /* 0: works on this machine */
    void (*ai_setenckey)(aes_enc_key *, const std::uint8_t *key, std::uint32_t rounds);
    void (*ai_setdeckey)(aes_dec_key *, const std::uint8_t *key, std::uint32_t rounds);
    void (*ai_enc)(const aes_enc_key *, const std::uint8_t in[16], std::uint8_t out[16],
                   std::uint32_t rounds);
    void (*ai_dec)(const aes_dec_key *, const std::uint8_t in[16], std::uint8_t out[16],
                   std::uint32_t rounds);
    void (*ai_cbc_enc)(const aes_enc_key *, const std::uint8_t *in, std::uint8_t *out,
                       std::size_t nbytes, std::uint8_t iv[16], std::uint32_t rounds);
    void (*ai_cbc_enc_two)(const aes_enc_key *, std::uint8_t *const messages[2], std::size_t nbytes,
                           std::uint8_t ivs[2][16], std::uint32_t rounds);
    void (*ai_cbc_dec)(const aes_dec_key *, const std::uint8_t *in, std::uint8_t *out,
                       std::size_t nbytes, std::uint8_t iv[16], std::uint32_t rounds);
    void (*ai_xts_enc)(const aes_enc_key *, const std::uint8_t *in, std::uint8_t *out,
                       std::size_t nbytes, std::uint8_t tweak[16], std::uint32_t rounds);
    void (*ai_xts_dec)(const aes_dec_key *, const std::uint8_t *in, std::uint8_t *out,
                       std::size_t nbytes, std::uint8_t tweak[16], std::uint32_t rounds);
    void (*ai_cbcmac_update1)(const aes_enc_key *, const std::uint8_t *in, std::size_t nbytes,
                              std::uint8_t auth[16], std::uint32_t rounds);
    void (*ai_ccm_enc1)(const aes_enc_key *, const std::uint8_t *in, std::uint8_t *out,
                        std::size_t nbytes, std::uint8_t authctr[32], std::uint32_t rounds);
    void (*ai_ccm_dec1)(const aes_enc_key *, const std::uint8_t *in, std::uint8_t *out,
                        std::size_t nbytes, std::uint8_t authctr[32], std::uint32_t rounds);
};

extern const modinfo aes_modinfo;

extern "C" {
std::uint32_t aes_setenckey128(aes_enc_key *, const std::uint8_t key[16]);
std::uint32_t aes_setenckey192(aes_enc_key *, const std::uint8_t key[24]);
std::uint32_t aes_setenckey256(aes_enc_key *, const std::uint8_t key[32]);
std::uint32_t aes_setdeckey128(aes_dec_key *, const std::uint8_t key[16]);
std::uint32_t aes_setdeckey192(aes_dec_key *, const std::uint8_t key[24]);
std::uint32_t aes_setdeckey256(aes_dec_key *, const std::uint8_t key[32]);

void aes_enc(const aes_enc_key *, const std::uint8_t in[16], std::uint8_t out[16],
             std::uint32_t rounds);
void aes_dec(const aes_dec_key *, const std::uint8_t in[16], std::uint8_t out[16],
             std::uint32_t rounds);

void aes_cbc_enc(const aes_enc_key *, const std::uint8_t *in, std::uint8_t *out, std::size_t nbytes,
                 std::uint8_t iv[16], std::uint32_t rounds);
void aes_cbc_dec(const aes_dec_key *, const std::uint8_t *in, std::uint8_t *out, std::size_t nbytes,
                 std::uint8_t iv[16], std::uint32_t rounds);

/*
 * Two messages of one length, where they are. A chain has to wait for each of its blocks, so two of
 * them may take no longer than one.
 */
void aes_cbc_enc_two(const aes_enc_key *, std::uint8_t *const messages[2], std::size_t nbytes,
                     std::uint8_t ivs[2][16], std::uint32_t rounds);

/* The first tweak is the sector's number, encrypted with the second key. */
void aes_xts_enc(const aes_enc_key *, const std::uint8_t *in, std::uint8_t *out, std::size_t nbytes,
                 std::uint8_t tweak[16], std::uint32_t rounds);
void aes_xts_dec(const aes_dec_key *, const std::uint8_t *in, std::uint8_t *out, std::size_t nbytes,
                 std::uint8_t tweak[16], std::uint32_t rounds);

/* The steps of CCM, over at least one block: CBC-MAC alone, and with the encryption. */
void aes_cbcmac_update1(const aes_enc_key *, const std::uint8_t *in, std::size_t nbytes,
                        std::uint8_t auth[16], std::uint32_t rounds);
void aes_ccm_enc1(const aes_enc_key *, const std::uint8_t *in, std::uint8_t *out,
                  std::size_t nbytes, std::uint8_t authctr[32], std::uint32_t rounds);
void aes_ccm_dec1(const aes_enc_key *, const std::uint8_t *in, std::uint8_t *out,
                  std::size_t nbytes, std::uint8_t authctr[32], std::uint32_t rounds);

/* While the machine is being set up it may offer one implementation of its own. */
void aes_md_init(const aes_impl *);
int aes_selftest(const aes_impl *); /* 0 or -1 */
int aes_modcmd(modcmd_t, void *);
}
