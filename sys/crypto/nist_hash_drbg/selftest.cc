/* The example values that NIST publishes for SP 800-90A. */
#include "crypto/nist_hash_drbg/nist_hash_drbg.h"
#include "lib/libkern/bytes.h"
#include "lib/libkern/hex.h"
#include <initializer_list>

/* Every input is a row of bytes that go up from its first. */
enum : std::uint8_t {
    // With the 55 bytes that drbg_fill_row writes, this row runs from 0x00 to 0x36.
    ENTROPY = 0x00,
    // Eight bytes of this row are used, 0x20 to 0x27.
    NONCE = 0x20,
    PERSONALIZATION = 0x40,
    RESEEDS = 0x80,    /* the second one starts at 0xc0 */
    // Runs from 0x60 to 0x96 for the first generation and from 0xa0 to 0xd6 for the second.
    ADDITIONAL = 0x60, /* and 0xa0 */
};

/* Without and with the personalisation string. */
static constexpr struct {
    // The state straight after instantiation. Additional input and new seeds come later, so these
    // two rows, indexed by the personalized flag, serve all eight vectors.
    hex_bytes<55> V, C;
} instantiated[2] = {
    {"ab41cde437ab8b091ca7c5755d10f0110c1dbd462f226cfdabfbb04a8bcdef95167d84af64128c0d71"
     "f4d5b8c0edfbbe3df40448d2d8e1",
     "e15de4a8e3b1419b61d534f15dbd31ee19ec595f8b98111a94f52237ad5d66f0cfaafddc90195902e9"
     "79f79b65357fea85998e4e37d2c1"},
    {"a3e94e3926fda169c303d664383905e0d79962d165446d63bda654d132f72db471564b456ff2eec836"
     "422acc5a029935a799299094a1ca",
     "44748a78b16e75559f881d51c15dfe6c52cfb0bb71620169c793342767e7f8875f42cb6a20c89d7c6e"
     "f3dc610d8ff203d6766ced1919d0"},
};

// One combination of the three options, with what two generations in a row give. The second starts
// from the state that the first leaves, so an error in the first carries over.
struct known_answer {
    bool personalized;
    bool additional; /* with additional input */
    bool reseeding;  /* a new seed, which takes the additional input, before each generation */
    struct {
        // Two SHA-256 digests long. A shorter request gives the beginning of the same bytes, so
        // one value serves for all the lengths that are tried.
        hex_bytes<64> output;
        // V after the generation. It does not depend on how many bytes were asked for. C has no
        // value here, but as it is added into V, a wrong C after a reseed shows in V.
        hex_bytes<55> V;
    } generations[2];
};

