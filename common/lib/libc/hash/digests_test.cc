/*
 * Runs MD5, SHA-1 and the four SHA-2 digests through one template, which takes their Init, Update
 * and Final functions as parameters. It compares a digest of digests over many lengths, splits and
 * alignments, and then the digest of one short message. A last test checks that SHA-256 clears its
 * context when no digest is asked for.
 */
#include "kern/test/ktest.h"
#include "lib/libkern/hex.h"
#include "lib/libkern/string.h"
#include "libc/hash/sha1.h"
#include "libc/hash/sha2.h"
#include "libc/md/md5.h"

// Has no body, as it serves only inside decltype: it yields the context type from the parameter of
// an Init function, whatever that function returns.
template <class Result, class Context>
Context context_of(Result (*init)(Context *));

/*
 * The published digest of "abc", and the digest of the digests of messages of 0 to 299 bytes,
 * which come in pieces of all sizes and from addresses of all kinds.
 */
template <auto init, auto update, auto final, std::size_t Size>
static void check_digest(const hex_bytes<Size> &abc, const hex_bytes<Size> &all)
{
    using Context = decltype(context_of(init));
    // The sizes lie on and around the block sizes 64 and 128; 300 exceeds every message, which
    // then comes in one call.
    static constexpr std::size_t pieces[] = {300, 1, 63, 64, 65, 128, 129, 7};
    alignas(8) std::uint8_t message[300];
    std::uint8_t digest[Size];
    Context total, context;

    init(&total);
    for (std::size_t length = 0; length < sizeof(message); length++) {
        // The offset is at most the space left over, so the message always fits: 299 bytes start
        // at offset 1 and end at 300.
        std::uint8_t *data = message + (sizeof(message) - length) % 8;
        for (std::size_t i = 0; i < length; i++)
            data[i] = std::uint8_t(7 * i + length);

        init(&context);
        std::size_t left = length, piece = pieces[length % 8];
        // The comparison is strict, so the call after the loop gets the last 1 to piece bytes, or
        // none for the empty message. Length 130 goes in as 63, 63 and 4.
        for (; left > piece; data += piece, left -= piece)
            update(&context, data, piece);
        update(&context, data, left);
        final(digest, &context);
        // Each digest feeds the total, so one wrong digest at any length shows in the single
        // comparison at the end.
        update(&total, digest, Size);
    }
    final(digest, &total);
    KCHECK_EQ(memcmp(digest, all, Size), 0);

    init(&context);
    update(&context, reinterpret_cast<const std::uint8_t *>("abc"), 3);
    final(digest, &context);
    KCHECK_EQ(memcmp(digest, abc, Size), 0);
}

KTEST(md5)
{
    check_digest<MD5Init, MD5Update, MD5Final>(hex_bytes("900150983cd24fb0d6963f7d28e17f72"),
                                               hex_bytes("07078cab541bc45f0a66e2c0213a32f4"));
}

KTEST(sha1)
{
    check_digest<SHA1Init, SHA1Update, SHA1Final>(
        hex_bytes("a9993e364706816aba3e25717850c26c9cd0d89d"),
        hex_bytes("dfc942b5ddc5fe6421ccada9be50fa42e873926c"));
}

KTEST(sha224)
{
    check_digest<SHA224_Init, SHA224_Update, SHA224_Final>(
        hex_bytes("23097d223405d8228642a477bda255b32aadbce4bda0b3f7e36c9da7"),
        hex_bytes("d88e0c78201368a96088c911f15d0f9e9d274ff23ac82fc481f92e00"));
}

KTEST(sha256)
{
    check_digest<SHA256_Init, SHA256_Update, SHA256_Final>(
        hex_bytes("ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad"),
        hex_bytes("d5238871a46ac4a1a75ac3fb19d645b0b3b9e5f35f5f720e2b240d605c6b694e"));
}

KTEST(sha384)
{
    check_digest<SHA384_Init, SHA384_Update, SHA384_Final>(
        hex_bytes("cb00753f45a35e8bb5a03d699ac65007272c32ab0eded1631a8b605a43ff5bed"
                  "8086072ba1e7cc2358baeca134c825a7"),
        hex_bytes("e3a73ee7e40ce4f9bb660f1ec279e2e3145ce11a3d066daaf5ba43639ef37a5e"
                  "105d92e2090d8f782a96ca4c97457b29"));
}

KTEST(sha512)
{
    check_digest<SHA512_Init, SHA512_Update, SHA512_Final>(
        hex_bytes("ddaf35a193617abacc417349ae20413112e6fa4e89a97ea20a9eeee64b55d39a"
                  "2192992a274fc1a836ba3c23a3feebbd454d4423643ce80e2a9ac94fa54ca49f"),
        hex_bytes("30d6c78a55e1f152f00703601a37b39b96c6c8fa2b3e66fb9c8182466b108d39"
                  "d5dd84827c69cadb4376853da7ec31ea83a0a7a0e5a713bac426e0f0ceea8424"));
}

KTEST(no_digest_wanted)
{
    sha256_context context, zeros = {};
    SHA256_Init(&context);
    SHA256_Update(&context, "secret", 6);
    SHA256_Final(nullptr, &context);
    // The members fill the structure without padding (32 + 8 + 64 = 104 bytes), so the comparison
    // covers the state, the count and the buffered text and nothing undefined.
    KCHECK_EQ(memcmp(&context, &zeros, sizeof(context)), 0);
}
