/* Packet vectors 1 to 6, 19 and 20 of RFC 3610, in pieces, and with a forged tag. */
#include "crypto/aes/aes.h"
#include "crypto/aes/aes_ccm.h"
#include "kern/base/printf.h"
#include "lib/libkern/hex.h"
#include "lib/libkern/string.h"
#include "lib/libkern/text.h"

static constexpr char NAME[] = "aes_ccm_selftest";
// Set on both sides of each output, to show writes that go beyond it.
static constexpr std::uint8_t GUARD = 0x1a;
// The third vector sets this limit, and the packet's 33 bytes are its 8 of associated data and
// these 25.
static constexpr std::size_t LONGEST = 25; /* message */

static constexpr hex_bytes<16> first_key = "c0c1c2c3c4c5c6c7c8c9cacbcccdcecf";
static constexpr hex_bytes<16> second_key = "d7828d13b2b0bdc325a76236df93cc6b";

struct packet_vector {
    hex_bytes<16> key;
    std::uint32_t M;
    hex_bytes<13> nonce;
    std::size_t adatalen, length;
    hex_bytes<33> packet; /* the associated data, then the message */
    hex_bytes<LONGEST> ciphertext;
    hex_bytes<10> tag;
};

// In each entry the two lengths add up to the packet's: 8 and 23 make the 31 bytes 00 to 1e. No
// message is a multiple of 16 bytes, so each ends in a short block.
static constexpr packet_vector vectors[] = {
    {first_key, 8, "00000003020100a0a1a2a3a4a5", 8, 23,
     "000102030405060708090a0b0c0d0e0f101112131415161718191a1b1c1d1e",
     "588c979a61c663d2f066d0c2c0f989806d5f6b61dac384", "17e8d12cfdf926e0"},
    {first_key, 8, "00000004030201a0a1a2a3a4a5", 8, 24,
     "000102030405060708090a0b0c0d0e0f101112131415161718191a1b1c1d1e1f",
     "72c91a36e135f8cf291ca894085c87e3cc15c439c9e43a3b", "a091d56e10400916"},
    {first_key, 8, "00000005040302a0a1a2a3a4a5", 8, 25,
     "000102030405060708090a0b0c0d0e0f101112131415161718191a1b1c1d1e1f20",
     "51b1e5f44a197d1da46b0f8e2d282ae871e838bb64da859657", "4adaa76fbd9fb0c5"},
    {first_key, 8, "00000006050403a0a1a2a3a4a5", 12, 19,
     "000102030405060708090a0b0c0d0e0f101112131415161718191a1b1c1d1e",
     "a28c6865939a9a79faaa5c4c2a9d4a91cdac8c", "96c861b9c9e61ef1"},
    {first_key, 8, "00000007060504a0a1a2a3a4a5", 12, 20,
     "000102030405060708090a0b0c0d0e0f101112131415161718191a1b1c1d1e1f",
     "dcf1fb7b5d9e23fb9d4e131253658ad86ebdca3e", "51e83f077d9c2d93"},
    {first_key, 8, "00000008070605a0a1a2a3a4a5", 12, 21,
     "000102030405060708090a0b0c0d0e0f101112131415161718191a1b1c1d1e1f20",
     "6fc1b011f006568b5171a42d953d469b2570a4bd87", "405a0443ac91cb94"},
    {second_key, 10, "0042fff8f1951c3c9696766cfa", 8, 23,
     "d85bc7e69f944fb88a19b950bcf71a018e5e6701c91787659809d67dbedd18",
     "bc218daa947427b6db386a99ac1aef23ade0b52939cb6a", "637cf9bec2408897c6ba"},
    {second_key, 10, "00920f40e56cdc3c9696766cfa", 8, 24,
     "74a0ebc9069f5b371761433c37c5a35fc1f39f406302eb907c6163be38c98437",
     "5810e6fd25874022e80361a478e3e9cf484ab04f447efff6", "f0a477cc2fc9bf548944"},
};

static void complain_of_ccm(const char *what, unsigned number, const std::uint8_t *got,
                            std::size_t length)
{
    char title[32];
    snprintf(title, sizeof(title), "%s: %s %u", NAME, what, number);
    hexdump(printf, title, got, length);
}