// The eight combinations of the three flags; a flag that an entry leaves out is false.
static constexpr known_answer known_answers[] = {
    {.generations =
         {{"77e05a0e7dc78ab5d8934d5e93e82c06a07c04cee6c9c53045eeb485872777cf3b3e35c474f976b894"
           "bf301a86fa651f463970e89d4a0534b2ecad29ec044e7e",
           "8c9fb28d1b5ccca47e7cfa66bace21ff260a16a5baba7f144e7579368e9955befbe700eef872776b17"
           "aeffd53d76f4e3be65e8c94b708f"},
          {"5ff4ba493c40cfff3b01e472c575668cce3880b9290b05bfede5ec96ed5e9b2898508b09bc800eee09"
           "9a3c90602abd4b1d4f343d497c6055c87bb956d53bf351",
           "6dfd9735ff0e0e3fe0522f58188b53ed3ff6700546529044b62be17d1b1c21d091b089b1774795db14"
           "22a86c9546348076b4b621c72f91"}}},
    {.personalized = true,
     .generations =
         {{"4a62664f266ee537b90d64b05e1d813d28b159a979f1509dde31b71da43d546ee8e78678202dc237ad"
           "4afe7df310c9a413e38aaf417d2d225aa365ec4a7d2996",
           "e85dd8b1d86c16bf628bf3b5f997044d2a69138cd6a66ee736dbaa3bf1d0283b717b336eb3ae5bdd04"
           "172ea26e5a48f3b3fbabf82f7679"},
          {"59583d3c0ac37130c4789a8311b8ca8f985ef1e8f94d954e32e344a621c24b2f371da9ba3c33153f09"
           "e55145e762926b73ac147a1e8631d1ccd08567cf677c72",
           "2cd2632a89da8c1502141107baf502b97d38c4484808710a66f84011d7028d14d3155a7379add53cc8"
           "ea84d0fc641dfc629e06191f5f6d"}}},
    {.additional = true,
     .generations =
         {{"510724b93ae9a18270e48473711d8824631baa7f1d9ac9284e7ec8f3637f7a743b3644eb96c98627c8"
           "fd405a7a4603f38cff7c89e9c133f5851f40e92030fea2",
           "8c9fb28d1b5ccca47e7cfa66bace21ff260a16a5baba7f1fd33b30798fb29a0fba6665027d7f105871"
           "bfb440dfbede81d04d22dff789e1"},
          {"6253da3aae8b88a3b746e4c8b2635c540f6e9ea7157ee69dd71efb2e8ff7bbe1e333688838dd7de49c"
           "c88990309c96cdb2ab92957436bf83d1bd830819c748ca",
           "6dfd9735ff0e0e3fe0522f58188b53ed3ff67005465290e17c5ad82da92a0501aa663aa69fa5a0b081"
           "2b4b4faff3fece79ccf6aadec1d0"}}},
    {.personalized = true,
     .additional = true,
     .generations =
         {{"e0b97c821268fd3bb2cabfd1f9548478ae8a60417f7b094a26139546062b521cfd33e4e39b9dcd0a3d"
           "a15209c72adbe58c20ab3407026951297ad254307553a5",
           "e85dd8b1d86c16bf628bf3b5f997044d2a69138cd6a66f8ca87b874350202e1d8ab0b5ad47acc27540"
           "289fe3a8e31f7b5658ddd1969489"},
          {"c1acd3ada4c8c495bf179db59822c351bc479abe4eb28f843957b11e3c2bc04883964297975bd72d10"
           "24abcf6f6615d7f5b4fd1e40a64eeb45ba2181b83937ed",
           "2cd2632a89da8c1502141107baf502b97d38c448480871b277aec7ff8da23c71eff59dc24e5e4c7f58"
           "47b0c12f6a599e6b2edac0306bcd"}}},
    {.reseeding = true,
     .generations =
         {{"92275523c70e567bcf9b35ec50b933f812616df586b7f72ee1bc7735a5c2654373cbbc72316dff8420"
           "a33bf02b97ac8d1952583f270acd7005cc027f4cf1187e",
           "23976c6163d7e24a1a038f2b2b64679750ca9ed8d140698d6422397b02969e6ecdd29dacc5767e2cc2"
           "d0a156c87ad0b357890507e03777"},
          {"681a46b2aa8694a0fe4deea720927a84eaaa985e59c19f8be0984d8cbef8c69b754167641946e040ee"
           "2043e1ccb29dcf063c0a50830e428e6dca262ecd77c542",
           "92fb0e480e869913c7ad45c7e3fd461017e5a6b770f33b313c3883f1cc5671894521f5ede62eaab083"
           "b141a75b5cc022605a8a3dc71ba7"}}},
    {.personalized = true,
     .reseeding = true,
     .generations =
         {{"7a33d39033f860589f375e73353075529658bbed99c8a0ef5e28b351b2df3358b3d89bac7225df9e3b"
           "cd0836b99b5dbf363a170c7bb9be41a4aa97445ecee41e",
           "aa111b0ed56cf4a6cce4ade7f11b061045bf1092cbb38ff32395ea62d26b27c8868945c593ba70c384"
           "adad45771c93b09c27690752d1d8"},
          {"041abd94079a0571885f1665944e0e7f1bfacdeaeae9d44eedc11fadd84c34c7caa73d09a0193193fa"
           "40a19f644f048d2a5417042553df5251741b40eacfeb98",
           "5f0fd40c8c82ef410314b830c20fccea7159189aea13e84875686818cd4f12b9dea8825816a413a295"
           "725eb33e33b9adfee0b1c2340ae0"}}},
    {.additional = true,
     .reseeding = true,
     .generations =
         {{"11601b72ca6089736b204744b29da1aaafbacaa5288f06be484569ccedbece03e822eaa5b14f0e0494"
           "8c05cd3cc2e2889a89fa03d65d4d74ac50ff6bd856e579",
           "b374954681cfc95b8db839528c7108835eb4f30ad91cbe9ea0d545ccfd18132af1d3768f4702772b69"
           "159f2cc07f48741eb5b2b1221125"},
          {"055bc128cc2d0e250f47e4e4f582375de3ee5e9fe831687497e5af1e7cb69efdebd2fd31c7ce2bba0d"
           "bc6c74c8a20a7d72f60e6d9f63ed509e963e54a69e9048",
           "bfe3d681a20fbe39038f4d66777c1be579eeb4857b42f21c3f598b5962b7aa480ea565feeabdfbd6a7"
           "eccb9602c14bfa30f0f981900cd0"}}},
    {.personalized = true,
     .additional = true,
     .reseeding = true,
     .generations =
         {{"889732975b36e8e2e7b74050aea17139da2b8634dce2133b0634743f477557ab7b844ed3f2a46cc63e"
           "b23286464c51d5d76971c47bc5b55fed72a8043cbf664f",
           "aaf6b99b7f84b036e1ccbc9d573a36b8bdd47c358bb5f3c1d6e7903aaa29f1c87ae666b88693bef46c"
           "51c24c47befe4b35754dcbfa1e7d"},
          {"bf49b889ba984d346387e8647e98bb99cd41a32fbec1fcb3b6a1b7d9932ba7e11ee6bbd924405a2c7f"
           "ca890a5e9a8dea66ac0caca0ca7bc18d74fbc02a11e453",
           "0c75774d610269ad5bb4abbb148323c9789f8f7625cc34337c03472d9a0c4fac30bed2ddde64b87a2c"
           "706752c21ac0112743592c4fdf67"}}},
};

