/*
 * AES-CCM of RFC 3610: encryption together with a tag that shows whether anybody has changed the
 * message, or what was sent openly with it (the associated data).
 *
 * The length of a message, below 64 KiB, is told at the start; the message itself may come in
 * pieces of any size, and the tag when all of it has been through. A nonce is used once with a
 * key. What was decrypted is worth nothing until the tag has been verified.
 */
#pragma once

#include "kern/hook/module.h"
#include <cstddef>
#include <cstdint>

struct aes_enc_key;
struct mbuf;

struct aes_ccm {
    const aes_enc_key *key;
    std::uint8_t auth_and_ctr[32]; /* the authenticator and the counter's block */
    std::uint8_t keystream[16];    /* of the block that is being worked on */
    std::size_t msg_len;
    std::size_t mleft; /* of the message */
    std::uint32_t i;   /* bytes of the block done; all ones: the tag has been computed */
    std::uint32_t rounds;
    std::uint32_t L, M; /* bytes of the length's field, always 2, and of the tag */
};

extern const modinfo aes_ccm_modinfo;

extern "C" {
void aes_ccm_init(struct aes_ccm *, std::uint32_t rounds, const aes_enc_key *, std::uint32_t L,
                  std::uint32_t M, const std::uint8_t *nonce, std::size_t noncelen,
                  const void *adata, std::size_t adatalen, std::size_t msg_len);
void aes_ccm_enc(struct aes_ccm *, const void *in, void *out, std::size_t nbytes);
void aes_ccm_dec(struct aes_ccm *, const void *in, void *out, std::size_t nbytes);
void aes_ccm_tag(struct aes_ccm *, void *tag);
int aes_ccm_verify(struct aes_ccm *, const void *tag); /* 1: it is the right one */

/*
 * A message in packet buffers, in place. The second gives 1 when the tag is right, and else
 * leaves zeros.
 */
void aes_ccm_enc_mbuf(struct aes_ccm *, mbuf *, std::size_t offset, std::size_t length, void *tag);
int aes_ccm_dec_mbuf(struct aes_ccm *, mbuf *, std::size_t offset, std::size_t length,
                     const void *tag);

int aes_ccm_selftest(); /* 0 or -1 */
int aes_ccm_modcmd(modcmd_t, void *);
}