// Called afresh for each run over a vector, because computing the tag closes the context to
// further data. The 2 is the size of the length field, which goes with the nonce of 13 bytes.
static void ccm_start_packet(struct aes_ccm *C, const packet_vector &v, const aes_enc_key *key,
                             std::uint32_t rounds)
{
    aes_ccm_init(C, rounds, key, 2, v.M, v.nonce, sizeof(v.nonce), v.packet, v.adatalen, v.length);
}

// Cuts the message into 1, 2, length - 4 and 1 bytes, so that a block is begun, continued and
// finished by different calls. With 23 bytes, `i` goes to 1, then 3; the 19 bytes after that fill
// the first block with 13 and leave `i` at 6, and the last byte makes it 7.
static void ccm_in_pieces(struct aes_ccm *C,
                          void (*crypt)(struct aes_ccm *, const void *, void *, std::size_t),
                          const std::uint8_t *in, std::uint8_t *out, std::size_t length)
{
    crypt(C, in, out, 1);
    crypt(C, in + 1, out + 1, 2);
    crypt(C, in + 3, out + 3, length - 4);
    crypt(C, in + length - 1, out + length - 1, 1);
}

static int test_vector(const packet_vector &v, unsigned number)
{
    // One byte more on each side for the guards: 25 + 2 for the text and, for the longest tag, 10
    // + 2.
    std::uint8_t buffer[LONGEST + 2], tag[12], forged[10];
    std::uint8_t *out = buffer + 1;
    const std::uint8_t *message = v.packet + v.adatalen;
    struct aes_ccm C;
    aes_enc_key key;
    std::uint32_t rounds = aes_setenckey128(&key, v.key);
    int result = 0;

    // The rear guards stand right behind this vector's own lengths, not at the ends of the arrays,
    // so that a single byte too many shows for short vectors too.
    buffer[0] = out[v.length] = tag[0] = tag[v.M + 1] = GUARD;

    ccm_start_packet(&C, v, &key, rounds);
    ccm_in_pieces(&C, aes_ccm_enc, message, out, v.length);
    aes_ccm_tag(&C, tag + 1);
    // A mismatch is noted and the test goes on, so that one run reports everything that differs.
    if (memcmp(out, v.ciphertext, v.length) != 0) {
        complain_of_ccm("ctxt", number, out, v.length);
        result = -1;
    }
    if (memcmp(tag + 1, v.tag, v.M) != 0) {
        complain_of_ccm("tag", number, tag + 1, v.M);
        result = -1;
    }

    ccm_start_packet(&C, v, &key, rounds);
    // Decrypts the vector's ciphertext, not the output from above, so that an error in encryption
    // does not show up here a second time.
    ccm_in_pieces(&C, aes_ccm_dec, v.ciphertext, out, v.length);
    if (!aes_ccm_verify(&C, v.tag) || memcmp(out, message, v.length) != 0) {
        complain_of_ccm("ptxt", number, out, v.length);
        result = -1;
    }

    memcpy(forged, v.tag, sizeof(forged));
    // One changed bit has to be enough for a refusal: the first vector's tag then begins with 97
    // in place of 17.
    forged[0] ^= 0x80;
    ccm_start_packet(&C, v, &key, rounds);
    ccm_in_pieces(&C, aes_ccm_dec, v.ciphertext, out, v.length);
    if (aes_ccm_verify(&C, forged)) {
        printf("%s: forgery %u succeeded\n", NAME, number);
        result = -1;
    }

    // Checked at the end, so that the encryption and both decryptions, which all write to this
    // buffer, are covered.
    if (buffer[0] != GUARD || out[v.length] != GUARD) {
        printf("%s: buffer overrun\n", NAME);
        result = -1;
    }
    if (tag[0] != GUARD || tag[v.M + 1] != GUARD) {
        printf("%s: tag overrun\n", NAME);
        result = -1;
    }
    return result;
}

int aes_ccm_selftest()
{
    int result = 0;
    unsigned number = 0;
    // Results are 0 or -1, so the OR keeps any failure while the remaining vectors still run. The
    // numbers in messages are places in the table, counted from 0: 6 and 7 stand for packet
    // vectors 19 and 20.
    for (const packet_vector &v : vectors)
        result |= test_vector(v, number++);
    return result;
}