// The reference to an array of 55 makes the compiler refuse a buffer of another size. The count is
// cut to a byte as it is stored; the highest row, from 0xc0, ends at 0xf6, so none wraps round to
// 0.
static void drbg_fill_row(std::uint8_t (&row)[55], unsigned first)
{
    for (std::uint8_t &byte : row)
        byte = std::uint8_t(first++);
}

// Replays one vector from a fresh state, asking for length bytes each time. The length may be at
// most 64, the size of output and of the published values.
static bool drbg_run_vector(const known_answer &known, std::size_t length)
{
    nist_hash_drbg d;
    // The input buffer serves twice: for the personalization string first, then, filled anew, for
    // the additional input of each generation.
    std::uint8_t entropy[55], input[55], nonce[55], output[64];

    drbg_fill_row(entropy, ENTROPY);
    drbg_fill_row(nonce, NONCE);
    drbg_fill_row(input, PERSONALIZATION);
    // A length of 0 leaves the personalization out, though the pointer still leads to a filled
    // row.
    nist_sha256_hash_drbg_instantiate(&d, entropy, sizeof(entropy), nonce, 8, input,
                                      known.personalized ? sizeof(input) : 0);
    // consttime_memequal gives 1 for equal, the opposite sense of memcmp, so results can be joined
    // with &. Unlike &&, that also evaluates both sides whatever the first one gives.
    int good = consttime_memequal(d.V, instantiated[known.personalized].V, sizeof(d.V)) &
               consttime_memequal(d.C, instantiated[known.personalized].C, sizeof(d.C));

    std::size_t additional = known.additional ? sizeof(input) : 0;
    unsigned offset = 0;
    for (const auto &generation : known.generations) {
        drbg_fill_row(input, ADDITIONAL + offset);
        // With a new seed, the additional input goes into the reseed and the generation gets none.
        // Were it given to both, it would be mixed in twice and the published values would not
        // come out.
        if (known.reseeding) {
            drbg_fill_row(entropy, RESEEDS + offset);
            nist_sha256_hash_drbg_reseed(&d, entropy, sizeof(entropy), input, additional);
            good &= nist_sha256_hash_drbg_generate(&d, output, length, nullptr, 0) == 0;
        } else {
            good &= nist_sha256_hash_drbg_generate(&d, output, length, input, additional) == 0;
        }
        // The output is compared as far as it was asked for, but V in full, so that a request for
        // 1 byte still checks the whole step from one state to the next.
        good &= consttime_memequal(output, generation.output, length) &
                consttime_memequal(d.V, generation.V, sizeof(d.V));
        // Leads to the second rows: additional input from 0x60 + 0x40 = 0xa0, and the new seed
        // from 0x80 + 0x40 = 0xc0.
        offset += 0x40;
    }
    // Reached after a mismatch too, as nothing above returns early.
    nist_sha256_hash_drbg_destroy(&d);
    return good;
}

// Runs the eight vectors at four lengths, 32 runs in all, and goes on after a mismatch. One bad
// run is enough for a result of 1.
int nist_sha256_hash_drbg_initialize()
{
    bool good = true;
    for (const known_answer &known : known_answers) {
        // 64 takes two whole digests, 63 cuts the second one short, 32 is exactly one and 1 a
        // small part of one. A longer request would overrun the output buffer of drbg_run_vector.
        for (std::size_t length : {64, 63, 32, 1})
            good &= drbg_run_vector(known, length);
    }
    return good ? 0 : 1;
}
